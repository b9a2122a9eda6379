// Checks that the module has the classes and logics that others request or this product sets up, and
// everything that these need.
//
// The IDs are numbers on purpose, because others rely on these values.
#include <set>
#include <sstream>

#include "testing/product/product_test.h"

namespace host {
namespace {

constexpr std::uint32_t kServiceObjects[] = {
    0x3E891A71, 0xAE855A6D, 0x6A9DA52E, 0x065F0EE7, 0xC21C60BF, 0xD7187292, 0xFC3DF80E, 0x28150FCA,
    0x3C73E443, 0xBF3C4CF3, 0x2C18C5D5, 0x529AFF1C, 0xAEA4BF05, 0x255B4BFF, 0xE5C355C9, 0x363CDEE0,
    0xF65AF14B, 0xD02D11A3, 0x98010B85, 0x6C372E36, 0x661D9829, 0x0B121920, 0xC753CF6E, 0x374C3411,
    0x7B198B8B, 0xADB8AF51, 0xBDD5F0E1, 0xFD00DB5B, 0xC6F4FB25, 0x1FC9A1C5, 0xFBE89CB4, 0xBAA75EE6,
    0xF6546EAF, 0xEDDA2305, 0x71052B2B, 0xB4DDE122, 0x155FAF48, 0xCB314CFD, 0xA7732143, 0x680161A1,
    0xBDA671CD, 0x61E1AFD0, 0x33F2EECD, 0x3B557A59, 0x566CBD6C, 0x81EFC0E8, 0x5577D02A, 0xC7FAE98F,
    0xD899BE2B, 0xA37C3097, 0x60C4C05D, 0xC6E7DF6C, 0x03B5FAFC, 0xC024914A, 0xEA393E2A, 0x29E954BF,
    0x39B33E28,
};

constexpr std::uint32_t kLogicsOfTheHost[] = {
    0x2EF97D68, 0x74F42295, 0x102EE6A9, 0xB6A39A02, 0x9F312C64, 0x40737162, 0xB4D5A6B8,
    0x0EEA6DD4, 0x6DFBA59D, 0xFD860723, 0x734FFA2C, 0x215A12B3, 0x5006D783, 0x2AF147B0,
    0xF54C7DA0, 0xBBB315A5, 0x6335C03E, 0x84F1C407, 0x9D253F97, 0xA9EFCBB5, 0x288A7440,
    0x752EC0A1, 0x45671882, 0x2CD5E449, 0xF84A914C, 0x2CD0E157, 0xEE33C482, 0x991C0BFA,
    0x1C7BD530, 0xB1D40562, 0x6B3036D8, 0x033FC6D8, 0xC024E33D, 0x0D6394D2, 0x1B7409B0,
};

// Logics that this product sets up.
constexpr std::uint32_t kLogicsOfTheModule[] = {
    0x5D673CCD, 0x3F5FA45A, 0xE99CF483, 0xF5876B53, 0x2A371E5C, 0x9D37EA75,
    0xC28C7F89, 0xAB32B292, 0xAB59ADD3, 0xFB0F83BD, 0xC8318128, 0x0EA46CF0,
    0x0D9520ED, 0xA128D98C, 0xF843FA8E, 0x0E23B064, 0x5F06ED24,
};

// Expected failures on a machine without servers, updates, setups, or the partner suite.
constexpr std::string_view kTrueHere[] = {
    "Startup returned error, err = 0x8000004b",             // the startup is repeated after the installation
    "ReadDataFromNode. GetNode failed",                     // no agreement has an answer
    "Failed to send event via ZEPH transport: 0x80000042",  // no consent to statistics
    "bl/statistics/error_watch_cache.cpp",                  //
    "user id: 0x80000063",                                  // no user is signed in
    "no source has a valid index",                          // no server
    "host/updater/source.cpp",                              // no server
    "bl/product_update/component_config.cpp",               // no campaign was received
    "GetRegStorage(KeyPath(), storage, false)",             // no setup has run
    "Setup result without ErrorCategory",                   //
    "Skip OEM version check, because Eula is accepted",     //
    "GetInstalledProductInfo(productId)",                   // no partner suite
    "SendAll: feature is missed",                           // no feature was used
    "Failed to get full image name, error - 0x8000004c",    // a program isn't running
    "!IsStopping()",                                        // refused during the stop
    "The proccess is stopping.",                            //
};

struct WholeProductTest : ProductTest {
    bool Has(std::uint32_t clsid) {
        tuva::InterfacePtr<tuva::IObject> object;
        return host().locator->GetInterface(tuva::IObject::kIid, clsid, object.PutVoid()) == tuva::sOk;
    }
    std::set<std::string> Failures() const {
        std::set<std::string> failures;
        int known = 0;
        std::istringstream traces(Traces());
        for (std::string line; std::getline(traces, line);) {
            std::istringstream words(line);
            std::string date, time, text;
            std::uint32_t level, thread;
            if (!(words >> date >> time >> level >> thread) || level > 300) continue;
            std::getline(words, text);
            const auto isTrueHere = [&](std::string_view known) { return text.find(known) != text.npos; };
            if (std::ranges::none_of(kTrueHere, isTrueHere)) {
                failures.insert(text);
            } else {
                ++known;
            }
        }
        EXPECT_GT(known, 0) << "the format of the traces has changed";
        return failures;
    }
};

TEST_F(WholeProductTest, ProvidesTheExpectedClassesAndLogics) {
    Start();
    for (const std::uint32_t clsid : kServiceObjects) EXPECT_TRUE(Has(clsid)) << std::hex << clsid;
    for (const std::uint32_t clsid : kLogicsOfTheHost) EXPECT_TRUE(Has(clsid)) << std::hex << clsid;
    const std::string traces = Traces();
    for (const std::uint32_t clsid : kLogicsOfTheModule) {
        char created[sizeof("(clsid:0x12345678, address")];
        std::snprintf(created, sizeof(created), "(clsid:0x%08x, address", clsid);
        EXPECT_THAT(traces, HasSubstr(created));
    }
}

// Logics trace missing dependencies, at the latest during the stop, which looks up everything that they
// require.
TEST_F(WholeProductTest, TracesNoUnexpectedFailuresDuringADay) {
    for (int start = 0; start < 2; ++start) {
        Start();
        for (const char* wait : {"clock +3m", "clock +1h", "clock +1d"}) Run(wait);
        Stop();
    }
    EXPECT_THAT(Failures(), testing::IsEmpty());
}

}  // namespace
}  // namespace host
