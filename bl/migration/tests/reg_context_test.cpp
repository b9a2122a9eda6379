/*
 * Checks the settings tree that product upgrades work on: version codes, node selection, edits of
 * values and keys, stored records, profile moves, copy filters and the rule that chains them.
 * Tests build a registry from short strings, open it with Old, then compare status codes,
 * remaining leaves and trace lines. In those strings a backslash separates keys, a colon starts a
 * value name and an equals sign its data; Product\settings is present even when not listed. The
 * tree keeps a selected node that many calls act on, so the order of calls inside a test matters.
 */
#include "bl/migration/upgrade_exception.h"
#include "bl/migration/version_rule.h"
#include "ostrel/records/config.h"
#include "settings_trees.h"

namespace bl::upgrade {
namespace {

using namespace ost;
using RegContextTest = SettingsTreeTest;
using CopyFilterTest = SettingsTreeTest;
using VersionRuleTest = SettingsTreeTest;

TEST_F(RegContextTest, ReadsTheVersion) {
    const auto codeOf = [&](const RegistryKey& registry) {
        // Starts at 1, which no case expects, so an expected 0 proves that the call really wrote
        // its result.
        std::uint32_t code = 1;
        EXPECT_EQ(Old(registry)->GetVersionCode(code), sOk);
        return code;
    };
    // The minor number counts differently by version. 20.7 drops it and gives 20; 21.1 gives 21 *
    // 10 + 1 = 211; 21.10 gives 21 * 1000 + 10 = 21010, and 22.4 gives 22 * 1000 + 4 = 22004. Text
    // without a leading number yields 0. For 4294989.0 the product with 1000 is 4294989000, above
    // the 32-bit maximum of 4294967295, so the result stops at 0xFFFFFFFF instead of wrapping to a
    // small, plausible code.
    const std::pair<std::string, std::uint32_t> kCases[] = {{"18.0", 18},
                                                            {"20.7", 20},
                                                            {"21.0", 21},
                                                            {"21.1", 211},
                                                            {"21.9", 219},
                                                            {"21.10", 21010},
                                                            {"22.4", 22004},
                                                            {"21", 21},
                                                            {"x.5", 0},
                                                            {"", 0},
                                                            {"4294989.0", 0xFFFFFFFF}};
    for (const auto& [text, code] : kCases)
        EXPECT_EQ(codeOf(Registry({"Product\\settings:SettingsVersion=" + text})), code) << text;

    // When Protection\settings exists it decides the version, even without a SettingsVersion
    // value: the answer is 0, not the 19 stored under Product\settings.
    RegistryKey registry = Registry({"Product\\settings:SettingsVersion=19.0", "Protection\\settings"});
    EXPECT_EQ(codeOf(registry), 0);
    // A narrow string is accepted as well; the size of 5 is the four characters of 21.3 plus the
    // terminating zero.
    registry.Find(u"Protection\\settings")->SetValue({u"SettingsVersion", ValueType::Narrow, "21.3", 5});
    EXPECT_EQ(codeOf(registry), 213);
}

TEST_F(RegContextTest, RejectsInvalidRegistries) {
    // Kept for the comparison at the end, which shows that no failed load replaced the caller's
    // tree.
    const Tree before = Old(Registry({}));
    EXPECT_THAT(tracer->lines(), ElementsAre("[Product\\settings]"));
    Tree tree = before;
    // A key name must not be empty, contain the path separator or reach 256 characters.
    for (const String& name : {String(), String(u"a\\b"), String(256, u'a')}) {
        RegistryKey registry = Registry({});
        registry.Find(u"Product\\settings")->keys.emplace_back().name = name;
        EXPECT_EQ(CreateRegContext(*locator, Saved(registry), tree), eInvalidArgument);
    }
    EXPECT_EQ(tracer->lines().back(), "LoadFromBlob failed, err: -2147483578");
    // Neither a bare Product key nor Protection\settings on its own is enough to open a tree.
    for (const char16_t* only : {u"Product", u"Protection\\settings"}) {
        RegistryKey registry;
        registry.Create(only);
        EXPECT_EQ(CreateRegContext(*locator, Saved(registry), tree), eKeyNotFound);
    }

    // Nests 1000 keys below the root. Serialize manages this depth when given 2000, so the refusal
    // comes from loading, which must limit the depth of the input by itself.
    RegistryKey deep = Registry({});
    RegistryKey* key = &deep;
    for (int i = 0; i < 1000; ++i) key = &key->Create(u"a");
    // The image is put together by hand here, with four leading bytes in front of the serialized
    // keys.
    Blob image, bytes{'V', 'X', 's', 'w'};
    ASSERT_EQ(Serialize(deep, image, 2000), sOk);
    bytes.append(image.begin(), image.end());
    EXPECT_EQ(CreateRegContext(*locator, bytes, tree), eInvalidSize);
    EXPECT_EQ(tree, before);
}

TEST_F(RegContextTest, SelectsNodesAnywhereOrRelativeToTheBase) {
    const Tree tree = Old(Registry({"Product\\a\\x\\Deep\\Er:v", "Product\\x\\y"}));
    // Selection ignores case and searches below the root, taking the first full match: X stops at
    // Product\a\x before reaching Product\x, while x/y passes over Product\a\x because it has no
    // child y. A comma separates names just as a slash does, and the path ends at an empty name,
    // so //nothing is ignored. The two failing cases follow a successful one and expect an empty
    // current path, so a failed selection also drops the previous node.
    const std::pair<std::u16string_view, std::u16string_view> kCases[] = {
        {u"X", u"Product\\a\\x"},
        {u"x/y", u"Product\\x\\y"},
        {u"product,x//nothing", u"Product\\x"},
        {u"a/y", u""},
        {u"", u""}};
    for (const auto& [path, found] : kCases) {
        EXPECT_EQ(tree->SelectNode(path), found.empty() ? eNothingFound : sOk);
        EXPECT_EQ(tree->currentPath(), found);
    }
    // The last case left nothing selected, so there is no base to be relative to.
    EXPECT_EQ(tree->SelectRelative(u""), eNothingFound);
    EXPECT_EQ(tree->SelectNode(String(256, u'a')), eInvalidArgument);

    ValueRecord value;
    UpgradeContext::Names names;
    // Makes Product\a\x the base for the relative selections below.
    ASSERT_EQ(tree->SelectNode(u"x"), sOk);
    // Unlike SelectNode, a relative path must match in case: deep does not find Deep. The failure
    // leaves no current node, so reading a value and listing children fail too, each with its own
    // error. The base survives, which is why Deep/Er can be selected right afterwards.
    EXPECT_EQ(tree->SelectRelative(u"deep"), eNothingFound);
    EXPECT_EQ(tree->GetValue(value, u"v"), eNothingFound);
    EXPECT_EQ(tree->ListChildren(names), eInvalidObject);
    EXPECT_EQ(tree->SelectRelative(u"Deep/Er"), sOk);
    EXPECT_EQ(tree->currentPath(), u"Product\\a\\x\\Deep\\Er");
    // Value names ignore case, even though relative key names do not.
    EXPECT_EQ(tree->GetValue(value, u"V"), sOk);
    // An empty relative path goes back to the base, so the listing shows the child of x and not of
    // Er.
    EXPECT_EQ(tree->SelectRelative(u""), sOk);
    EXPECT_EQ(tree->ListChildren(names), sOk);
    EXPECT_THAT(names, ElementsAre(u"Deep"));
}

TEST_F(RegContextTest, ReadsWritesAndDeletesValues) {
    // A string that starts with a colon puts its value directly in the root key.
    RegistryKey registry = Registry({":ProductType=vesp", ":empty=", "Product:blank="});
    registry.Find(u"Product")->SetValue({u"none", ValueType::None, "", 0});
    // Four UTF-16 characters take 8 bytes, as much as a pointer on a 64-bit system, so this value
    // would expose code that took stored data for the address of a string object.
    registry.Find(u"Product")->SetValue({u"object", ValueType::String, u"AAAA", 8});
    // Declares a 64-bit number but stores a single byte. Reading it succeeds; writing it back
    // under another name is where the size mismatch is refused.
    registry.Find(u"Product")->SetValue({u"short", ValueType::UInt64, "", 1});
    const Tree tree = Old(registry);
    ValueRecord value;
    // The conversion status is dropped on purpose: if ValueToText does not write, the marker text
    // remains and the caller sees it.
    const auto text = [&] {
        String read = u"untouched";
        std::ignore = ValueToText(value, read);
        return read;
    };
    // An empty root value is an error distinct from a missing one, whereas GetValue below accepts
    // the empty value named blank.
    EXPECT_EQ(tree->GetRootValue(value, u"empty"), eUnspecifiedError);
    EXPECT_EQ(tree->GetRootValue(value, u"other"), eKeyNotFound);
    ASSERT_EQ(tree->GetRootValue(value, u"ProductType"), sOk);
    EXPECT_EQ(text(), u"vesp");

    ASSERT_EQ(tree->SelectNode(u"Product"), sOk);
    EXPECT_EQ(tree->GetValue(value, u"none"), eUnexpected);
    ASSERT_EQ(tree->GetValue(value, u"blank"), sOk);
    EXPECT_EQ(text(), u"");
    ASSERT_EQ(tree->GetValue(value, u"object"), sOk);  // bytes from a file are never treated as an object
    EXPECT_EQ(text(), u"AAAA");
    ASSERT_EQ(tree->GetValue(value, u"short"), sOk);
    EXPECT_EQ(tree->SetValue(value, u"long"), eInvalidSize);

    const String name = u"name";
    // Null data is refused, and so is raw wide text: a string has to be passed as a pointer to a
    // String object with ValueType::String. It then reads back as Wide.
    EXPECT_EQ(tree->SetValue({nullptr, ValueType::UInt32, 4}, u"x"), eInvalidArgument);
    EXPECT_EQ(tree->SetValue({u"a", ValueType::Wide, 2}, u"x"), eNotImplemented);
    ASSERT_EQ(tree->SetValue({&name, ValueType::String}, u"x"), sOk);
    ASSERT_EQ(tree->GetValue(value, u"x"), sOk);
    // Deletes the value while the record read from it is still in use; the record must keep its
    // type and text afterwards.
    EXPECT_EQ(tree->DeleteValue(u"x"), sOk);
    EXPECT_EQ(tree->DeleteValue(u"x"), eKeyNotFound);
    EXPECT_EQ(value.type, ValueType::Wide);
    EXPECT_EQ(text(), name);

    // The number needs more than 32 bits, and the size passed is 8 although the type is UInt32.
    // The type wins: 4 bytes are stored. Numbers are not turned into text, so the marker stays.
    const std::uint64_t number = 0x100000007;
    ASSERT_EQ(tree->SetValue({&number, ValueType::UInt32, 8}, u"x"), sOk);
    ASSERT_EQ(tree->GetValue(value, u"x"), sOk);
    EXPECT_EQ(value.size, 4);
    EXPECT_EQ(text(), u"untouched");
}

TEST_F(RegContextTest, CreatesDeletesAndCopiesKeys) {
    const Tree tree = Old(Registry({"Product\\a\\b:v", "Product\\c\\old"}));
    ASSERT_EQ(tree->SelectNode(u"a"), sOk);
    // The same spelling is reported as existing, but B succeeds without adding a second key, as
    // the leaves below show only b. Creating d/e makes the missing parent d on the way.
    EXPECT_EQ(tree->CreateKey(u"b"), eAlreadyExists);
    EXPECT_EQ(tree->CreateKey(u"B"), sOk);
    EXPECT_EQ(tree->CreateKey(u"d/e"), sOk);
    EXPECT_EQ(tree->CreateKey(u"f"), sOk);
    EXPECT_EQ(tree->DeleteKey(u"f"), sOk);
    EXPECT_EQ(tree->DeleteKey(u"f"), eKeyNotFound);
    EXPECT_THAT(Leaves(*tree, u"a"), ElementsAre("b:v", "d\\e"));

    const Tree other = Old(Registry({"Product\\c\\old"}));
    ASSERT_EQ(other->SelectNode(u"c"), sOk);
    // The content of c is replaced, not merged: the old child is gone and the name c stays.
    EXPECT_EQ(other->CopyFrom(*tree), sOk);
    EXPECT_THAT(Leaves(*other, u"c"), ElementsAre("b:v", "d\\e"));
}

TEST_F(RegContextTest, MovesAKeyOrChangesNothing) {
    // The leaves compared below are relative to r, and a failed move must leave both of these in
    // their original order.
    const RegistryKey registry = Registry({"Product\\r\\a\\b:v", "Product\\r\\c\\d"});
    const std::vector<std::string> untouched{"a\\b:v", "c\\d"};
    // The source must match in case, so r/A is not found, while the target is compared without
    // case, so r/C collides with c. Changing only the case of the moved key itself is allowed, and
    // the key then goes to the end of the list. The parent of the target has to exist already. A
    // target inside the source or with an empty name is invalid.
    const struct {
        std::u16string_view from, to;
        ost::error_t answer;
        std::vector<std::string> leaves;
    } kCases[] = {
        {u"r/a", u"r/c/x", sOk, {"c\\d", "c\\x\\b:v"}},    {u"a/b", u"r/x", sOk, {"a", "c\\d", "x:v"}},
        {u"r/a", u"r/A", sOk, {"c\\d", "A\\b:v"}},         {u"r/A", u"r/x", eNothingFound, untouched},
        {u"r/a", u"r/x/y", eNothingFound, untouched},      {u"r/a", u"r/c", eAlreadyExists, untouched},
        {u"r/a", u"r/C", eAlreadyExists, untouched},       {u"r/a", u"r/a", eAlreadyExists, untouched},
        {u"r/a", u"r/a/b/x", eInvalidArgument, untouched}, {u"r/a", u"r/", eInvalidArgument, untouched}};
    for (const auto& [from, to, answer, leaves] : kCases) {
        SCOPED_TRACE(ToUtf8(from) + " to " + ToUtf8(to));
        // Every case opens its own tree, so one move cannot influence the next.
        const Tree tree = Old(registry);
        EXPECT_EQ(tree->MoveKey(from, to), answer);
        EXPECT_EQ(Leaves(*tree, u"r"), leaves);
    }
}

TEST_F(RegContextTest, WritesAndReadsRecords) {
    // The key first exists beforehand with a foreign value, to show that writing a record clears
    // what the key held.
    const Tree tree = Old(Registry({"Product\\notes\\first:stale"}));
    cTaskNote note;
    ASSERT_EQ(tree->SelectNode(u"notes"), sOk);
    // The type id has to agree with the object. The refused write leaves no key x behind,
    // otherwise three records would be read back below.
    EXPECT_EQ(tree->SerializeObject(note, cCfg::kTypeId, u"x"), eInvalidType);
    for (const char16_t* name : {u"first", u"second"}) {
        note.text = name;
        ASSERT_EQ(tree->SerializeObject(note, cTaskNote::kTypeId, name), sOk);
    }
    UpgradeContext::Records records;
    ASSERT_EQ(tree->DeserializeChildren(records, cTaskNote::kTypeId, false), sOk);
    ASSERT_EQ(records.size(), 2);
    EXPECT_EQ(records[0].As<cTaskNote>()->text, u"first");

    SerializablePtr read;
    // The notes key only holds records as children and is not a record itself, so even kAnyType
    // fails here.
    EXPECT_EQ(tree->DeserializeObject(read, kAnyType), eInvalidType);
    ASSERT_EQ(tree->SelectRelative(u"second"), sOk);
    // A record of another type is reported as not found, which differs from the error for a key
    // that holds no record.
    EXPECT_EQ(tree->DeserializeObject(read, TypeId{5}), eNothingFound);
    ASSERT_EQ(tree->DeserializeObject(read, kAnyType), sOk);
    // After the loop note still carries the text of the last record written, second.
    EXPECT_EQ(Compare(*read, note), sOk);
    EXPECT_THAT(Leaves(*tree, u"first"), testing::Not(Contains(":stale")));
}

TEST_F(RegContextTest, FindsNestedProfilesFirst) {
    // D has the right type but lies outside a profiles key, and C has a type value without the
    // wanted data.
    const Tree tree =
        Old(Registry({"Product\\profiles\\A:type=ods", "Product\\profiles\\A\\profiles\\B:type=ods",
                      "Product\\profiles\\C:type", "Product\\other\\D:type=ods"}));
    UpgradeContext::Names paths;
    EXPECT_EQ(tree->FindProfilesByType(u"ods", paths), sOk);
    // A nested profile comes before its parent, so a caller working through the list has not yet
    // touched A when it handles B.
    EXPECT_THAT(paths, ElementsAre(u"Product\\profiles\\A\\profiles\\B", u"Product\\profiles\\A"));
    std::set<String> names;
    // Names are collected whatever the type, so C is included here, while D is still left out.
    EXPECT_EQ(tree->CollectProfileNames(names), sOk);
    EXPECT_THAT(names, ElementsAre(u"A", u"B", u"C"));
}

TEST_F(RegContextTest, MovesProfilesToTheirPlacesInTheTemplate) {
    // C stands before B on purpose. Its place is inside B, which is not yet inside A, so the first
    // attempt fails and C has to be tried again after B has moved.
    const Tree tree = Old(
        Registry({"Product\\profiles\\C:v", "Product\\profiles\\B\\profiles",
                  "Product\\profiles\\A\\profiles", "Product\\profiles\\Own", "Product\\profiles\\Orphan"}));
    // Orphan belongs under New, which the tree does not have, so it can never be moved; Own is
    // unknown to the template and stays where it is.
    const Tree pattern = Old(Registry(
        {"Product\\profiles\\A\\profiles\\B\\profiles\\C", "Product\\profiles\\New\\profiles\\Orphan"}));
    SettingsTreePair pair(*tree, *pattern);
    ASSERT_EQ(pair.SelectInBoth(u"Product/profiles"), sOk);
    // A profile that could not be placed does not fail the call: the status is sOk and only the
    // trace mentions it.
    EXPECT_EQ(pair.RearrangeProfiles(), sOk);
    EXPECT_THAT(Leaves(*tree, u"profiles"), ElementsAre("A\\profiles\\B\\profiles\\C:v", "Own", "Orphan"));
    EXPECT_THAT(
        tracer->lines(),
        testing::IsSupersetOf(
            {R"(Cannot move Product\profiles\C to Product\profiles\A\profiles\B\profiles\C: )"
             R"(doesn't exist Product\profiles\A\profiles\B\profiles)",
             R"(Moving Product\profiles\B to Product\profiles\A\profiles\B)",
             R"(No need to move Product\profiles\A. dst: Product\profiles\A)",
             R"(No need to move profiles\Own: not found in template)", "Failed to move some profiles"}));

    // Rearranging needs a profiles node selected in both trees; with settings selected it is
    // refused.
    ASSERT_EQ(pair.SelectInBoth(u"settings"), sOk);
    EXPECT_EQ(pair.RearrangeProfiles(), eInvalidArgument);
}

TEST_F(CopyFilterTest, AppliesRulesForNestedProfilesAtTheTopLevelToo) {
    // PROTECTION and Protection are one key, listed later under the first spelling. HipsTask sits
    // inside it, yet the trace also shows rules generated for HipsTask directly under
    // Product\profiles. AVService2 guards against prefix matching: it must go although AVService
    // is kept.
    const Tree tree = Old(Registry({
        "Product:level",
        "Product\\settings:a",
        "Product\\profiles:a",
        "Product\\profiles\\PROTECTION:Enabled",
        "Product\\profiles\\Protection:type",
        "Product\\profiles\\Protection:",
        "Product\\profiles\\Protection\\settings:a",
        "Product\\profiles\\Protection\\profiles\\HipsTask\\settings\\deep:a",
        "Product\\profiles\\Protection\\profiles\\HipsTask\\schedule",
        "Product\\profiles\\SafeBanking:enabled",
        "Product\\profiles\\SafeBanking:level",
        "Product\\profiles\\SafeBanking\\settings:a",
        "Product\\profiles\\AVService\\schedule:a",
        "Product\\profiles\\AVService2:a",
        "Product\\profiles\\Updater\\settings:a",
    }));
    ASSERT_EQ(tree->SelectNode(u"Product"), sOk);
    // By the numbering checked in ReadsTheVersion, 21026 is version 21.26.
    ASSERT_EQ(tree->ApplyFilter(GetCfgCopyRules(21026)), sOk);
    EXPECT_THAT(Leaves(*tree, u"Product"),
                ElementsAre(":level", "settings:a", "profiles\\PROTECTION:Enabled", "profiles\\PROTECTION:",
                            "profiles\\PROTECTION\\profiles\\HipsTask\\settings\\deep:a",
                            "profiles\\SafeBanking:enabled", "profiles\\SafeBanking\\settings:a",
                            "profiles\\AVService\\schedule:a"));
    EXPECT_THAT(tracer->lines(),
                testing::IsSupersetOf({R"(Generated rule Product\profiles\HipsTask\ -> skip)",
                                       R"(Generated rule Product\profiles\HipsTask\.level -> copy)",
                                       R"(Deleting path Product\profiles\PROTECTION value type)",
                                       R"(Keeping whole branch Product\settings)",
                                       R"(Deleting whole branch Product\profiles\Updater)"}));
}

TEST_F(CopyFilterTest, ExpandsWildcardsAndPrefersLaterRules) {
    const Tree tree = Old(Registry({"Product\\profiles\\A:type=X", "Product\\profiles\\A\\settings:a",
                                    "Product\\profiles\\B:type=Y", "Product\\profiles\\B\\settings:a",
                                    "Product\\profiles\\C:type=X", "Product\\profiles\\C\\settings:a"}));
    ASSERT_EQ(tree->SelectNode(u"Product"), sOk);
    // The last rule names the same path as the first in different case and overrides it, so
    // whatever no other rule keeps is deleted. The type wildcard expands to A and C; their own
    // type values are deleted too, though they were needed for the match. A wildcard that matches
    // no profile, such as Z, is not an error.
    ASSERT_EQ(tree->ApplyFilter({{u"Product"},
                                 {u"[type=X]settings"},
                                 {u"[type=Z]settings"},
                                 {u"product", u"", CopyAction::Delete}}),
              sOk);
    EXPECT_THAT(Leaves(*tree, u"Product"), ElementsAre("profiles\\A\\settings:a", "profiles\\C\\settings:a"));
    EXPECT_THAT(tracer->lines(), Contains("\tFound matching profile at Product\\profiles\\C"));
}

TEST_F(CopyFilterTest, RejectsInvalidRules) {
    const Tree tree = Old(Registry({}));
    EXPECT_EQ(tree->ApplyFilter({}), eInvalidArgument);
    // Fails because no node is selected yet; the same first rule is accepted as a root once
    // Product is selected.
    EXPECT_EQ(tree->ApplyFilter({{u"Product"}}), eNothingFound);
    ASSERT_EQ(tree->SelectNode(u"Product"), sOk);
    // The first rule must stand for the selected node itself, so it may neither name a value nor
    // another key.
    EXPECT_EQ(tree->ApplyFilter({{u"Product", u"value"}}), eInvalidArgument);
    EXPECT_EQ(tree->ApplyFilter({{u"Other"}}), eInvalidArgument);
    EXPECT_EQ(tracer->lines().back(),
              "First rule is not root (selected) node name, selected node: Product, rules root node: Other");
    // Malformed paths throw instead of returning a status: an empty path, a missing closing
    // bracket, and a condition without an equals sign inside the brackets.
    for (const char16_t* path : {u"", u"[type=X", u"[type]x", u"[type]=x"})
        EXPECT_THROW(std::ignore = tree->ApplyFilter({{u"Product"}, {path}}), tuva::CheckFailedException);
}

TEST(CopyRulesTest, ReturnsRulesOnlyForSupportedVersions) {
    // Samples the edges of three ranges, 15 to 21, 211 to 219 and 21013 to 21026; the next list
    // holds the neighbours just outside them. Unsupported codes throw eNothingFound rather than
    // returning an empty list, which ApplyFilter would refuse.
    for (const std::uint32_t code : {15, 21, 211, 219, 21013, 21026})
        EXPECT_EQ(GetCfgCopyRules(code).size(), 17);
    for (const std::uint32_t code : {14, 22, 210, 220, 21012, 21027})
        EXPECT_THAT([&] { GetCfgCopyRules(code); }, testing::Throws<UpgradeException>(testing::Property(
                                                        &UpgradeException::error, eNothingFound)));
}

TEST_F(VersionRuleTest, FiltersWithoutCopyingIfBothTreesAreTheSame) {
    const Tree tree = Old(Registry({"Product\\profiles\\Updater:a", "Product\\profiles\\Hips:level"}));
    // Passes one tree as both source and destination, as for an upgrade in place. The filter still
    // removes Updater, but there is nothing to copy.
    VersionToVersionRule rule(18, 19, tree, tree, tracer);
    EXPECT_EQ(rule.Apply(), sOk);
    EXPECT_THAT(Leaves(*tree, u"profiles"), ElementsAre("Hips:level"));
    EXPECT_THAT(tracer->lines(), testing::IsSupersetOf({"Upgrading from 18 (TRegContext) to 19 (TRegContext)",
                                                        "Applying filter to source", "Rearranging profiles",
                                                        "Copying source to destination"}));
    // sFalse tells that copying was skipped; Apply still reports plain success.
    EXPECT_EQ(rule.GetTreePair().CopySourceToDestination(), sFalse);
}

TEST_F(VersionRuleTest, StopsAtTheFirstFailedStep) {
    // The destination has no Product\profiles, so the rule fails after the filter has run.
    const Tree source = Old(Registry({"Product\\profiles\\Updater:a"})), destination = Old(Registry({}));
    EXPECT_EQ(VersionToVersionRule(21025, 21026, source, destination, tracer).Apply(), eNothingFound);
    EXPECT_THAT(tracer->lines().back(), HasSubstr("Rule failed, err: -2147483572, file: "));
    // The filter's work on the source is not rolled back: Updater is gone and an empty profiles
    // key is left. The destination is untouched.
    EXPECT_THAT(Leaves(*source, u"Product"), ElementsAre("settings", "profiles"));
    EXPECT_THAT(Leaves(*destination, u"Product"), ElementsAre("settings"));
}

}  // namespace
}  // namespace bl::upgrade
