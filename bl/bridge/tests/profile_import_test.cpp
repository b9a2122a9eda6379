#include "bl/bridge/profile_import.h"

#include "bridge_fixture.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/updater.h"
#include "tuva/text.h"
#include "winapi/machine/registry.h"

namespace bl::bridge {
namespace {

using namespace ost;

constexpr char16_t kPath[] = u"HKEY_LOCAL_MACHINE\\Software\\X\\Protection";

class ProfileImportTest : public BridgeTest {
protected:
    // `key` is relative to the parent of the imported profile.
    void Store(std::u16string_view key, const std::u16string& name, std::uint32_t number) {
        machine.registry().SetNumber(u"HKLM\\Software\\X\\" + std::u16string(key), name, number);
    }
    tuva::result_t Import(std::u16string_view path) {
        return tuva::Guarded(nullptr, [&] { ImportProfileFromRegistry(framework.taskManager(), path); });
    }
    bool IsEnabled(std::string_view profile) {
        bool enabled = false;
        EXPECT_EQ(framework.taskManager().QueryProfileFlag(profile, enabled), ost::sOk);
        return enabled;
    }
    template <class T>
    T Settings(std::string_view profile) {
        T settings;
        EXPECT_EQ(framework.taskManager().GetProfileInfo(profile, settings), ost::sOk);
        return settings;
    }
};

TEST_F(ProfileImportTest, ImportsProfilesWithTheirSettingsAndSubprofiles) {
    Store(u"Protection\\cfg", u"enabled", 0);
    Store(u"Protection\\profiles\\Updater\\settings", u"lowIoMode2", 1);
    Store(u"Protection\\profiles\\Unknown\\profiles\\QMX21.26\\settings", u"productFlag", 1);
    EXPECT_EQ(Import(std::u16string(kPath) + u"\\"), tuva::sOk);
    EXPECT_FALSE(IsEnabled("Protection"));
    EXPECT_TRUE(IsEnabled("Updater"));
    EXPECT_TRUE(Settings<UpdaterTaskSettings>("Updater").lowIoMode2);
    EXPECT_EQ(Settings<cBLSettings>("Product").productFlag, 1);
}

TEST_F(ProfileImportTest, SkipsSubprofilesUnlessTheRootIsInCapitals) {
    const struct {
        const char16_t* path;
        tuva::result_t result;
        bool top, below;
    } cases[] = {
        {u"", tuva::eUnexpected, false, false},
        {u"HKEY_LOCAL_MACHINE\\", tuva::eInvalidArgument, false, false},
        {u"HKLM\\Software\\X\\Protection", tuva::sOk, false, false},
        {u"HKEY_LOCAL_MACHINE\\Software\\Y\\Protection", tuva::sOk, false, false},
        {u"hkey_local_machine\\Software\\X\\Protection", tuva::sOk, true, false},
        {u"HKEY_LOCAL_MACHINE64\\Software\\X\\Protection", tuva::sOk, true, true},
    };
    Store(u"Protection\\cfg", u"enabled", 0);
    Store(u"Protection\\profiles\\Updater\\cfg", u"enabled", 0);
    for (const auto& [path, result, top, below] : cases) {
        EXPECT_EQ(Import(path), result);
        EXPECT_EQ(IsEnabled("Protection"), !top) << tuva::text::Utf16ToUtf8(path);
        EXPECT_EQ(IsEnabled("Updater"), !below);
        EXPECT_EQ(framework.taskManager().EnableProfile("Product", true, true, nullptr), ost::sOk);
    }
}

TEST_F(ProfileImportTest, KeepsProfilesWhoseImportIsDamaged) {
    Store(u"Protection\\cfg", u"enabled", 0);
    Store(u"Protection\\profiles\\Updater\\cfg", u"enabled", 0);
    Store(u"Protection\\profiles\\Updater\\settings", u"iid", 0xBAD);
    Store(u"Protection\\profiles\\RollbackUpdate\\cfg", u"enabled", 0);
    Store(u"Protection\\profiles\\RollbackUpdate\\settings", u"iid",
          static_cast<std::uint32_t>(cBLSettings::kTypeId));
    EXPECT_EQ(Import(kPath), tuva::sOk);
    EXPECT_FALSE(IsEnabled("Protection"));
    EXPECT_TRUE(IsEnabled("Updater"));
    EXPECT_TRUE(IsEnabled("RollbackUpdate"));

    std::u16string deep = u"Protection";
    for (int level = 0; level < 300; ++level) deep += u"\\profiles";
    Store(deep, u"enabled", 0);
    ASSERT_EQ(framework.taskManager().EnableProfile("Protection", true, false, nullptr), ost::sOk);
    EXPECT_EQ(Import(kPath), tuva::Result(Code(eInvalidSize)));
    EXPECT_TRUE(IsEnabled("Protection"));
}

}  // namespace
}  // namespace bl::bridge
