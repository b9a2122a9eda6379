#include "host/framework/persistent_storage.h"

#include <gtest/gtest.h>

#include <thread>

#include "host/framework/store.h"
#include "tuva/host/storage_tree.h"
#include "tuva/testing.h"
#include "tuva/text.h"
#include "winapi/files.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/notices.h"

namespace host {
namespace {

using namespace tuva;

constexpr ClassId kComponent{0x0000ABCD};
constexpr char16_t kFile[] = u"C:\\Data\\Storage\\0000abcd.dat";

variant_t ValueOf(IStorage& node, std::string_view name) {
    variant_t value;
    std::ignore = node.GetValue(name, value);
    return value;
}

struct PersistentStorageTest : ::testing::Test {
    InterfacePtr<IStorage> Open(ClassId component = kComponent) {
        InterfacePtr<IPersistentStorage> storage;
        EXPECT_EQ(storages->Open(component, storage), sOk);
        return storage;
    }
    void Restart() { storages.emplace(u"C:\\Data\\Storage", tracer); }

    winapi::Machine machine;
    InterfacePtr<tuva::testing::RecordingTracer> tracer = Make<tuva::testing::RecordingTracer>(300);
    std::optional<PersistentStorages> storages{std::in_place, u"C:\\Data\\Storage", tracer};
};

TEST_F(PersistentStorageTest, KeepsTypesAndOrderAfterARestart) {
    const variant_t values[] = {
        true,       std::int8_t{-1},        std::uint64_t{5}, 1.5, DateTime(7), "narrow",
        u"w\u00EF", variant_t::Bytes{1, 2}, variant_t::Null()};
    {
        const auto root = Open();
        InterfacePtr<IStorage> node;
        ASSERT_EQ(root->AppendNode("node", node), sOk);
        for (const variant_t& value : values)
            EXPECT_EQ(node->SetValue("v" + ToString(&value - values), value), sOk);
    }
    Restart();  // the destructor flushes
    InterfacePtr<IStorage> node;
    ASSERT_EQ(Open()->GetNode("node", node), sOk);
    for (std::uint32_t i = 0; i < std::size(values); ++i) {
        variant_t value;
        EXPECT_EQ(node->GetValue(i, value), sOk);
        EXPECT_EQ(value.type(), values[i].type());
        EXPECT_EQ(value, values[i]);
    }
    EXPECT_EQ(Open(ClassId{1})->GetNode("node", node), ePathNotFound);
}

TEST_F(PersistentStorageTest, FindsOpensAndRemovesNodes) {
    const auto root = Open();
    InterfacePtr<IStorage> first, again, inner;
    EXPECT_EQ(root->GetNode("a", first), ePathNotFound);
    EXPECT_EQ(root->AppendNode("a", first), sOk);
    EXPECT_EQ(root->AppendNode("a", again), sOk);
    EXPECT_EQ(first->AppendNode("inner", inner), sOk);
    EXPECT_EQ(again->GetNode(0, inner), sOk);
    EXPECT_EQ(again->GetNode(1, inner), eOutOfRange);

    EXPECT_EQ(root->RemoveNode("a"), sOk);
    EXPECT_EQ(root->RemoveNode("a"), ePathNotFound);
    string8_t name;
    EXPECT_EQ(again->GetName(name), eNotFound);
    EXPECT_EQ(inner->SetValue("x", 1), eNotFound);
}

TEST_F(PersistentStorageTest, ConvertsValuesThatFitTheTarget) {
    const auto root = Open();
    variant_t value;
    EXPECT_EQ(root->GetValue("n", value), eFileNotFound);
    EXPECT_EQ(root->SetValue("n", 300), sOk);
    EXPECT_EQ(root->SetValue("t", u"text"), sOk);
    EXPECT_EQ(root->SetValue("o", variant_t(variant_t::Object())), eInvalidType);

    std::uint64_t wide = 0;
    std::uint8_t narrow = 7;
    string8_t text;
    const auto get = [&](const char* name, variant_t target) { return root->GetValue(name, target); };
    EXPECT_EQ(get("n", variant_t::Ref(wide)), sOk);
    EXPECT_EQ(wide, 300);
    EXPECT_EQ(get("n", variant_t::Ref(narrow)), eInvalidType);
    EXPECT_EQ(narrow, 7);
    EXPECT_EQ(get("t", variant_t::Ref(text)), sOk);
    EXPECT_EQ(text, "text");
    EXPECT_EQ(get("n", variant_t::Ref(text)), eInvalidType);
    EXPECT_EQ(get("t", variant_t::Ref(wide)), eInvalidType);
}

TEST_F(PersistentStorageTest, UndoesTheThreadsChangesWhenFlushingFails) {
    const auto root = Open();
    const auto held = storage::OpenNode(*root, "old");
    EXPECT_EQ(held->SetValue("x", 1), sOk);
    EXPECT_EQ(root->SetValue("x", 1), sOk);
    EXPECT_EQ(root->Flush(), sOk);
    const std::string before = machine.files().Read(kFile);

    std::thread([&] { EXPECT_EQ(root->SetValue("other", 7), sOk); }).join();
    const auto opened = storage::OpenNode(*root, "opened");
    EXPECT_EQ(root->SetValue("x", 2), sOk);
    EXPECT_EQ(root->SetValue("x", 3), sOk);
    EXPECT_EQ(storage::OpenNode(*root, "new")->SetValue("x", 2), sOk);
    EXPECT_EQ(root->RemoveNode("old"), sOk);
    EXPECT_EQ(storage::OpenNode(*root, "old")->SetValue("x", 2), sOk);
    machine.Fail("WriteFile", {.error = 112});
    EXPECT_EQ(root->Flush(), eOutOfSpace);
    EXPECT_EQ(machine.files().Read(kFile), before);
    EXPECT_FALSE(machine.files().Exists(std::u16string(kFile) + u".new"));
    EXPECT_EQ(ValueOf(*held, "x"), 1);
    EXPECT_EQ(opened->SetValue("x", 4), sOk);

    Restart();
    InterfacePtr<IStorage> node;
    EXPECT_EQ(Open()->GetNode("new", node), ePathNotFound);
    EXPECT_EQ(ValueOf(*Open(), "x"), 1);
    EXPECT_EQ(ValueOf(*Open(), "other"), 7);
    EXPECT_EQ(ValueOf(*storage::OpenNode(*Open(), "old"), "x"), 1);
    EXPECT_EQ(ValueOf(*storage::OpenNode(*Open(), "opened"), "x"), 4);
}

TEST_F(PersistentStorageTest, UndoesACommitThatThrows) {
    const auto root = Open();
    EXPECT_EQ(root->SetValue("earlier", 1), sOk);
    const auto change = [&] {
        Check(root->SetValue("x", 1));
        Check(eProhibited);
    };
    EXPECT_EQ(Commit(*root, change), eProhibited);
    Restart();
    EXPECT_TRUE(ValueOf(*Open(), "x").IsEmpty());
    EXPECT_EQ(ValueOf(*Open(), "earlier"), 1);
}

TEST_F(PersistentStorageTest, KeepsAndReportsEveryDamagedFile) {
    std::vector<std::string> said;
    const winapi::NoticeListener listener([&](const std::string& line, auto) { said.push_back(line); });
    for (const char16_t* ending : {u".damaged", u".damaged2"}) {
        EXPECT_EQ(Open()->SetValue("x", 1), sOk);
        Restart();
        std::string damaged = machine.files().Read(kFile);
        damaged.back() ^= 1 + said.size();
        machine.files().Write(kFile, damaged);
        EXPECT_TRUE(ValueOf(*Open(), "x").IsEmpty());
        EXPECT_EQ(machine.files().Read(std::u16string(kFile) + ending), damaged);
    }
    ASSERT_EQ(said.size(), 2);
    EXPECT_EQ(said[0],
              "Stored data was damaged: all of it is lost. The damaged file is kept as "
              "C:\\Data\\Storage\\0000abcd.dat.damaged.");
}

TEST_F(PersistentStorageTest, ReportsOnceThatOthersRemovedAFile) {
    std::vector<std::string> said;
    const winapi::NoticeListener listener([&](const std::string& line, auto) { said.push_back(line); });
    for (const bool byOthers : {false, true, false}) {
        EXPECT_EQ(Open()->SetValue("x", 1), sOk);
        Restart();
        ASSERT_TRUE(machine.files().Exists(kFile));
        byOthers ? void(winapi::DeleteFileW(kFile)) : Check(DeleteStore(kFile));
        EXPECT_TRUE(ValueOf(*Open(), "x").IsEmpty());
        Restart();
    }
    ASSERT_EQ(said.size(), 1);
    EXPECT_EQ(said[0], "Stored data is lost because this file is missing: C:\\Data\\Storage\\0000abcd.dat.");
}

TEST_F(PersistentStorageTest, KeepsAFileThatTemporarilyCantBeRead) {
    EXPECT_EQ(Open()->SetValue("x", 1), sOk);
    Restart();
    machine.Fail("CreateFileW", {.error = 32});
    InterfacePtr<IPersistentStorage> storage;
    EXPECT_EQ(storages->Open(kComponent, storage), eSharingViolation);
    EXPECT_FALSE(storage);
    variant_t value;
    EXPECT_EQ(Open()->GetValue("x", value), sOk);
}

TEST_F(PersistentStorageTest, StoresNumberedValuesImmediately) {
    const auto store = Make<NumberedValueStore>(u"C:\\Data\\values.dat");
    vector_t<std::uint8_t> bytes;
    EXPECT_EQ(store->Get(2, bytes), eNotFound);
    EXPECT_EQ(store->Set(2, variant_t::Bytes{2, 0, 0, 0}), sOk);
    EXPECT_EQ(Make<NumberedValueStore>(u"C:\\Data\\values.dat")->Get(2, bytes), sOk);
    EXPECT_EQ(bytes, (variant_t::Bytes{2, 0, 0, 0}));
    EXPECT_EQ(store.As<IShutdown>()->Shutdown(), sOk);
    EXPECT_EQ(store->Get(2, bytes), eInvalidState);
}

}  // namespace
}  // namespace host
