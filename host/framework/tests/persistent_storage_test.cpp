#include "host/framework/persistent_storage.h"

#include <gtest/gtest.h>

#include "tuva/testing.h"
#include "tuva/text.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace tuva;

constexpr ClassId kComponent{0x0000ABCD};
constexpr char16_t kFile[] = u"C:\\Data\\Storage\\0000abcd.dat";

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

TEST_F(PersistentStorageTest, KeepsTypesAndOrderOverRestarts) {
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
    Restart();  // nobody has flushed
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

TEST_F(PersistentStorageTest, NodesAreFoundOpenedAndRemoved) {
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

TEST_F(PersistentStorageTest, ValuesConvertWhereTheyFit) {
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

TEST_F(PersistentStorageTest, AFailedFlushLosesNothing) {
    const auto root = Open();
    EXPECT_EQ(root->SetValue("x", 1), sOk);
    EXPECT_EQ(root->Flush(), sOk);
    const std::string before = machine.files().Read(kFile);
    EXPECT_EQ(root->SetValue("x", 2), sOk);
    machine.Fail("WriteFile", {.error = 112});
    EXPECT_TRUE(Failed(root->Flush()));
    EXPECT_EQ(machine.files().Read(kFile), before);

    Restart();  // writes it now
    variant_t value;
    EXPECT_EQ(Open()->GetValue("x", value), sOk);
    EXPECT_EQ(value, 2);
}

TEST_F(PersistentStorageTest, ADamagedFileIsKeptAside) {
    EXPECT_EQ(Open()->SetValue("x", 1), sOk);
    Restart();
    std::string damaged = machine.files().Read(kFile);
    damaged.back() ^= 1;
    machine.files().Write(kFile, damaged);
    variant_t value;
    EXPECT_EQ(Open()->GetValue("x", value), eFileNotFound);
    EXPECT_EQ(machine.files().Read(std::u16string(kFile) + u".damaged"), damaged);
    EXPECT_FALSE(tracer->lines().empty());
}

TEST_F(PersistentStorageTest, AFileThatCantBeReadNowIsNotReplaced) {
    EXPECT_EQ(Open()->SetValue("x", 1), sOk);
    Restart();
    machine.Fail("CreateFileW", {.error = 32});
    InterfacePtr<IPersistentStorage> storage;
    EXPECT_EQ(storages->Open(kComponent, storage), eSharingViolation);
    EXPECT_FALSE(storage);
    variant_t value;
    EXPECT_EQ(Open()->GetValue("x", value), sOk);
}

TEST_F(PersistentStorageTest, NumberedValuesAreStoredAtOnce) {
    const auto store = Make<NumberedValueStore>(u"C:\\Data\\values.dat", tracer.get());
    vector_t<std::uint8_t> bytes;
    EXPECT_EQ(store->Get(2, bytes), eNotFound);
    EXPECT_EQ(store->Set(2, variant_t::Bytes{2, 0, 0, 0}), sOk);
    EXPECT_EQ(Make<NumberedValueStore>(u"C:\\Data\\values.dat", tracer.get())->Get(2, bytes), sOk);
    EXPECT_EQ(bytes, (variant_t::Bytes{2, 0, 0, 0}));
    EXPECT_EQ(store.As<IShutdown>()->Shutdown(), sOk);
    EXPECT_EQ(store->Get(2, bytes), eInvalidState);
}

}  // namespace
}  // namespace host
