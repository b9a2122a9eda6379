#include "ostrel/registry.h"

#include <gtest/gtest.h>

#include "ostrel/record_table.h"
#include "ostrel/records/profile.h"
#include "ostrel/records/updater.h"
#include "winapi/machine.h"
#include "winapi/machine/registry.h"

namespace ost {
namespace {

cProfileEx Tree() {
    cProfileEx product;
    product.name = u"Product";
    cProfileEx& updater = product.children.emplace_back();
    updater.name = u"Updater";
    updater.type = u"updater";
    auto settings = std::make_unique<UpdaterTaskSettings>();
    settings->sources.emplace_back().address = u"http://example.com";
    updater.cfg.settings = std::move(settings);
    return product;
}

TEST(RegistryTest, StoresProfilesWithTheirSettingsAndChildren) {
    RegistryKey root;
    WriteProfile(Tree(), root);
    const RegistryKey* const updater = root.Find(u"product\\profiles\\UPDATER");
    ASSERT_TRUE(updater);
    EXPECT_EQ(updater->FindValue(u"type")->Text(), u"updater");
    EXPECT_EQ(updater->Find(u"settings\\sources\\0000")->FindValue(u"address")->Text(),
              u"http://example.com");

    Blob bytes;
    RegistryKey read;
    ASSERT_EQ(SaveRegistry(root, bytes), sOk);
    EXPECT_EQ(std::string(bytes.begin(), bytes.begin() + 4), "VXsw");
    EXPECT_TRUE(Failed(OpenRegistry(std::span(bytes).first(bytes.size() / 2), read)));
    EXPECT_TRUE(read.keys.empty());
    ASSERT_EQ(OpenRegistry(bytes, read), sOk);
    cProfileEx profile;
    ASSERT_EQ(ReadProfile(profile, *read.Find(u"Product")), sOk);
    EXPECT_EQ(Compare(profile, Tree()), sOk);
}

TEST(RegistryTest, StoresEverythingThatClientsMaySend) {
    cProfileEx product = Tree();
    cProfileEx& odd = product.children.front();
    odd.name = u"Updater\\profiles\\x";
    for (int i = 0; i < 25; ++i) {
        auto outer = std::make_unique<TaskSettings>();
        outer->extension = std::move(odd.cfg.settings);
        odd.cfg.settings = std::move(outer);
    }
    Blob bytes;
    ASSERT_EQ(Serialize(odd, bytes), sOk);

    RegistryKey root, read;
    WriteProfile(product, root);
    ASSERT_EQ(SaveRegistry(root, bytes), sOk);
    ASSERT_EQ(OpenRegistry(bytes, read), sOk);
    cProfileEx stored;
    ASSERT_EQ(ReadProfile(stored, *read.Find(u"Product")), sOk);
    EXPECT_EQ(Compare(stored, product), sOk);
}

TEST(RegistryTest, KeepsMembersWhoseValueIsMissingOrUnsuitable) {
    RegistryKey key;
    key.SetValue({u"mode", std::u16string_view(u"a text")});
    key.SetValue({u"startDelay", 5});
    const std::uint64_t huge = 1ull << 40;
    key.SetValue({u"flags", ValueType::UInt64, &huge, sizeof(huge)});
    cTaskSchedule schedule;
    schedule.mode = ScheduleMode::Automatic;
    schedule.flags = 4;
    EXPECT_EQ(ReadRecord(schedule, key), sOk);
    EXPECT_EQ(schedule.mode, ScheduleMode::Automatic);
    EXPECT_EQ(schedule.flags, 4);
    EXPECT_EQ(schedule.startDelay, 5);
    EXPECT_EQ(schedule.type, 2);

    // Elements after a gap keep their defaults.
    cTaskNotes notes;
    key.Create(u"notes\\0000").SetValue({u"text", std::u16string_view(u"first")});
    key.Create(u"notes\\0002").SetValue({u"text", std::u16string_view(u"third")});
    EXPECT_EQ(ReadRecord(notes, key), sOk);
    ASSERT_EQ(notes.notes.size(), 2);
    EXPECT_EQ(notes.notes[0].text, u"first");
    EXPECT_EQ(notes.notes[1].text, u"");
    EXPECT_EQ(ReadRecord(notes, RegistryKey(), ReadFields::Plain), sOk);
    EXPECT_EQ(notes.notes.size(), 2);
}

struct Lists : Record<Lists, HashName("Lists")> {
    NamedRecords users;
    tuva::vector_t<std::uint32_t> numbers;
    Unread<std::uint32_t> counter = 1;
    Unread<tuva::vector_t<cTaskNote>> cache;
    OST_RECORD(Lists, users, numbers, counter, cache)
};

TEST(RegistryTest, StoresNamedRecordsUnderTheirNames) {
    Lists lists;
    for (const char16_t* name : {u"Ann", u"", u"Home\\Bob"}) {
        auto user = std::make_unique<NamedRecord>();
        user->name = name;
        user->settings = std::make_unique<IdsSettings>();
        lists.users.emplace_back(std::move(user));
    }
    lists.numbers.resize(10'002);  // more than four digits
    lists.numbers.back() = 7;
    lists.counter = 2;
    lists.cache.emplace_back();
    RegistryKey key;
    WriteRecord(lists, key);
    for (const char16_t* path : {u"users\\Ann\\settings", u"users\\.DEFAULT", u"users\\Home/Bob"})
        EXPECT_TRUE(key.Find(path));

    Lists read;
    std::ranges::reverse(key.Find(u"numbers")->values);
    ASSERT_EQ(ReadRecord(read, key, ReadFields::Plain), sOk);
    EXPECT_EQ(read.numbers, lists.numbers);
    EXPECT_TRUE(read.users.empty());
    ASSERT_EQ(ReadRecord(read, key), sOk);
    EXPECT_EQ(read.counter, 1);
    EXPECT_TRUE(read.cache.empty());
    read.counter = 2;
    read.cache.emplace_back();
    EXPECT_EQ(Compare(read, lists), sOk);
}

TEST(RegistryTest, CreatesAndDeletesKeysAndValues) {
    RegistryKey root;
    root.Create(u"a\\b").SetValue({u"x", 1});
    root.Create(u"A\\B").SetValue({u"X", 2});
    EXPECT_EQ(root.keys.size(), 1);
    EXPECT_EQ(root.Find(u"a\\b")->FindValue(u"x")->Number(), 2);
    EXPECT_TRUE(root.Find(u"a\\b")->DeleteValue(u"x"));
    EXPECT_FALSE(root.Find(u"a\\b")->DeleteValue(u"x"));
    EXPECT_TRUE(root.Delete(u"a\\b"));
    EXPECT_FALSE(root.Delete(u"a\\b"));
    EXPECT_FALSE(root.Delete(u"c\\b"));
}

TEST(RegistryTest, CopiesABranchOfTheWindowsRegistry) {
    winapi::Machine machine;
    machine.registry().SetText(u"HKLM\\Software\\X", u"name", u"text");
    machine.registry().SetNumber(u"HKLM\\Software\\X\\settings", u"number", 7);
    RegistryKey key;
    EXPECT_EQ(ReadSystemRegistry(u"HKEY_LOCAL_MACHINE\\Software\\Y", key), eKeyNotFound);
    EXPECT_TRUE(Failed(ReadSystemRegistry(u"hkey_local_machine\\Software\\X", key)));
    ASSERT_EQ(ReadSystemRegistry(u"HKEY_LOCAL_MACHINE\\Software\\X", key), sOk);
    EXPECT_EQ(key.FindValue(u"name")->Text(), u"text");
    EXPECT_EQ(key.Find(u"settings")->FindValue(u"number")->Number(), 7);
}

TEST(RegistryTest, CopiesNothingWhenPartOfABranchCannotBeRead) {
    winapi::Machine machine;
    machine.registry().SetText(u"HKLM\\Software\\X", u"name", u"text");
    machine.registry().SetNumber(u"HKLM\\Software\\X\\settings", u"number", 7);
    for (const char* call : {"RegEnumValueW", "RegQueryValueExW", "RegEnumKeyExW"}) {
        machine.Fail(call, {.error = 5});
        RegistryKey key;
        EXPECT_TRUE(Failed(ReadSystemRegistry(u"HKEY_LOCAL_MACHINE\\Software\\X", key))) << call;
        EXPECT_TRUE(key.values.empty() && key.keys.empty()) << call;
    }
}

}  // namespace
}  // namespace ost
