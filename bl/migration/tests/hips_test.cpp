/*
 * Tests the repair, the recalculation of IDs and the merge of HIPS settings, first on small trees
 * and then on random ones. The fixture offers two ways in: Merged calls UpdateHipsSettings on
 * settings in memory, while Ship and Merge go through a settings file in the emulated file system.
 * Results are mostly compared as the text made by Ids, which shows order and nesting at once. The
 * fixture sets a global root that some tests detach for their run.
 */
#include <random>

#include "hips_builders.h"
#include "ostrel/registry.h"
#include "winapi/machine/files.h"
#include "winapi/machine/system.h"

namespace bl::upgrade {
namespace {

using namespace settings_helpers;
using testing::ElementsAre;
using testing::Pair;

constexpr std::uint64_t kGroup = 0x80000010, kGroup2 = 0x80000020;
constexpr std::uint32_t kUser = ost::kHipsUserPrefix;
constexpr std::uint64_t kForced = HipsApplication::kUserEntry;

HipsResource Excludes(std::initializer_list<HipsResource> entries) {
    // The ID of this folder appears as 138c in the expected texts, which is 5004, one of the fixed
    // IDs in RandomHips.
    return With(Folder(HipsResource::kExcludes), entries);
}
HipsResource Protected(std::initializer_list<HipsResource> entries) {
    // The group needs both this ID and this name. The case "false groups of protected
    // applications" shows that a folder with just one of them is removed.
    return With(Folder(kProtected, kProtectedName), entries);
}
template <class Details>
HipsResource Texts(std::uint32_t id, const char16_t* text1, const char16_t* text2) {
    Details details;
    details.text1 = text1, details.text2 = text2;
    return Detailed(id, details);
}

struct HipsTest : MigrationTest {
    // The merge finds the shipped file through this variable, so it must name the folder that
    // ShipBytes writes to.
    HipsTest() { environment->Set(u"Bases", u"C:\\Bases"); }

    // `shipped` is both input and output of the update. It is taken by value, so the caller's
    // settings stay as they were and can be used again.
    HipsSettings Merged(const HipsSettings& current, HipsSettings shipped) {
        EXPECT_EQ(UpdateHipsSettings({tracer.get(), true}, current, shipped), tuva::sOk);
        return shipped;
    }
    void Ship(const ost::Serializable& record) {
        ost::RegistryKey registry;
        WriteRecord(record, registry);
        ost::Blob bytes;
        // ASSERT_EQ returns from the enclosing function on failure, so Ship has to return void.
        ASSERT_EQ(SaveRegistry(registry, bytes), ost::sOk);
        ShipBytes(std::string(bytes.begin(), bytes.end()));
    }
    void ShipBytes(std::string_view bytes) {
        machine.files().MakeFolder(u"C:\\Bases");
        machine.files().Write(u"C:\\Bases\\hipsdb7.xml", bytes);
    }
    bool Merge(ost::Serializable& current) { return MergeHipsSettings(*locator, tracer.get(), current); }

    ApplicationIdMap idMap;
};

// --- The two passes that make settings consistent

TEST_F(HipsTest, RemovesInconsistenciesInRepairsAndMerges) {
    using Flagged = ost::HipsFlaggedTextsDetails;
    using Plain = ost::HipsTextsDetails;
    // Each case goes through MakeConsistent alone and through a merge into empty settings. In the
    // first one, the group 0x80000020 names itself as its parent, so its whole branch goes,
    // including application A. Rule 1 refers to A and goes too, while rule 2 for B stays.
    const struct {
        const char* what;
        HipsSettings settings;
        // `merged` needs a value only where the merge gives another result. In "a resource id
        // twice", the repeated 0x10000002 becomes 0x10000003 in a repair, but 0x40000008 in a
        // merge, one past the user's 0x40000007.
        const char *alone, *merged = alone;
        // The default is found in any text, so cases without a trace check nothing here.
        const char* trace = "";
    } cases[] = {
        {"a wrong parent",
         Hips({With(App(kGroup), {Under(kGroup2, With(App(kGroup2), {App(0xA, "a")})), App(0xB)})},
              {Protected({File(2, "a"), File(3, "b")})}, {Rule(1, 0xA, 3), Rule(2, 0xB, 3)}),
         "80000010(b) | 20000000(3) | 2", "80000010(b) | 20000000(2 3) | 2",
         "bl\tMakeChildAppConsistent: wrong parent refrence (app), delete all brunch of app (80000020)"},
        {"a wrong parent at the top", Hips({Under(5, App(0xA))}), " |  | ", "a |  | ",
         "bl\tMakeAppConsistent: delete app (A)"},
        {"a resource with a wrong parent", Hips({}, {With(Folder(2), {Under(9, File(3)), File(4)})}),
         " | 2(3 4) | ", " | 2(4) | ", "bl\tMakeChildResConsistent: wrong parent refrence (entry)"},
        {"one id twice",
         Hips({With(App(kGroup), {App(0xA)}), App(0xA, "twin", 0x100000020), App(0xB)}, {File(2)},
              {Rule(1, 0xA, 2), Rule(2, 0xB, 2)}),
         "80000010 b | 2 | 2", "80000010 b | 2 | 2",
         "bl\tMakeConsistent: duplicate application (twin)(id = A, flags = 00000020), need delete"},
        {"one id twice, once misplaced", Hips({With(App(kGroup), {Under(5, App(0xA))}), App(0xA)}),
         "80000010 |  | "},
        {"a child with its group's id", Hips({With(App(kGroup), {App(kGroup), App(0xA)}), App(0xB)}),
         "b |  | "},
        {"a ring of related ids",
         Hips({App(0xA), App(0xA), With(Related(App(kGroup), {0xA, 0xC}), {App(0xB)}),
               With(Related(App(kGroup2), {0xB}), {App(0xC)}), App(0xD)}),
         "d |  | ", "80000010(b) 80000020(c) d |  | "},
        {"an application with the id that means any", Hips({App(0), App(0)}, {File(2)}, {Rule(1, 0, 2)}),
         " | 2 | 1"},
        {"empty groups",
         Hips({}, {Folder(2, "empty"), Folder(3, "VXIPRanges"), Folder(4, "own", 0x400), Folder(0),
                   With(Folder(5), {Folder(8)})}),
         " | 3 4 0 5 | ", " | 3 4 0 5 | ", "bl\tMakeChildResourceConsistent: remove 'empty'"},
        {"false groups of protected applications",
         Hips({}, {With(Folder(8, kProtectedName), {File(2)}), With(Folder(kProtected), {File(3)}), File(4)}),
         " | 4 | ", " | 4 | ", "bl\tMakeResConsistent: delete resource: VXProtected applications (8)"},
        {"a resource id twice",
         Hips({}, {File(kUser + 7), File(0x10000002), With(Folder(0x10000002), {File(3)})}),
         " | 40000007 10000002 10000003(3) | ", " | 40000007 10000002 40000008(3) | "},
        {"a repeated resource id in a range whose last id is taken",
         Hips({}, {File(0x4FFFFFFF), File(0x50000000), File(kUser), File(kUser), File(kUser)}),
         " | 4fffffff 50000000 40000000 40000001 40000002 | "},
        {"a repeated resource id that a rule refers to",
         Hips({}, {File(2), File(2), File(3)}, {Rule(9, 0, 2)}), " | 3 | ", " | 2 40000000 3 | 9",
         "bl\tMakeResConsistent: delete resource: (2)"},
        {"a repeated resource id that is also a rule's id",
         Hips({}, {File(2), File(2), File(3)}, {Rule(2, 0, 3)}), " | 2 4 3 | 2", " | 3 | ",
         "bl\tMakeResConsistent: delete res (2)"},
        {"repeated excludes",
         Hips({},
              {Excludes({File(0x11, "a"), File(0x12, "A"), File(0x13, "a"), Numbered(0x21, 1),
                         Numbered(0x22, 2), Numbered(0x23, 1), Numbered<ost::HipsNumberDetails3>(0x24, 1),
                         Texts<Flagged>(0x31, u"a", u"b"), Texts<Flagged>(0x32, u"a", u"b"),
                         Texts<Plain>(0x33, u"a", u"b"), Texts<Plain>(0x34, u"a", u"c"),
                         Texts<Plain>(0x35, u"a", u"b"), Detailed(0x41, HipsRule()),
                         Detailed(0x42, HipsRule())})},
              {Rule(1, 0, 0x13)}),
         " | 138c(11 12 21 22 24 31 33 34 41 42) | ", " | 138c(11 12 21 22 24 31 33 34 41 42) | ",
         "bl\tMakeExcludesConsistent: delete resource: entry (19)"},
        {"rules with missing references",
         Hips({App(0xA)}, {File(2), Folder(0)},
              {Rule(1, 0xA, 2, 2), Rule(2, 0xB, 2), Rule(3, 0, 0), Rule(4, 0, 9), Rule(5, 0, 2, 9),
               Rule(6, HipsApplication::kRoot, 2)}),
         "a | 2 0 | 1 6"},
    };
    for (const auto& [what, settings, alone, merged, trace] : cases) {
        SCOPED_TRACE(what);
        HipsSettings repaired = settings, current;
        // The return value must tell whether something was changed. The expectation follows from
        // the case itself: true if the text of the input differs from `alone`.
        EXPECT_EQ(MakeConsistent(repaired), Ids(settings) != alone);
        EXPECT_EQ(Ids(repaired), alone);
        EXPECT_EQ(Ids(Merged(current, settings)), merged);
        EXPECT_THAT(Traces(), HasSubstr(trace));
    }
}

TEST_F(HipsTest, ResetsAnInvalidDefaultGroup) {
    // The value 3 stays although no application has it, and so does the existing group. 0xA exists
    // but is no group, and 0x80000020 is missing, so both become 1.
    for (const auto& [before, after] :
         {std::pair<std::uint64_t, std::uint64_t>{3, 3}, {kGroup, kGroup}, {0xA, 1}, {kGroup2, 1}}) {
        HipsSettings settings = Hips({App(kGroup), App(0xA)});
        settings.m_DefaultGr = before;
        EXPECT_EQ(Merged(settings, settings).m_DefaultGr, after);
        // Merged has worked on copies, so `settings` still holds the value from the table here.
        EXPECT_EQ(MakeConsistent(settings), before != after);
        EXPECT_EQ(settings.m_DefaultGr, after);
    }
    EXPECT_THAT(Traces(),
                HasSubstr("bl\tMakeConsistent: Resetting DefaultGr due to it has a wrong value (10)"));

    // The group 0x80000010 has a wrong parent and is removed, so both references to it need a
    // substitute. That is the group named "VXAppRestrictedLow" if there is one, otherwise 1.
    // Application 0xA has the same name and comes first, but is not chosen, because it is no
    // group.
    for (const auto& [name, after] : {std::pair("VXAppRestrictedLow", kGroup2), {"other", 1}}) {
        HipsSettings settings = Hips({Under(5, App(kGroup)), App(0xA, name), App(kGroup2, name)});
        settings.m_DefaultGr = settings.m_uncategorizedGroupId = kGroup;
        MakeConsistent(settings);
        EXPECT_EQ(settings.m_DefaultGr, after);
        EXPECT_EQ(settings.m_uncategorizedGroupId, after);
    }
}

TEST_F(HipsTest, HashesTheBytesOfDetails) {
    // The fixed values pin the exact bytes that are hashed. A change to the algorithm or to the
    // way the fields are fed into it fails here.
    EXPECT_EQ(DetailsKey::OfPath(u"abc").hash, 0xD03A137C);
    EXPECT_EQ(DetailsKey::Of(Texts<ost::HipsFlaggedTextsDetails>(1, u"abc", u"de").details.get())->hash,
              0x79D433FB);
}

TEST_F(HipsTest, FollowsLongChainsOfRelatedIds) {
    // Application 1000 is misplaced and starts a chain. The group related to 1000 goes with it and
    // takes its child 1001 along, then the group related to 1001 goes, and so on through 20,000
    // groups. The repair must follow this to the end, so nothing may be left.
    HipsSettings settings = Hips({Under(5, App(1000))});
    for (std::uint64_t id = 1000; id < 21'000; ++id)
        settings.applications.children.push_back(
            Under(HipsApplication::kRoot, With(Related(App(kGroup + id), {id}), {App(id + 1)})));
    // The repair must also work without a root.
    ost::SetRoot(nullptr);
    MakeConsistent(settings);
    EXPECT_EQ(Ids(settings), " |  | ");
}

// --- New IDs

TEST_F(HipsTest, UpdatesAllReferencesToRecalculatedIds) {
    // Names decide the new IDs: "a" becomes 0x61, "b" 0x62 and "e" 0x65. Application 3 keeps its
    // ID because of its flag, and 4 because it has related IDs. Rule 4 refers to an application
    // that does not exist, so the repair drops it.
    HipsSettings settings =
        Hips({With(App(kGroup), {With(App(1, "a"), {App(2, "b")}), App(3, "c", HipsApplication::kFixedId),
                                 Related(App(4, "d"), {1, 3, 2}), App(0, "e")})},
             {File(2)}, {Rule(1, 1, 2), Rule(2, 3, 2), Rule(3, 0, 2), Rule(4, 9, 2)});
    ASSERT_EQ(RepairHipsSettings(*locator, settings, idMap), tuva::sOk);
    EXPECT_EQ(Ids(settings), "80000010(61(62) 3 4 65) | 2 | 1 2 3");
    EXPECT_THAT(idMap, ElementsAre(Pair(0, 0x65), Pair(1, 0x61), Pair(2, 0x62)));
    EXPECT_THAT(settings.applications.children[0].children[2].relatedIds, ElementsAre(0x61, 3, 0x62));
    EXPECT_EQ(settings.rules[0].applicationId, 0x61);
    // The map has an entry from 0 to 0x65 for application "e", but it must not be applied to
    // rules: there, 0 means any application.
    EXPECT_EQ(settings.rules[2].applicationId, 0);

    // The IDs are already right, so the second call returns sFalse and stops early. The invalid
    // rule stays, and the calculator is not reset again.
    settings.rules.push_back(Rule(4, 9, 2));
    EXPECT_EQ(RepairHipsSettings(*locator, settings, idMap), tuva::sFalse);
    EXPECT_EQ(Ids(settings.rules), "1 2 3 4");
    EXPECT_EQ(calculator->resets, 1);
}

TEST_F(HipsTest, ChangesNothingWhenTheRepairFails) {
    // A user-created entry among the excludes that has no details makes the repair fail. The end
    // of the test shows that a merge accepts the same entry.
    const HipsResource bare = Excludes({Folder(2, "own", HipsResource::kUserCreated)});
    // In the first settings the failure comes at the second application, when a new ID for the
    // first one can already be known. Neither the settings nor the map may show a trace of that.
    for (const HipsSettings& before :
         {Hips({App(1, "a"), App(2, "unreadable")}), Hips({App(1, "a")}, {bare})}) {
        HipsSettings settings = before;
        EXPECT_TRUE(Failed(RepairHipsSettings(*locator, settings, idMap)));
        EXPECT_EQ(Compare(settings, before), ost::sOk);
        EXPECT_TRUE(idMap.empty());
    }
    HipsSettings settings = Hips({}, {bare});
    EXPECT_EQ(Ids(Merged({}, settings)), " | 138c(2) | ");
    // The new locator has no calculator, so the repair can't start.
    EXPECT_EQ(RepairHipsSettings(*tuva::Make<tuva::testing::Locator>(), settings, idMap), tuva::eNotFound);
}

// --- Merge

TEST_F(HipsTest, KeepsTheUsersGeneralValuesWhenMerging) {
    HipsSettings current, shipped;
    // The result is 0x352. The bits 0x150 come from the current flags and 0x202 from the shipped
    // ones. The current 0x1 and the shipped 0xA0 are lost, and so is the high bit, although both
    // sides have it.
    current.m_nFlags = 0x1'0000'0151, shipped.m_nFlags = 0x1'0000'02A2;
    current.m_AnalyzeTimeOut = 30, current.value6 = 6, current.m_uncategorizedGroupId = kGroup;
    current.m_videoCamAccessControlMode = current.m_videoCamControlled = current.m_audioControlled = 1;
    const HipsSettings merged = Merged(current, shipped);
    HipsSettings expected = current;
    // The old audio switch is turned into the access mode 2 and then cleared. The video pair,
    // whose mode is set already, stays as it was.
    expected.m_nFlags = 0x352, expected.m_audioAccessControlMode = 2, expected.m_audioControlled = 0;
    EXPECT_EQ(Compare(merged, expected), ost::sOk);
    EXPECT_THAT(Traces(), HasSubstr("Result:\nm_AnalyzeTimeOut: 30\nm_DefaultGr: 0\nm_DevicesState: 0\n"));
}

TEST_F(HipsTest, KeepsTheUsersResourcesWhenMerging) {
    const HipsSettings shipped =
        Hips({}, {With(Folder(2), {File(3, "on", 0x20), File(4, "off"), File(kUser + 5, "shipped")}),
                  With(Folder(7), {File(0x71)}), Protected({File(0x81)}), File(kUser + 6), File(kUser + 7)});
    // The user's folder 0x40000005 replaces the shipped file with the same ID. Protected
    // applications and folder 7 keep the user's entries instead of the shipped ones, without the
    // user ID 0x40000083. Folder 9 is not shipped and disappears, while 0x40000006, which the user
    // had below it, stays at the shipped place.
    const HipsSettings current = Hips(
        {},
        {With(Folder(2), {File(3), File(4, "on", 0x20), With(Folder(kUser + 5, "own", 0x423), {File(8)})}),
         With(Folder(7), {File(0x72)}), Protected({File(0x82), File(kUser + 0x83)}),
         With(Folder(9), {File(kUser + 6)}), Under(kUser + 7, File(kUser + 7))});
    const HipsSettings merged = Merged(current, shipped);
    EXPECT_EQ(Ids(merged.resources.children), "2(3 4 40000005(8)) 40000006 40000007 20000000(82) 7(72)");
    const HipsResource& folder = merged.resources.children[0];
    // Folder 2 has no flags on either side. The value comes from the user's folder below it, whose
    // flags are 0x423, without 0x400.
    EXPECT_EQ(folder.flags, 0x23);
    // Flag 0x20 is set on file 3 only in the shipped settings and on file 4 only in the current
    // ones. Neither keeps it.
    EXPECT_EQ(folder.children[0].flags | folder.children[1].flags | merged.resources.flags, 0);

    // With empty current settings there is nothing of the user's to keep, so folder 7 retains its
    // shipped entry.
    EXPECT_THAT(Ids(Merged({}, shipped)), HasSubstr(" 7(71) "));
    EXPECT_THAT(Traces(), HasSubstr("MergeStep_Resources(): the first start"));
    Merged(Hips({}, {File(2)}), {});
    EXPECT_THAT(Traces(), HasSubstr("MergeStep_Resources(): pNewWebServ=0x0, pOldWebServ=0x0"));
}

TEST_F(HipsTest, KeepsTheUsersApplicationsWhenMerging) {
    const HipsSettings shipped = Hips(
        {With(App(kGroup, "trusted"),
              {App(0xA, "shipped"), App(0xB, "shipped"), App(0xC, "shipped"), Related(App(0xD), {0x11})})},
        {Protected({File(2, "\\\\server\\a.exe"), File(3, "b.exe")})});
    // 0xB is forced by the user and keeps its own name, while 0xA takes the shipped one. 0xC is
    // forced too, but has a wrong parent, so the shipped entry is used. The batch file 0x11 is
    // dropped, and the shipped 0xD goes with it because it is related to 0x11. Of the groups that
    // are not shipped, the empty one is not carried over.
    const HipsSettings current =
        Hips({With(App(kGroup, "trusted"),
                   {App(0xA, "own"), App(0xB, "own", kForced), App(0x10, "\\\\server\\a.exe"),
                    App(0x11, "C:\\cmd.exe \"a.bat\""), Under(5, App(0xC, "own", kForced))}),
              With(App(kGroup2, "games"), {With(App(kGroup2 + 1), {App(0x12)})}), App(kGroup2 + 2, "empty")});
    const HipsSettings merged = Merged(current, shipped);
    EXPECT_EQ(Ids(merged), "80000010(a c b 10) 80000020(80000021(12)) | 20000000(3) | ");
    const auto& trusted = merged.applications.children[0].children;
    EXPECT_EQ(trusted[0].name, u"shipped");
    EXPECT_EQ(trusted[1].name, u"shipped");
    EXPECT_EQ(trusted[2].name, u"own");
    // The application has a name on a server, so the merge marks it. Its path also leaves the
    // protected resources, where just file 3 remains.
    EXPECT_EQ(trusted[3].flags, HipsApplication::kNetwork);
    EXPECT_THAT(Traces(), HasSubstr("Application exist, name: shipped, id: 10, flags: 0"));
    EXPECT_THAT(
        Traces(),
        HasSubstr("Remove application from protected resources: id=2, parentId=536870912, name=entry"));
}

TEST_F(HipsTest, KeepsTheUsersRulesInOrderWhenMerging) {
    constexpr std::uint64_t kCalculated = HipsApplication::kCalculated | kUser;
    // Both sides have the same applications and resources, so differences in the result come from
    // the rules alone.
    const auto with = [](std::initializer_list<HipsRule> rules) {
        return Hips({App(kUser), App(kCalculated)}, {File(2), File(3), File(kUser)}, rules);
    };
    // The user's order comes first, and rule 1, which is only shipped, goes to the end. Rules 5, 7
    // and 8 stay because they refer to something of the user's. Rule 4 does not and is not
    // shipped, so it goes. So does rule 6, whose application has a calculated ID.
    const HipsSettings merged =
        Merged(with({Rule(kUser, 0, 2), Rule(3, 0, 2, 0, 4), Rule(2, 0, 2), Rule(4, 0, 2), Rule(5, kUser, 2),
                     Rule(6, kCalculated, 2), Rule(7, 0, 2, kUser), Rule(8, 0, kUser)}),
               with({Rule(1, 0, 3), Rule(2, 0, 3), Rule(3, 0, 3)}));
    EXPECT_EQ(Ids(merged.rules), "40000000 3 2 5 7 8 1");
    // Rules 3 and 2 exist on both sides. Rule 3 has flag 4 in the user's settings and keeps the
    // user's resource 2, while rule 2 takes the shipped resource 3.
    EXPECT_EQ(merged.rules[1].resourceId, 2);
    EXPECT_EQ(merged.rules[2].resourceId, 3);
}

struct System {
    winapi::DWORD major, minor;
    winapi::WORD servicePack, architecture;
    // The expected result of GetHipsOsIndex, followed by the hexadecimal IDs of the privileges
    // that must remain on this system.
    std::uint32_t index;
    const char* privileges;
};
struct HipsSystemTest : HipsTest, testing::WithParamInterface<System> {};
INSTANTIATE_TEST_SUITE_P(
    , HipsSystemTest,
    testing::Values(System{10, 0, 0, winapi::PROCESSOR_ARCHITECTURE_AMD64, 16, "101 102 132"},
                    System{10, 0, 0, winapi::PROCESSOR_ARCHITECTURE_ARM64, 17, "101 102"},
                    System{6, 3, 0, winapi::PROCESSOR_ARCHITECTURE_INTEL, 12, "101 102 103 107 132"},
                    System{6, 1, 1, winapi::PROCESSOR_ARCHITECTURE_INTEL, 9, "101 102 103 107 11a 132"},
                    System{6, 0, 2, winapi::PROCESSOR_ARCHITECTURE_AMD64, 7, "101 102 103 11a 132"},
                    System{6, 0, 0, winapi::PROCESSOR_ARCHITECTURE_AMD64, 4, "101 103 11a 132"},
                    System{5, 2, 0, winapi::PROCESSOR_ARCHITECTURE_AMD64, 1, "101 103 11a 132"}));

TEST_P(HipsSystemTest, RemovesPrivilegesThatWindowsLacks) {
    const System system = GetParam();
    machine.facts().SetVersion(system.major, system.minor, 1000, system.servicePack);
    machine.facts()->processorArchitecture = system.architecture;
    EXPECT_EQ(GetHipsOsIndex({}), system.index);

    // Entry 2 has no flags, and entry 3 has the additional flag 0x400 and no details, so both stay
    // on each system. Entry 4 has the same flags as the privileges below, but a path instead of a
    // number, and is removed.
    HipsResource group = With(Folder(HipsResource::kPrivileges),
                              {Numbered(2, 0x14), Folder(3, "bare", 0x405), File(4, "odd", 5)});
    // The ID is 0x100 plus the number, so 11a in the table stands for the privilege 0x1A.
    // push_back does not fill in the parent as With does, so Under has to.
    for (const std::uint32_t id : {0x01, 0x02, 0x03, 0x07, 0x14, 0x15, 0x1A, 0x32, 0x101})
        group.children.push_back(Under(group.id, Numbered(0x100 + id, id, 5)));
    EXPECT_EQ(Ids(Merged({}, Hips({}, {group})).resources.children),
              std::string("6(2 3 ") + system.privileges + ")");
}

TEST_F(HipsTest, RepairsAndMergesTheShippedSettings) {
    // The shipped settings are themselves inconsistent: 0xA has a wrong parent, so it must go
    // together with rule 2.
    Ship(Hips({Under(5, App(0xA))}, {File(2)}, {Rule(1, 0, 2), Rule(2, 0xA, 2)}));
    // The user's rule refers to resource 2, which only the shipped settings contain. It survives,
    // so its references must be judged against the merged result.
    HipsSettings current = Hips({App(0xB)}, {}, {Rule(kUser, 0xB, 2)});
    ASSERT_TRUE(Merge(current));
    EXPECT_EQ(Ids(current), "b | 2 | 40000000 1");
    // The shipped rules are also kept separately, after the repair and without the user's rule.
    EXPECT_EQ(Ids(current.shippedRules), "1");
    EXPECT_THAT(Traces(), HasSubstr("Merging Hips settings done, ost_err = 0x00000000"));

    // A record of another type is refused.
    ost::TaskSettings other;
    EXPECT_FALSE(Merge(other));
}

TEST_F(HipsTest, ChangesNothingWhenTheMergeFails) {
    HipsSettings before = Hips({}, {File(2)}, {Rule(kUser, 0, 2)});
    // Takes `before` by reference, so the last check sees the resources that are added to it
    // later. Each call merges into a fresh copy and compares that with the original.
    const auto expectFailure = [&](const char* trace) {
        HipsSettings current = before;
        EXPECT_FALSE(Merge(current));
        EXPECT_EQ(Compare(current, before), ost::sOk);
        EXPECT_THAT(tracer->lines().back(), HasSubstr(trace));
    };
    // Has to be the first check, while the shipped file does not exist yet.
    expectFailure("LoadUpdatedSettings(), file 'C:\\Bases\\hipsdb7.xml' not found.");
    ShipBytes("<xml/>");
    // This content and the foreign record below are rejected without a further message, so the
    // last line is still the one from the start of the merge.
    expectFailure("Merging Hips settings...");
    Ship(ost::TaskSettings());
    expectFailure("Merging Hips settings...");

    // The privileges group makes the merge look up the system, and the failing call then has to
    // end the merge.
    Ship(Hips({}, {With(Folder(HipsResource::kPrivileges), {File(2)})}));
    machine.Fail("IsWow64Process2", {.error = winapi::ERROR_ACCESS_DENIED});
    expectFailure("UpdateHipsSettings failed, err = 0x80000045");

    // Each resource is below the one before it: too deep to be stored.
    for (std::uint32_t id = 0; id < 200; ++id)
        before.resources.children.push_back(Under(id ? kUser + id : 1, File(kUser + id + 1)));
    // The 200 entries form a flat list and are linked by their parent IDs alone, from 0x40000001
    // to 0x400000C8. They become a deep tree only when the merge puts each one below its parent.
    expectFailure("UpdateHipsSettings failed");
}

// --- Random settings

class RandomHips {
public:
    HipsSettings Make() {
        HipsSettings settings;
        Grow(settings.applications, 0);
        Grow(settings.resources, 0);
        // C++ does not fix the order in which these arguments are evaluated, so the same seed can
        // give other rules with another compiler.
        for (int i = 0; i < 12; ++i)
            settings.rules.push_back(
                Rule(ResourceId(), ApplicationId(), ResourceId(), Below(3) ? 0 : ResourceId(), Below(8)));
        settings.m_DefaultGr = ApplicationId();
        return settings;
    }

private:
    // `count` must not be 0, because it is used as a divisor.
    std::uint32_t Below(std::uint32_t count) { return random_() % count; }
    template <class T>
    T OneOf(std::initializer_list<T> values) {
        return values.begin()[Below(values.size())];
    }
    // Just 30 values are possible, so repeated IDs and rules that hit an application are frequent.
    // 0x61 to 0x69 are also what FakeCalculator returns for names that start with "a" to "i".
    std::uint64_t ApplicationId() { return OneOf<std::uint64_t>({0, 0x60, 0x80000000}) + Below(10); }
    std::uint32_t ResourceId() {
        // Three draws in four come from small ranges, the last of which ends at 0x4FFFFFFF, so
        // that new IDs are also needed next to the end of a range. The others are IDs of special
        // folders.
        return Below(4) ? OneOf({0u, kUser, 0x4FFFFFF6u}) + Below(10) : OneOf({kProtected, 5004u, 6u, 7u});
    }
    std::string Name() {
        return Below(3) ? std::string(1, 'a' + Below(20))
                        : OneOf({"\\\\n", "cmd.exe \"", kProtectedName + 0, "VXAppRestrictedLow", ""});
    }

    void Fill(HipsApplication& node) {
        node = App(ApplicationId(), Name(), OneOf<std::uint64_t>({0, 0, kForced, HipsApplication::kFixedId}));
        if (!Below(3)) node = Related(node, {ApplicationId(), ApplicationId()});
    }
    void Fill(HipsResource& node) {
        const std::uint32_t id = ResourceId(), flags = OneOf({0, 5, 0x20, 0x400});
        // Builds all four kinds and picks one, so each call uses up random numbers for the three
        // that are dropped.
        node = OneOf({File(id, Name(), flags), Numbered(id, Below(4), flags), Detailed(id, HipsRule(), flags),
                      Folder(id, Name(), flags)});
        // With another name, the group would be removed as a false one and its contents would not
        // be tested.
        if (id == kProtected) node.name = ost::String(std::string_view(kProtectedName));
    }
    template <class Item>
    void Grow(Item& parent, int depth) {
        // The root gets 5 children, and the levels below it at most 2, 1 and 0. Below(1) gives 0
        // at depth 3, so the recursion ends before the argument could become 0.
        for (int count = depth ? Below(4 - depth) : 5; count > 0; --count) {
            Item &child = parent.children.emplace_back(), other;
            Fill(child), Fill(other);
            // About one child in ten gets the ID of an unrelated node as its parent. `child`
            // refers into the parent's list, and stays valid because the recursion adds only to
            // the child's own list.
            child.parentId = Below(10) ? parent.id : other.id;
            Grow(child, depth + 1);
        }
    }

    // Not seeded, so each run starts with the same sequence and a failing round can be repeated.
    std::mt19937 random_;
};

template <class Item>
std::set<std::uint64_t> UniqueIds(const Item& root) {
    std::set<std::uint64_t> ids;
    Walk(root, [&](const Item& node) { EXPECT_TRUE(ids.insert(node.id).second) << Ids(root.children); });
    // Added after the walk and without a check for duplicates, since rules may refer to the root
    // too, as rule 6 in the table of cases does.
    ids.insert(root.id);
    return ids;
}

TEST_F(HipsTest, LeavesNoInvalidRulesInRandomSettings) {
    ost::SetRoot(nullptr);
    // Guards against an empty success: if the code dropped nearly all rules, the checks below
    // would pass without testing much.
    std::size_t rulesLeft = 0;
    const auto expectConsistent = [&](const HipsSettings& settings) {
        const auto applications = UniqueIds(settings.applications), resources = UniqueIds(settings.resources);
        for (const HipsRule& rule : settings.rules) {
            // 0 is allowed for the application, where it means any, and for the second resource,
            // which is optional. The first resource must exist.
            EXPECT_TRUE(!rule.applicationId || applications.contains(rule.applicationId));
            EXPECT_TRUE(rule.resourceId && resources.contains(rule.resourceId));
            EXPECT_TRUE(!rule.resource2Id || resources.contains(rule.resource2Id));
            ++rulesLeft;
        }
    };
    RandomHips random;
    for (int round = 0; round < 300; ++round) {
        HipsSettings current = random.Make(), target = random.Make();
        // The merge has to cope with any of these inputs, and without a tracer. `target` receives
        // the result, and `current` is used again for the repair.
        ASSERT_EQ(UpdateHipsSettings({nullptr, true}, current, target), tuva::sOk);
        expectConsistent(target);
        // Random settings can make the repair fail, and sFalse means that it has left the settings
        // as they were. Inconsistencies may remain in both cases, so only sOk is followed by the
        // check.
        if (RepairHipsSettings(*locator, current, idMap) == tuva::sOk) expectConsistent(current);
    }
    EXPECT_GT(rulesLeft, 100);
}

}  // namespace
}  // namespace bl::upgrade
