/*
 * Tests the tree view of a live profile and the copying of saved registry settings into it. The
 * fixture keeps two profiles: old is written to a registry key by Stored, and live is the target
 * that the tree changes in place. Copy opens both as trees, selects the same path in each and
 * copies from source to destination. The references was and now lead straight to the Sample
 * settings of the two profiles, so a test prepares was, copies, and then checks now.
 */
#include "bl/migration/version_rule.h"
#include "ostrel/record_table.h"
#include "ostrel/records/profile.h"
#include "settings_trees.h"

namespace bl::upgrade {
namespace {

using namespace ost;

// Has one field of each kind that the tree treats differently: plain values, text, a vector of
// numbers, Unread fields, a single record, a vector of records, a vector of held pointers and
// named users. The base TaskSettings adds formatVersion and extension.
struct Sample : Record<Sample, HashName("Sample"), 0, TaskSettings> {
    std::uint16_t port = 80;
    bool on = false;
    Path<String> folder;
    tuva::string8_t narrow;
    tuva::vector_t<std::uint32_t> numbers;
    Unread<std::uint32_t> counter = 1;
    Unread<cTaskNote> cache;
    tuva::vector_t<cTaskNote> notes;
    tuva::vector_t<SerializablePtr> held;
    NamedRecords users;
    OST_RECORD(Sample, port, on, folder, narrow, numbers, counter, cache, notes, held, users)
};

// The settings hang on a pointer, so even a const profile gives a Sample that can be changed. The
// cast result is not checked: the profile must hold a Sample.
Sample& SettingsOf(const cProfileEx& profile) {
    return *profile.cfg.settings.As<Sample>();
}

cProfileEx Profile(std::u16string_view name) {
    cProfileEx profile;
    profile.name = name;
    profile.cfg.settings = std::make_unique<Sample>();
    return profile;
}

// The returned reference points into a record owned through a pointer, not into the vector itself,
// so it stays valid when more users are added.
IdsSettings& AddUser(Sample& settings, std::u16string_view name) {
    auto user = std::make_unique<NamedRecord>();
    user->name = name;
    user->settings = std::make_unique<IdsSettings>();
    return *settings.users.emplace_back(std::move(user)).As<NamedRecord>()->settings.As<IdsSettings>();
}

struct ProfileContextTest : SettingsTreeTest {
    ost::error_t Copy(const RegistryKey& registry, std::u16string_view path = u"Product") {
        const Tree source = Old(registry), destination = Live(live);
        SettingsTreePair pair(*source, *destination);
        // A failed selection is recorded but does not stop the copy, and the caller gets only the
        // result of the copy.
        EXPECT_EQ(pair.SelectInBoth(path), sOk);
        return pair.CopySourceToDestination();
    }
    // Writes old as it is at the time of the call, so a test has to finish its changes first.
    RegistryKey Stored() const { return MakeSettingsRegistry(old, u"21.25", u"vesp"); }

    cProfileEx old = Profile(u"Product"), live = Profile(u"Product");
    // These bind to the records inside old and live, so they must be declared after them.
    // Replacing cfg.settings of a profile leaves the reference behind.
    Sample &was = SettingsOf(old), &now = SettingsOf(live);
};

TEST_F(ProfileContextTest, ShowsRecordsAsNodes) {
    live.children.push_back(Profile(u"Child"));
    AddUser(now, u"Ann");
    Tree tree = Live(live);
    // Selects by short name from wherever the last call ended. "profiles" is found after "users"
    // although it lies beside "settings", so the search is not limited to the nodes below the
    // current one.
    const auto children = [&](std::u16string_view path) {
        UpgradeContext::Names names;
        EXPECT_EQ(tree->SelectNode(path), sOk);
        EXPECT_EQ(tree->ListChildren(names), sOk);
        return names;
    };
    EXPECT_THAT(children(u"Product"), ElementsAre(u"settings", u"schedule", u"runAs", u"options", u"notes",
                                                  u"scheduleExtra", u"profiles"));
    // Records and vectors of records show up as nodes. Plain fields such as port, and also the
    // vector numbers, do not.
    EXPECT_THAT(children(u"settings"), ElementsAre(u"extension", u"cache", u"notes", u"held", u"users"));
    EXPECT_THAT(children(u"users"), ElementsAre(u"Ann"));
    EXPECT_THAT(children(u"profiles"), ElementsAre(u"Child"));
    EXPECT_EQ(tree->DeleteKey(u"Child"), eNotImplemented);
    EXPECT_EQ(tree->ApplyFilter({}), sOk);

    // A null profile is refused and tree keeps its former context. The traced number is the signed
    // decimal form of 0x80000046.
    EXPECT_EQ(CreateProfileContext(*locator, tree, nullptr), eInvalidArgument);
    EXPECT_THAT(tracer->lines(), ElementsAre("LoadFromProfile failed, err: -2147483578"));
    EXPECT_TRUE(tree);
}

TEST_F(ProfileContextTest, ReadsAndWritesPlainFields) {
    const Tree tree = Live(live);
    // Wider than 16 bits on purpose: port keeps the low half, 0x0002, while formatVersion takes
    // the full 0x10002 and on becomes true.
    const std::uint32_t number = 0x10002;
    const ValueRecord asNumber{&number, ValueType::UInt32, 4};
    EXPECT_EQ(tree->SetValue(asNumber, u"port"), eNothingFound);
    ASSERT_EQ(tree->SelectNode(u"settings"), sOk);
    // counter and numbers report sOk too but stay as they were, so success does not mean that a
    // value was stored.
    for (const char16_t* name : {u"port", u"on", u"formatVersion", u"counter", u"numbers"})
        EXPECT_EQ(tree->SetValue(asNumber, name), sOk);
    EXPECT_EQ(std::tuple(now.port, now.on, now.formatVersion, now.counter.value, now.numbers.size()),
              std::tuple(2, true, number, 1, 0));
    EXPECT_EQ(tree->SetValue({&number, ValueType::UInt8, 1}, u"port"), eInvalidSize);
    EXPECT_EQ(tree->SetValue({"ab", ValueType::Narrow, 2}, u"port"), eInvalidType);
    EXPECT_EQ(tree->SetValue(asNumber, u"folder"), eInvalidType);

    const String object = u"ä";
    // Sizes are in bytes: the letter takes two in UTF-8 and two as one UTF-16 unit. None is read
    // like Wide, and a String object needs no size.
    for (const ValueRecord& text : {ValueRecord{"ä", ValueType::Narrow, 2},
                                    {u"ä", ValueType::Wide, 2},
                                    {u"ä", ValueType::None, 2},
                                    {&object, ValueType::String}}) {
        // Emptied in each round, so that text left by the previous form cannot satisfy the checks.
        now.folder.clear(), now.narrow.clear();
        EXPECT_EQ(tree->SetValue(text, u"folder"), sOk);
        EXPECT_EQ(tree->SetValue(text, u"narrow"), sOk);
        EXPECT_EQ(now.folder, u"ä");
        EXPECT_EQ(now.narrow, "ä");
    }

    ValueRecord value;
    ASSERT_EQ(tree->GetValue(value, u"port"), sOk);
    // The value points at the field itself, not at a copy, so it is good only as long as the
    // record lives.
    EXPECT_EQ(std::tuple(value.data, value.type, value.size), std::tuple(&now.port, ValueType::UInt16, 2));
    EXPECT_EQ(tree->GetValue(value, u"numbers"), eNotSupported);
    EXPECT_EQ(tree->GetValue(value, u"notes"), eNothingFound);
}

TEST_F(ProfileContextTest, ReturnsCopiesOfRecordsAndVectors) {
    now.notes.emplace_back().text = u"note";
    const Tree tree = Live(live);
    SerializablePtr copy;
    UpgradeContext::Records records;
    EXPECT_EQ(tree->DeserializeObject(copy, Sample::kTypeId), eInvalidObject);
    ASSERT_EQ(tree->SelectNode(u"settings"), sOk);
    // The type must match exactly; asking for the base type of a Sample is an error.
    EXPECT_EQ(tree->DeserializeObject(copy, TaskSettings::kTypeId), eInvalidType);
    ASSERT_EQ(tree->DeserializeObject(copy, Sample::kTypeId), sOk);
    EXPECT_EQ(Compare(*copy, now), sOk);
    EXPECT_EQ(tree->DeserializeChildren(records, Sample::kTypeId, false), eNotSupported);
    ASSERT_EQ(tree->SelectRelative(u"extension"), sOk);
    EXPECT_EQ(tree->DeserializeObject(copy, TypeId{66}), eUnexpected);

    ASSERT_EQ(tree->SelectRelative(u"notes"), sOk);
    EXPECT_EQ(tree->DeserializeChildren(records, Sample::kTypeId, false), eNothingFound);
    EXPECT_EQ(Code(tree->DeserializeChildren(records, cTaskNote::kTypeId, true)), 0x8000005A);
    ASSERT_EQ(tree->DeserializeChildren(records, cTaskNote::kTypeId, false), sOk);
    ASSERT_EQ(records.size(), 1);
    EXPECT_EQ(records[0].As<cTaskNote>()->text, u"note");
}

TEST_F(ProfileContextTest, CopiesAllFieldsExceptThoseNeverRead) {
    was.port = 8080;
    was.folder = u"folder";
    was.numbers = {4, 5};
    was.notes.emplace_back().text = u"note";
    was.held.emplace_back(std::make_unique<IdsSettings>());
    old.cfg.schedule.startDelay = 3;
    old.children.emplace_back().name = u"a\\b";
    live.children = old.children;
    old.children[0].cfg.level = 2;
    now.notes.resize(3);
    // Taken before the two Unread fields of old change, so it holds their defaults, which live
    // must still have after the copy. This relies on a copied profile having its own clone of the
    // settings.
    const cProfileEx expected = old;
    was.counter = 2;
    was.cache.text = u"cached";

    ASSERT_EQ(Copy(Stored()), sOk);
    EXPECT_EQ(Compare(live, expected), sOk);
    EXPECT_THAT(
        tracer->lines(),
        testing::IsSupersetOf(
            {"deserObjectFrom, parent ser iid: 0x00160a00, name: 'cCfg', path: ''",
             "deserObjectFrom, parent ser iid: 0xe2b80200, name: 'cTaskSchedule', path: '\\schedule'"}));
}

// Three stored notes make the vector three long, but reading goes by index and ends at the missing
// 0002. Items 0 and 1 get "a" and "b", item 2 stays empty, and "d" under 0003 is not used.
TEST_F(ProfileContextTest, KeepsMissingFieldsAndStopsAtGapsInVectors) {
    now.port = 1;
    ASSERT_EQ(
        Copy(Registry({"Product\\settings:on", "Product\\settings\\notes\\0003:text=d",
                       "Product\\settings\\notes\\0000:text=a", "Product\\settings\\notes\\0001:text=b"})),
        sOk);
    EXPECT_EQ(now.port, 1);
    EXPECT_TRUE(now.on);
    ASSERT_EQ(now.notes.size(), 3);
    EXPECT_EQ(now.notes[0].text + now.notes[1].text + now.notes[2].text, u"ab");
}

// When the vector itself is selected, its children are taken whatever they are called, so "any"
// becomes item 0. Held records cannot be read this way.
TEST_F(ProfileContextTest, ReadsAllChildrenIntoASelectedVector) {
    const RegistryKey registry =
        Registry({"Product\\settings\\notes\\any:text=a", "Product\\settings\\held\\x"});
    ASSERT_EQ(Copy(registry, u"settings/notes"), sOk);
    ASSERT_EQ(now.notes.size(), 1);
    EXPECT_EQ(now.notes[0].text, u"a");
    EXPECT_EQ(Copy(registry, u"held"), eNotSupported);
    EXPECT_EQ(Copy(registry), eInvalidType);  // a held record without its type
    EXPECT_TRUE(now.held.empty());
}

// Names match without regard to case, so "Ann" reaches "ann", and the empty name matches the empty
// name. "Gone" is not created, and "New" keeps its default.
TEST_F(ProfileContextTest, CopiesOnlyUsersThatExistOnBothSides) {
    for (const char16_t* name : {u"Gone", u"", u"Ann"}) AddUser(was, name).enabled = 1;
    const IdsSettings &ann = AddUser(now, u"ann"), &added = AddUser(now, u"New"), &anyone = AddUser(now, u"");
    ASSERT_EQ(Copy(Stored()), sOk);
    EXPECT_EQ(now.users.size(), 3);
    EXPECT_EQ(std::tuple(ann.enabled, added.enabled, anyone.enabled), std::tuple(1, 0, 1));
}

// The live record stays the same object and takes over what both types share, here formatVersion.
// An extension that live lacks is not created. After the move below, was must not be used any
// more.
TEST_F(ProfileContextTest, KeepsTheTypeOfSettingsWhenCopying) {
    auto other = std::make_unique<IdsSettings>();
    other->formatVersion = 9;
    other->extension = std::make_unique<IdsSettings>();
    old.cfg.settings = std::move(other);
    ASSERT_EQ(Copy(Stored()), sOk);
    ASSERT_EQ(live.cfg.settings.get(), &now);
    EXPECT_EQ(now.formatVersion, 9);
    EXPECT_FALSE(now.extension);
}

}  // namespace
}  // namespace bl::upgrade
