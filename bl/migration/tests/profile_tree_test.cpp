/*
 * Tests the steps that fit saved settings into the profile tree of a running product. Most tests
 * build a small tree with Profile or fetch the current one with Live, run one step on it, and
 * check the tree, the task manager or the traces. The trees are copies, so a change reaches the
 * task manager only when a step writes it there. The later tests use a tree with ParCtl and Hips
 * profiles and follow user names, categories and application ids from one to the other.
 */
#include "bl/migration/profile_tree.h"

#include "bl/migration/parental_control.h"
#include "hips_builders.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/scan.h"
#include "ostrel/records/updater.h"
#include "settings_trees.h"

namespace bl::upgrade {
namespace {

using namespace ost;

// The profile is enabled and persistent, so a test that needs another state has to change it. It
// has no settings, which some tests use as the case of missing settings.
cProfileEx Profile(std::u16string_view name, std::initializer_list<cProfileEx> children = {}) {
    cProfileEx profile;
    profile.name = name;
    profile.children = children;
    profile.persistent = profile.cfg.enabled = 1;
    return profile;
}
cProfileEx Profile(std::u16string_view name, const Serializable& settings) {
    cProfileEx profile = Profile(name);
    // Cloned, so several profiles can be built from one settings object without sharing it.
    profile.cfg.settings = settings.Clone();
    return profile;
}

struct ProfileTreeTest : MigrationTest {
    Tree Old(const RegistryKey& registry) {
        Tree tree;
        EXPECT_EQ(CreateRegContext(*locator, Saved(registry), tree), sOk);
        return tree;
    }
    // Reads the state anew on each call. Changes to the returned copy do not show up in the next
    // call until something has applied them.
    cProfileEx Live() {
        cProfileEx product;
        EXPECT_EQ(tasks.GetProfileInfo("Product", product), sOk);
        return product;
    }

    ITaskManager& tasks = framework.taskManager();
};

// The last argument says whether the root itself may match. The search ignores case and goes level
// by level: without the root, "x" gives the child "X" and not the deeper "x" below "a". An empty
// name gives the first candidate.
TEST_F(ProfileTreeTest, FindsTheNearestProfileWithAName) {
    cProfileEx root = Profile(u"x", {Profile(u"a", {Profile(u"x"), Profile(u"y")}), Profile(u"X")});
    EXPECT_EQ(FindProfileByName(root, "x", true), &root);
    EXPECT_EQ(FindProfileByName(root, "x", false), &root.children[1]);
    EXPECT_EQ(FindProfileByName(root, "Y", true), &root.children[0].children[1]);
    EXPECT_EQ(FindProfileByName(root, "", false), &root.children[0]);
    // Both results are null, but for different reasons, as the traces tell: "z" does not exist,
    // while "a" exists without settings.
    EXPECT_FALSE(FindProfileSettings(*locator, root, "z") || FindProfileSettings(*locator, root, "a"));
    EXPECT_THAT(Traces(), HasSubstr("Failed to find \"z\" profile"));
    EXPECT_THAT(Traces(), HasSubstr("Failed to retrieve \"a\" profile settings"));
}

// Full has a saved ForUnchangedObjects but no live one, Quick has neither, and Scan_ContextScan
// has both. File_Monitoring has a saved one, but its live settings are not ScanSettings, which
// must not fail the call.
TEST_F(ProfileTreeTest, CreatesPlaceholdersForOptionsOfUnchangedObjects) {
    ScanSettings scan, has;
    scan.options.value9 = has.options.value9 = 9;
    has.ForUnchangedObjects = ScanOptions().Clone();
    cProfileEx root = Profile(
        u"Product", {Profile(u"Full", scan), Profile(u"Quick", scan), Profile(u"Scan_ContextScan", has),
                     Profile(u"Protection", {Profile(u"File_Monitoring", TaskSettings())})});
    const Tree old = Old(Registry(
        {"Product\\profiles\\Full:type=ods", "Product\\profiles\\Full\\settings\\ForUnchangedObjects:value1",
         "Product\\profiles\\Quick:type=ods",
         "Product\\profiles\\Scan_ContextScan\\settings\\ForUnchangedObjects",
         "Product\\profiles\\Protection\\profiles\\File_Monitoring\\settings\\ForUnchangedObjects"}));
    ASSERT_EQ(CreateUnchangedObjectsPlaceholders(*locator, *old, root), sOk);
    const auto unchanged = [&](int child) {
        return root.children[child].cfg.settings.As<ScanSettings>()->ForUnchangedObjects.As<ScanOptions>();
    };
    EXPECT_FALSE(unchanged(1));
    // An existing record is kept: its value9 is still 0, not the 9 from the options of the
    // profile.
    EXPECT_EQ(unchanged(2)->value9, 0);
    EXPECT_THAT(Traces(), HasSubstr("No profile in current settings"));

    Tree live;
    // The context works on root itself, so the copy below can be checked through unchanged.
    ASSERT_EQ(CreateProfileContext(*locator, live, &root), sOk);
    ASSERT_EQ(old->SelectNode(u"Product"), sOk);
    ASSERT_EQ(live->SelectNode(u"Product"), sOk);
    ASSERT_EQ(live->CopyFrom(*old), sOk);
    EXPECT_EQ(unchanged(0)->value1, 1);
    // The placeholder starts from the scan options of the profile. The registry supplies value1
    // only, so value9 still has the 9 it got from there.
    EXPECT_EQ(unchanged(0)->value9, 9);

    // Overrides just the type name, so the base class answers the other calls. The test shows that
    // such an error is traced with its path and returned.
    struct Broken : UpgradeContext {
        const char* GetTypeName() const override { return ""; }
    } broken;
    EXPECT_EQ(CreateUnchangedObjectsPlaceholders(*locator, broken, root), eNotImplemented);
    EXPECT_THAT(Traces(), HasSubstr("Scan_ContextScan/settings/ForUnchangedObjects : 0x80000043"));
}

// A parent stays on if it has no children or at least one enabled child that is persistent and not
// temporary. Under Protection, non-persistent and temporary children count as well, but a disabled
// one does not.
TEST_F(ProfileTreeTest, DisablesParentsWithoutEnabledChildren) {
    cProfileEx off = Profile(u"off"), onDemand = Profile(u"onDemand"), temporary = Profile(u"temporary");
    off.cfg.enabled = onDemand.persistent = 0;
    temporary.temporary = 1;
    const struct {
        cProfileEx parent;
        bool staysOn;
    } cases[] = {
        {Profile(u"a"), true},
        {Profile(u"a", {off, Profile(u"on")}), true},
        {Profile(u"a", {onDemand, temporary}), false},
        {Profile(u"Protection", {onDemand, temporary}), true},
        {Profile(u"Protection", {off}), false},
    };
    for (const auto& [parent, staysOn] : cases) {
        cProfileEx product = Profile(u"Product", {parent});
        EXPECT_EQ(ClearParentRunFlags(product), !staysOn);
        EXPECT_EQ(product.children[0].cfg.enabled, staysOn);
        // The product follows its one child, so parents are handled from the bottom up: switching
        // off the child leaves the product without an enabled child.
        EXPECT_EQ(product.cfg.enabled, staysOn);
    }
}

TEST_F(ProfileTreeTest, UpdatesFormatVersionsAndPredefinedLevels) {
    cProfileEx product = Live();
    cProfileEx &protection = product.children[0], &updater = product.children[1];
    auto& settings = *updater.cfg.settings.As<UpdaterTaskSettings>();
    settings.formatVersion = 77;
    EXPECT_TRUE(RefreshSettingsFormatWord(product));
    EXPECT_EQ(settings.formatVersion, UpdaterTaskSettings().formatVersion);
    // The second call finds nothing to change and says so, which lets a caller skip needless
    // writing.
    EXPECT_FALSE(RefreshSettingsFormatWord(product));

    settings.reserved1 = 5;
    product.cfg.level = protection.cfg.level = 2;
    product.cfg.settings.As<cBLSettings>()->autoStart = 0;
    // Adds a copy of the updater with its own settings. Both have reserved1 = 5 at this point, but
    // only the copy gets level 3.
    protection.children.push_back(updater);
    protection.children[0].cfg.level = 3;
    ResetNonCustomLevels(*locator, product, tasks);
    // The product keeps its settings although its level is 2 like that of Protection. Only the
    // nested copy loses its 5.
    EXPECT_EQ(product.cfg.settings.As<cBLSettings>()->autoStart, 0);
    EXPECT_EQ(settings.reserved1, 5);
    EXPECT_EQ(protection.children[0].cfg.settings.As<UpdaterTaskSettings>()->reserved1, 0);
    EXPECT_THAT(Traces(), HasSubstr("for profile Updater, because level is not custom - 3"));
}

TEST_F(ProfileTreeTest, WritesNamedProfilesEvenIfOthersAreRefused) {
    cProfileEx product = Live();
    // Inserted in front, so the indexes differ from here on: Protection is children[1] in product
    // but children[0] in Live().
    product.children.insert(product.children.begin(), Profile(u"Gone"));
    product.cfg.level = 2;
    for (cProfileEx& child : product.children) child.cfg.level = 2, child.cfg.schedule.type = 2;
    ApplyProfileConfigs(*locator, tasks, product, {u"Gone", u"Updater"});
    // The product is written although the list does not name it. The refused profile "Gone" does
    // not keep Updater from being written, and Protection stays at level 1 because it is not
    // listed.
    EXPECT_EQ(Live().cfg.level, 2);
    EXPECT_EQ(Live().children[0].cfg.level, 1);
    EXPECT_EQ(Live().children[1].cfg.level, 2);
    EXPECT_THAT(Traces(), HasSubstr("Failed to set profile cfg for 'Gone', err = 0x800000c5"));
    EXPECT_THAT(Traces(), HasSubstr("Ignoring ostrel config for profile Protection"));

    // Takes no list of names and writes the schedule alone: Protection now gets type 2, while its
    // level is still 1.
    ApplyScheduleSettings(*locator, tasks, product);
    EXPECT_EQ(Live().children[0].cfg.schedule.type, 2);
    EXPECT_EQ(Live().children[0].cfg.level, 1);
    EXPECT_THAT(Traces(), HasSubstr("Failed to set schedule settings for 'Gone', err = 0x800000c5"));
}

// Marks some members, to show which settings they come from.
cBLSettings Marked(std::uint32_t mark, const char16_t* text, const char16_t* hash) {
    cBLSettings s;
    PasswordProtectionSettings& password = s.passwordProtection;
    // The mark is stored as a number, as the length of two vectors and as text, so one digit tells
    // the origin of a field whatever its type.
    s.value148 = s.value236 = password.protectedAreas = s.InitMode = s.value632 = s.useFullDnd = mark;
    password.aclRules.resize(mark), password.accounts.resize(mark);
    s.text364 = text, password.passwordHash = hash;
    s.text240 = s.text476 = password.login = String(std::to_string(mark));
    password.passwordSalt = password.login.c_str();
    return s;
}
// Prints the marks in a fixed order: five numbers, text364, then hash, salt and login, text240,
// InitMode with text476, value632 and useFullDnd. An empty text leaves no digit, so "22" in place
// of "222" means that the hash is empty.
std::string Marks(const cBLSettings& s) {
    const PasswordProtectionSettings& password = s.passwordProtection;
    std::ostringstream out;
    out << s.value148 << s.value236 << password.protectedAreas << password.aclRules.size()
        << password.accounts.size() << " " << ToUtf8(s.text364) << " " << ToUtf8(password.passwordHash)
        << ToUtf8(password.passwordSalt) << ToUtf8(password.login) << " " << ToUtf8(s.text240) << " "
        << s.InitMode << ToUtf8(s.text476) << " " << s.value632 << " " << s.useFullDnd;
    return out.str();
}

// The live product is marked 2 and the profile 1, so each digit shows which side won. InitMode and
// text476 come from the live side in each row. In an upgrade, an empty live text364 or hash does
// not replace the profile's own: the last row keeps "1" and "111".
TEST_F(ProfileTreeTest, TakesInstallationValuesFromTheLiveProduct) {
    const struct {
        std::uint32_t mode;
        const char16_t *text, *hash, *controller;
        const char* marks;
    } cases[] = {
        {SettingsImport, u"2", u"2", u"ui.exe", "22222 2 222 2 22 2 1"},
        {SettingsImport, u"", u"", u"16", "02222  22 2 22 2 2"},
        {1, u"", u"2", u"15", "11111  111 1 22 2 1"},
        {ProductUpgrade, u"2", u"2", u"", "11111 2 222 2 22 1 1"},
        {ProductUpgrade, u"", u"", u"", "11111 1 111 2 22 1 1"},
    };
    for (const auto& [mode, text, hash, controller, marks] : cases) {
        environment->Set(u"GuiController", controller);
        ASSERT_EQ(tasks.SetProfileInfo("Product", Marked(2, text, hash), nullptr, 0), sOk);
        cProfileEx product = Profile(u"Product", Marked(1, u"1", u"1"));
        auto& settings = *product.cfg.settings.As<cBLSettings>();
        auto& groups = settings.flagTable.groups;
        // One group without items is left. The call has to add the missing groups up to the
        // default count, yet must not refill the one that exists.
        groups.resize(1), groups[0].items.clear();
        ASSERT_EQ(RefreshProductSettings(product, tasks, mode), sOk);
        EXPECT_EQ(Marks(settings), marks);
        EXPECT_EQ(groups.size(), SettingsFlagTable::Default().groups.size());
        EXPECT_TRUE(groups[0].items.empty());
    }
    // Settings of another type are accepted without an error.
    cProfileEx other = Profile(u"Product", TaskSettings());
    EXPECT_EQ(RefreshProductSettings(other, tasks, SettingsImport), sOk);
}

// --- Parental control

struct ParentalControlTest : ProfileTreeTest {
    // Creates the user if needed, so a plain check can also add one. The cast is not checked: a
    // user whose settings have another type must not be looked up here.
    ParCtlUserSettings& User(const char16_t* name) {
        return *GetOrCreateUserItem(parctl, name)->settings.As<ParCtlUserSettings>();
    }

    cProfileEx root =
        Profile(u"Product", {Profile(u"ParCtl", ParCtlSettings()), Profile(u"Hips", HipsSettings())});
    // Refers to the record inside root and must be declared after it. A test that replaces the
    // settings in root can no longer use this reference.
    ParCtlSettings& parctl = *root.children[0].cfg.settings.As<ParCtlSettings>();
    HipsSettings& hips = *root.children[1].cfg.settings.As<HipsSettings>();
};

TEST_F(ParentalControlTest, AppliesNewRestrictionsAllWeek) {
    ParCtlAppEntry entry;
    EXPECT_EQ(entry.GetSize(), 392);
    EXPECT_EQ(Compare(entry.schedule.day1, entry.schedule.day7), sOk);
    ParCtlDaySchedule day;
    day.intervals.resize(3), day.value5 = 5;
    // Drops the three intervals and value5 set before and leaves one interval from 0 to 86400,
    // which is 24 * 3600, a full day in seconds. The days of a new entry start out the same way.
    day.SetDefault();
    EXPECT_EQ(Compare(day, entry.schedule.day4), sOk);
    ASSERT_EQ(day.intervals.size(), 1);
    EXPECT_EQ(std::tuple(day.intervals[0].value, day.intervals[0].from, day.intervals[0].to),
              std::tuple(1, 0, 86400));
}

TEST_F(ParentalControlTest, CreatesOldUsersWithTheDefaultUsersSettings) {
    User(u"").urlCategories = {5};
    const Tree old =
        Old(Registry({"Product\\profiles\\ParCtl\\settings\\users\\.DEFAULT",
                      "Product\\profiles\\ParCtl\\settings\\users\\child",
                      "Product\\profiles\\Hips\\settings\\users\\child", "Product\\profiles\\Bare"}));
    // sFalse means there was nothing to do: WebToolBar is not in the registry, Bare has no saved
    // users, and Hips is left alone although it has a saved user "child".
    for (const char16_t* name : {u"WebToolBar", u"Bare", u"Hips"})
        EXPECT_EQ(ImportOldUserNames(*locator, name, *old, root), sFalse);
    ASSERT_EQ(ImportOldUserNames(*locator, u"ParCtl", *old, root), sOk);
    // The default user made above is used again for .DEFAULT, so only "child" is added, with the
    // default user's category 5.
    ASSERT_EQ(parctl.users.size(), 2);
    EXPECT_EQ(parctl.users[0].As<NamedRecord>()->name, u".DEFAULT");
    EXPECT_THAT(User(u"child").urlCategories, ElementsAre(5));
    EXPECT_THAT(Traces(), HasSubstr("Creating default settings for user child of profile ParCtl"));

    SerializablePtr& settings = parctl.users[1].As<NamedRecord>()->settings;
    settings.reset();
    // Missing settings are filled in by the lookup, but with plain defaults and not with the
    // categories of the default user.
    EXPECT_THAT(User(u"child").urlCategories, ElementsAre());
    settings = TaskSettings().Clone();
    EXPECT_EQ(ImportOldUserNames(*locator, u"ParCtl", *old, root), eUnexpected);
}

// Nine categories become sixteen without repeats: 39 already stands before 2, so the 39 at the end
// of the input adds no second one. The loop ends at the invalid entry, so "a" stays converted and
// "b" is not touched.
TEST_F(ParentalControlTest, ConvertsCategoriesUntilTheFirstInvalidUser) {
    User(u"a").urlCategories = {9, 3, 11, 1, 2, 7, 14, 15, 39};
    parctl.users.emplace_back(TaskSettings().Clone());
    User(u"b").urlCategories = {9};
    UpgradeParCtlUrlCategories(*locator, root);
    EXPECT_THAT(User(u"a").urlCategories,
                ElementsAre(8, 9, 11, 28, 3, 1, 39, 2, 22, 7, 27, 10, 14, 34, 15, 35));
    EXPECT_THAT(User(u"b").urlCategories, ElementsAre(9));
    EXPECT_THAT(Traces(), HasSubstr("Invalid or empty parental control user item"));

    parctl.users[0].As<NamedRecord>()->settings.reset();
    UpgradeParCtlUrlCategories(*locator, root);
    EXPECT_THAT(Traces(), HasSubstr("Invalid or empty parental control user settings"));
    // This frees the record behind parctl, so the rest of the test goes through root only.
    root.children[0].cfg.settings = ParCtlUserSettings().Clone();
    UpgradeParCtlUrlCategories(*locator, root);
    EXPECT_THAT(Traces(), HasSubstr("within settings with serialization id 263039744 is not supported"));
}

TEST_F(ParentalControlTest, UpdatesApplicationIdsInRestrictions) {
    for (const char16_t* name : {u"child", u".hidden", u""})
        for (const std::uint64_t id : {1, 2, 3, 4}) User(name).restrictions.emplace_back().id = id;
    parctl.users.emplace_back(TaskSettings().Clone());
    // Assigned into the existing record, so hips still refers to the settings in root. No
    // application has id 3, and the last one makes the repair fail.
    hips = Hips(
        {App(1, "a"), App(2, "b", HipsApplication::kFixedId), Related(App(4), {}), App(5, "unreadable")});
    CoordinateHipsAppIds(*locator, root);
    EXPECT_THAT(Traces(), HasSubstr("Failed to repair Hips settings, 0x80000045"));
    // A failed repair leaves the restrictions as they were; ids are not partly updated.
    EXPECT_EQ(Ids(User(u"child").restrictions), "1 2 3 4");

    hips.applications.children.pop_back();
    CoordinateHipsAppIds(*locator, root);
    // Ids are printed in hexadecimal: 1 became 97, which is 0x61. The fixed id 2 and the id 4
    // stay, and 3 is dropped because no application has it.
    EXPECT_EQ(Ids(User(u"child").restrictions), "61 2 4");
    // The user with a leading dot and the one with the empty name are passed over, so they still
    // have the removed id 3.
    EXPECT_EQ(Ids(User(u".hidden").restrictions), "1 2 3 4");
    EXPECT_EQ(Ids(User(u"").restrictions), "1 2 3 4");
    EXPECT_THAT(Traces(), HasSubstr("Fixing app (name: ) id 1->97"));

    root.children[1].cfg.settings = TaskSettings().Clone();
    CoordinateHipsAppIds(*locator, root);
    // Without HipsSettings there is nothing to compare with, and the restrictions must not be
    // emptied for that reason.
    EXPECT_EQ(Ids(User(u"child").restrictions), "61 2 4");
}

}  // namespace
}  // namespace bl::upgrade
