#include "bl/core/persistent_param.h"

#include "testing/logic_test.h"
#include "winapi/machine/registry.h"

namespace product_platform {
namespace {

using tuva::ClassId;
using tuva::DateTime;
using tuva::InterfaceId;

enum class Mood : std::uint32_t { Good, Bad };

struct Visit {
    tuva::string8_t who;
    std::uint32_t times = 0;
    TUVA_RECORD(Visit, 0x44440001, who, times)
};
struct Guests {
    tuva::vector_t<Visit> visits;
    TUVA_RECORD(Guests, 0x44440002, visits)
};

class Diary;
struct IDiary : tuva::IObject {
    static constexpr InterfaceId kIid{0x4001};
    virtual Diary& Open() = 0;
};

class Diary final : public Logic<Diary, Serves<IDiary>> {
public:
    static constexpr ClassId kClassId{0xC0DE4001};
    static constexpr char kName[] = "home\tDiary";
    using Logic::Logic;

    Diary& Open() override { return *this; }

    PersistentParam<bool> isLocked{*this, "IsLocked", true};
    PersistentParam<std::uint32_t> pages{*this, {"", "Pages"}, 5};
    PersistentParam<std::int64_t> balance{*this, "Balance", -1};
    PersistentParam<DateTime> written{*this, "Written", DateTime::Invalid()};
    PersistentParam<tuva::string8_t> owner{*this, "Owner"};
    PersistentParam<tuva::string16_t> title{*this, "Title", u"untitled"};
    PersistentParam<tuva::variant_t::Bytes> picture{*this, "Picture"};
    PersistentParam<Mood> mood{*this, "Mood"};
    PersistentParam<Guests> guests{*this, "Guests"};
};

struct PersistentParamTest : vesp::LogicTest {
    PersistentParamTest() {
        static constexpr LogicRegistryRecord kDiary = LogicRegistryRecord::Of<Diary>();
        Register(kDiary);
    }
    Diary& diary() { return Get<IDiary>()->Open(); }

    static constexpr char16_t kKey[] = u"HKLM\\Software\\NorvaneLab\\QMX21.26\\data\\Diary";
};

TEST_F(PersistentParamTest, KeepsValuesOfEveryTypeAcrossARestart) {
    EXPECT_TRUE(diary().isLocked);
    EXPECT_EQ(diary().title.Get(), u"untitled");
    EXPECT_EQ(Stored<bool>("Diary", "IsLocked"), std::nullopt);

    diary().isLocked = false;
    diary().pages = diary().pages + 1;
    diary().balance = -7;
    diary().written = DateTime(77);
    diary().owner = "J\u00E9r\u00F4me";
    diary().title = u"\u00DCber";
    diary().picture = tuva::variant_t::Bytes{0, 255};
    diary().mood = Mood::Bad;
    diary().guests = Guests{{{"Ann", 2}}};
    EXPECT_EQ(Stored<std::uint32_t>("", "Pages"), 6);
    EXPECT_EQ(Stored<Guests>("Diary", "Guests")->visits[0].times, 2);

    Restart();
    EXPECT_FALSE(diary().isLocked);
    EXPECT_EQ(diary().pages, 6);
    EXPECT_EQ(diary().balance, -7);
    EXPECT_EQ(diary().written, DateTime(77));
    EXPECT_EQ(diary().owner.Get(), "J\u00E9r\u00F4me");
    EXPECT_EQ(diary().title.Get(), u"\u00DCber");
    EXPECT_EQ(diary().picture.Get(), (tuva::variant_t::Bytes{0, 255}));
    EXPECT_EQ(diary().mood, Mood::Bad);
    EXPECT_EQ(diary().guests.Get().visits[0].who, "Ann");
}

TEST_F(PersistentParamTest, ConvertsForeignValuesOrUsesTheDefault) {
    machine.registry().SetNumber(kKey, u"IsLocked", 0);
    machine.registry().SetText(kKey, u"Balance", u"much");
    Store("Diary", "Owner", tuva::string16_t(u"Ann"));
    Store("Diary", "Guests", 7);
    EXPECT_FALSE(diary().isLocked);
    EXPECT_EQ(diary().balance, -1);
    EXPECT_EQ(diary().owner.Get(), "Ann");
    EXPECT_TRUE(diary().guests.Get().visits.empty());
    EXPECT_EQ(diary().guests.Set({}), tuva::sOk);  // replaces the unreadable value
    const std::string traces = Traces();
    EXPECT_NE(
        traces.find("bl\tFailed to get persistent member \"Diary\\Balance\" -> \"-1\" , result 0x8000005d\n"),
        std::string::npos);
    EXPECT_NE(traces.find(", unexpected variant type (9), result 0x00000000\n"), std::string::npos);
}

TEST_F(PersistentParamTest, RepeatsAFailedWrite) {
    machine.Fail("RegSetValueExW", {.error = 5});
    EXPECT_EQ(diary().pages.Set(6), tuva::eAccessDenied);
    EXPECT_EQ(diary().pages, 6);
    EXPECT_EQ(diary().pages.Set(6), tuva::sOk);
    EXPECT_EQ(diary().pages.Set(6), tuva::sFalse);
    EXPECT_EQ(Stored<std::uint32_t>("", "Pages"), 6);
}

TEST_F(PersistentParamTest, StoresTheDefaultOverAnUnreadableValue) {
    Store("Diary", "IsLocked", false);
    Store("Diary", "Guests", Guests{{{"Ann", 2}}});
    const auto storage = tuva::Get<IBlPersistentStorage>(*locator);
    const auto storeDefault = [&]<class T>(const char* name, const T& byDefault) {
        machine.Fail("RegQueryValueExW", {.error = 5});
        return PersistentParam<T>(*storage, {"Diary", name}, byDefault).Set(byDefault);
    };
    EXPECT_EQ(storeDefault("IsLocked", true), tuva::sOk);
    EXPECT_EQ(storeDefault("Guests", Guests{}), tuva::sOk);
    Restart();
    EXPECT_TRUE(diary().isLocked);
    EXPECT_TRUE(diary().guests.Get().visits.empty());
}

TEST_F(PersistentParamTest, StoresHiddenValuesWithoutTracingThem) {
    for (int run = 0; run < 2; ++run, Restart()) {
        const auto storage = tuva::Get<IBlPersistentStorage>(*locator);
        PersistentParam<tuva::string8_t, InTraces::Hidden> word(*storage, {"Safe", "Word"}, "secret 0");
        PersistentParam<Visit, InTraces::Hidden> visit(*storage, {"Safe", "Visit"}, {"secret 0"});
        EXPECT_EQ(word.Get(), run ? "secret 2" : "secret 0");
        EXPECT_EQ(visit.Get().who, run ? "secret 1" : "secret 0");
        word = "secret 1";
        visit = Visit{"secret 1"};
        PersistentParam<tuva::string8_t>(*storage, {"Safe", "Word"}) = "secret 2";
    }
    EXPECT_THAT(Traces(), testing::HasSubstr("Set persistent value \"Safe\\Word\" value \"{hidden}\""));
    EXPECT_THAT(Traces(), testing::Not(testing::HasSubstr("secret")));
}

TEST_F(PersistentParamTest, SharesAValueAfterTheHostFreesUnusedServices) {
    EXPECT_EQ(diary().pages, 5);
    EXPECT_EQ(locator->FreeUnusedServices(), tuva::sOk);
    PersistentParam<std::uint32_t> pages(*tuva::Get<IBlPersistentStorage>(*locator), {"", "Pages"});
    pages = 9;
    EXPECT_EQ(diary().pages, 9);
}

}  // namespace
}  // namespace product_platform
