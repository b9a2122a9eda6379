#include <fstream>

#include "bl/product/product_information.h"
#include "bl/product_update/state.h"
#include "host/framework/documents.h"
#include "result_location.h"
#include "switches.h"
#include "testing/logic_test.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/sessions.h"
#include "win32_specific.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace bl::product_update {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using tuva::string16_t;

constexpr char16_t kMaker[] = u"Software\\NorvaneLab";

struct Information final : tuva::Implements<IProductInformationProvider> {
    tuva::result_t GetProductType(string16_t&) override { return tuva::eNotImplemented; }
    tuva::result_t GetProductName(string16_t&) override { return tuva::eNotImplemented; }
    tuva::result_t GetProductVersion(string16_t&) override { return tuva::eNotImplemented; }
    bool UseUnifiedAppId() override { return unified; }
    bool unified = false;
};

struct ArgumentsTest : vesp::LogicTest {
    std::vector<string16_t> SubKeys() {
        std::vector<string16_t> names;
        for (const auto& location : GetSetupResultLocations(*locator)) names.push_back(location.subKey);
        return names;
    }
};

TEST_F(ArgumentsTest, SearchesForResultsUnderEarlierProductTypes) {
    EXPECT_THAT(SubKeys(), ElementsAre());  // there is no product information
    const auto information = tuva::Make<Information>();
    Put<IProductInformationProvider>(information);
    environment->Set(u"ProductType", u"vesp");
    EXPECT_EQ(MakeSetupResultLocation(*locator).KeyPath(), u"Software\\NorvaneLab\\ProductUpdate_vesp");
    EXPECT_THAT(SubKeys(), ElementsAre(u"ProductUpdate_vesp", u"ProductUpdate"));

    information->unified = true;
    const std::pair<const char16_t*, const char16_t*> related[] = {
        {u"hux", u"ProductUpdate_dov"}, {u"fev", u"ProductUpdate_vire"}, {u"vire", u"ProductUpdate_velm"}};
    for (const auto& [type, before] : related) {
        environment->Set(u"ProductType", type);
        EXPECT_EQ(MakeSetupResultLocation(*locator).subKey, u"ProductUpdate_z4w");
        EXPECT_THAT(SubKeys(), ElementsAre(u"ProductUpdate_z4w", before, string16_t(u"ProductUpdate_") + type,
                                           u"ProductUpdate"));
    }
}

TEST_F(ArgumentsTest, LetsUsersStoreButNotRemoveResults) {
    environment->Set(u"ProductType", u"vesp");
    const UpdateRegistryLocation location = MakeSetupResultLocation(*locator);
    ASSERT_EQ(PrepareUpdateStorageKey(*locator), tuva::sOk);
    {
        tuva::windows::AccessToken user;
        ASSERT_EQ(tuva::windows::GetSessionUserToken(1, user), tuva::sOk);
        const tuva::windows::ImpersonationScope asUser(user);
        tuva::windows::RegKey key;
        const auto open = [&](winapi::DWORD access) {
            return key.Open(winapi::HKEY_LOCAL_MACHINE, location.KeyPath(), access);
        };
        EXPECT_EQ(open(winapi::DELETE), tuva::eAccessDenied);
        EXPECT_EQ(open(winapi::KEY_CREATE_SUB_KEY), tuva::eAccessDenied);
        ASSERT_EQ(open(winapi::KEY_SET_VALUE), tuva::sOk);
        const winapi::DWORD code = 7;
        winapi::RegSetValueExW(key.get(), u"ErrorCode", 0, winapi::REG_DWORD, &code, sizeof(code));
        winapi::RegSetValueExW(key.get(), u"Text", 0, winapi::REG_SZ, u"7", 4);
        EXPECT_EQ(key.Open(winapi::HKEY_LOCAL_MACHINE, kMaker, winapi::KEY_SET_VALUE), tuva::eAccessDenied);
    }
    std::uint32_t number = 1;
    EXPECT_EQ(location.ReadRegistryDword("Text", number), tuva::eInvalidType);
    EXPECT_TRUE(Failed(location.ReadRegistryDword("Missing", number)));
    EXPECT_EQ(number, 1u);
    EXPECT_EQ(location.ReadRegistryDword("ErrorCode", number), tuva::sOk);
    EXPECT_EQ(number, 7u);
    location.RemoveRegistryNode();
    EXPECT_FALSE(machine.registry().Exists(u"HKLM\\" + std::u16string(location.KeyPath())));
}

TEST_F(ArgumentsTest, EscapesQuotationMarksInArguments) {
    EXPECT_THROW(OldProductDataDirArgument(*locator), tuva::CheckResultFailedException);
    const std::pair<const char16_t*, const char16_t*> campaigns[] = {
        {u"", u" /p\"INSTALLED_BY_TFU_CAMPAIGN_ID=\" "},
        {u"{12-ab}", u" /p\"INSTALLED_BY_TFU_CAMPAIGN_ID={12-ab}\" "},
        {u"a\" -run \"b\\", u" /p\"INSTALLED_BY_TFU_CAMPAIGN_ID=a\\\" -run \\\"b\\\\\" "},
    };
    for (const auto& [id, arguments] : campaigns)
        EXPECT_EQ(BuildCampaignArguments(*locator, false, id, u""), arguments);

    environment->Set(u"DataFolder", u"D:\\");
    EXPECT_EQ(BuildCampaignArguments(*locator, true, u"1", u"-more"),
              u" -old_prod_data_dir=\"D:\\\\\" /p\"INSTALLED_BY_TFU_CAMPAIGN_ID=1\" -more ");
}

TEST_F(ArgumentsTest, ReadsDelaysAndTestModeFromTheEnvironment) {
    const auto delay = [&](const char16_t* minutes) {
        environment->Set(u"ProductUpdateStartDelay", minutes);
        return GetProductUpdateStartDelay(*locator);
    };
    EXPECT_EQ(GetProductUpdateStartDelay(*locator), 15min);
    EXPECT_EQ(delay(u""), 15min);
    for (const char16_t* const shortest : {u"0", u"1", u"-5", u"abc"}) EXPECT_EQ(delay(shortest), 1min);
    EXPECT_EQ(delay(u"2"), 2min);

    environment->Set(u"ProductUpdateTest", u"true");
    EXPECT_FALSE(IsProductUpdateTestMode(*locator));
    environment->Set(u"ProductUpdateTest", u"1");
    EXPECT_FALSE(IsProductUpdateTestMode(*locator));
    machine.EndOwnProcess();
    EXPECT_TRUE(IsProductUpdateTestMode(*locator));
    EXPECT_TRUE(ShouldSendRandomSample(*locator));
    EXPECT_EQ(delay(u""), 1min);

    EXPECT_THROW(GetPcIdHash(*locator), tuva::CheckResultFailedException);
    environment->Set(u"PCID", u"{01000000-0200-0000-0400-000008000010}");
    EXPECT_EQ(GetPcIdHash(*locator), 0x1000000Fu);
}

TEST_F(ArgumentsTest, ParsesVersionsAndFormatsStates) {
    EXPECT_LT(ParseVersion(u"21.2.0.5"), ParseVersion(u"21.2"));
    EXPECT_THROW(ParseVersion(u""), tuva::CheckFailedException);
    EXPECT_EQ(ProductUpdateStateName(ProductUpdateState::WaitSilentInstRes), "WaitSilentInstRes (5)");
    EXPECT_EQ(ProductUpdateStateName(ProductUpdateState{22}), "Unexpected ProductUpdateState (22)");
}

TEST_F(ArgumentsTest, LoadsTheAnnouncementFromATestFile) {
    Put<tuva::IXmlStorageFactory>(tuva::Make<host::XmlStorageFactory>());
    Put<tuva::IStructureXmlSerializer>(tuva::Make<host::Serializer>(tuva::Make<host::MetaInfoProvider>()));
    ipm::VerCheck announcement{.newVersion = u"1"};
    EXPECT_FALSE(HasTestXmlPath(*locator));
    EXPECT_EQ(LoadTestVerCheck(*locator, announcement), tuva::eNotFound);
    environment->Set(u"ProductUpdateTestXmlPath", u"C:\\new.xml");
    for (const char* const bad : {"<VerCheck", "<VerCheck loadBalance=\"many\"/>"}) {
        machine.files().Write(u"C:\\new.xml", bad);
        EXPECT_TRUE(Failed(LoadTestVerCheck(*locator, announcement))) << bad;
        EXPECT_EQ(announcement.newVersion, u"1");
    }
    machine.files().Write(u"C:\\new.xml",
                          "<VerCheck contentId=\"7\" newVersion=\"21.27.0.1\" loadBalance=\"3\"/>");
    EXPECT_EQ(LoadTestVerCheck(*locator, announcement), tuva::sOk);
    EXPECT_EQ(announcement.newVersion, u"21.27.0.1");
    EXPECT_EQ(announcement.loadBalance, 3u);
    EXPECT_TRUE(announcement.useSettingsFromInstalledVersion);
}

}  // namespace
}  // namespace bl::product_update
