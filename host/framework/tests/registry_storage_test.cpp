#include "host/framework/registry_storage.h"

#include <gtest/gtest.h>

#include "winapi/machine.h"
#include "winapi/machine/registry.h"

namespace host {
namespace {

using namespace tuva;

struct RegistryStorageTest : ::testing::Test {
    winapi::Machine machine;
    InterfacePtr<RegistryStorageFactory> factory = Make<RegistryStorageFactory>();
    InterfacePtr<IStorage> node;
};

TEST_F(RegistryStorageTest, OpensOnlyKeysInLocalMachine) {
    EXPECT_EQ(factory->CreateRegistryStorage("HKCU\\Software", node, true), eInvalidArgument);
    EXPECT_EQ(factory->CreateRegistryStorage("hklm\\Software\\A\\B", node, false), ePathNotFound);
    EXPECT_FALSE(node);
    EXPECT_EQ(factory->CreateRegistryStorage("HKEY_local_machine\\Software\\A\\B", node, true), sOk);
    EXPECT_TRUE(machine.registry().Exists(u"HKLM\\Software\\A\\B"));
    EXPECT_EQ(factory->OpenKey(u"hklm\\Software\\A", node), eInvalidArgument);
    EXPECT_EQ(factory->OpenKey(u"HKEY_LOCAL_MACHINE\\Software\\A", node), sOk);
    string8_t name;
    EXPECT_EQ(node->GetNodeName(0, name), sOk);
    EXPECT_EQ(name, "B");
}

TEST_F(RegistryStorageTest, ConvertsValuesToRegistryTypesAndBack) {
    ASSERT_EQ(factory->CreateRegistryStorage("hklm\\Test", node, true), sOk);
    const std::pair<variant_t, variant_t> cases[] = {
        {true, 1u},
        {std::int8_t{-1}, 0xFFFFFFFFu},
        {DateTime(5), std::uint64_t{5}},
        {"t\u00EFxt", u"t\u00EFxt"},
        {variant_t::Bytes{1, 2}, variant_t::Bytes{1, 2}},
    };
    for (const auto& [written, expected] : cases) {
        EXPECT_EQ(node->SetValue("v", written), sOk);
        variant_t read, typed = written;
        EXPECT_EQ(node->GetValue("v", read), sOk);
        EXPECT_EQ(read.type(), expected.type());
        EXPECT_EQ(read, expected);
        EXPECT_EQ(node->GetValue("v", typed), sOk);
        EXPECT_EQ(typed.type(), written.type());
        EXPECT_EQ(typed, written);
    }
    EXPECT_EQ(node->SetValue("v", 1.5), eInvalidType);
    variant_t missing;
    EXPECT_EQ(node->GetValue("none", missing), eFileNotFound);
    EXPECT_EQ(node->GetValue(1, missing), eOutOfRange);
}

TEST_F(RegistryStorageTest, RemovesKeysWithTheirSubkeys) {
    ASSERT_EQ(factory->CreateRegistryStorage("hklm\\Test", node, true), sOk);
    InterfacePtr<IStorage> child, inner;
    EXPECT_EQ(node->AppendNode("a", child), sOk);
    EXPECT_EQ(child->AppendNode("b", inner), sOk);
    EXPECT_EQ(node->AppendNode("a", child), sOk);
    EXPECT_EQ(node->AppendNode("", inner), eInvalidArgument);
    std::uint32_t count = 0;
    EXPECT_EQ(child->GetNodesCount(count), sOk);
    EXPECT_EQ(count, 1);

    EXPECT_EQ(node->RemoveNode("a"), sOk);
    EXPECT_EQ(node->RemoveNode("a"), ePathNotFound);
    EXPECT_FALSE(machine.registry().Exists(u"HKLM\\Test\\a"));
    EXPECT_EQ(child->SetValue("v", 1), eNotFound);
}

}  // namespace
}  // namespace host
