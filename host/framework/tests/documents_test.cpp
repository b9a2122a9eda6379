#include "host/framework/documents.h"

#include <gtest/gtest.h>

#include "host/framework/packed_io.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace tuva;

struct DocumentsTest : ::testing::Test {
    static variant_t Get(IStorage& node, std::string_view name) {
        variant_t value;
        EXPECT_EQ(node.GetValue(name, value), sOk) << name;
        return value;
    }
    static InterfacePtr<IStorage> Child(IStorage& node, std::uint32_t index) {
        InterfacePtr<IStorage> child;
        EXPECT_EQ(node.GetNode(index, child), sOk) << index;
        return child;
    }
    InterfacePtr<IStorage> OpenXml(string16_t& text, bool readOnly = false) {
        InterfacePtr<IStorage> root;
        EXPECT_EQ(xml->CreateXmlStorageFromString(text, readOnly, root), sOk);
        return root;
    }

    winapi::Machine machine;
    InterfacePtr<XmlStorageFactory> xml = Make<XmlStorageFactory>();
    InterfacePtr<JsonStorageFactory> json = Make<JsonStorageFactory>();
};

TEST_F(DocumentsTest, ReadsXmlFromOtherPrograms) {
    string16_t text =
        u"<?xml version='1.0'?>\n<list region='EU &amp; US' weight='7'>\n"
        u"  <!-- two sites --><site url='a'>text</site>\n  <site url='b'/>\n</list>";
    const auto root = OpenXml(text, true);
    EXPECT_EQ(Get(*root, "region"), u"EU & US");
    std::uint32_t weight = 0;
    variant_t target = variant_t::Ref(weight);
    EXPECT_EQ(root->GetValue("weight", target), sOk);
    EXPECT_EQ(weight, 7);
    EXPECT_EQ(Get(*Child(*root, 0), ""), u"text");
    EXPECT_EQ(Get(*Child(*root, 1), "url"), u"b");
    EXPECT_EQ(Get(*Child(*root, 1), ""), u"");
    EXPECT_EQ(root->Flush(), eProhibited);
}

TEST_F(DocumentsTest, PreservesNamesTypesAndOrderInXml) {
    string16_t text = u"<Config/>";
    const auto root = OpenXml(text);
    InterfacePtr<IStorage> node;
    for (const char* id : {"first", "second"}) {
        EXPECT_EQ(root->AppendNode("Agreement", node), sOk);
        EXPECT_EQ(node->SetValue("id", id), sOk);
    }
    const char* const names[] = {"", "8F", "_x0041_", "_", "a b", "_.type"};
    for (const char* name : names) EXPECT_EQ(node->SetValue(name, variant_t::Bytes{1, 0xFF}), sOk);
    EXPECT_EQ(node->SetValue("accepted", true), sOk);
    EXPECT_EQ(node->SetValue("path", u"C:\\a\n<b>"), sOk);
    EXPECT_EQ(root->Flush(), sOk);

    const auto again = OpenXml(text);
    EXPECT_EQ(Get(*Child(*again, 0), "id"), "first");
    node = Child(*again, 1);
    EXPECT_EQ(Get(*node, "id"), "second");
    for (const char* name : names) EXPECT_EQ(Get(*node, name), (variant_t::Bytes{1, 0xFF})) << name;
    EXPECT_EQ(Get(*node, "accepted").type(), VariantType::Bool);
    EXPECT_EQ(Get(*node, "path"), u"C:\\a\n<b>");
}

TEST_F(DocumentsTest, WritesJsonMembersInOrder) {
    string8_t text;
    const auto io = CreateIOFromBuffer(text);
    InterfacePtr<IStorage> root, list, element;
    ASSERT_EQ(json->CreateJsonStorage(io.get(), false, root), sOk);
    EXPECT_EQ(root->SetValue("a", 1), sOk);
    EXPECT_EQ(root->AppendNode("list", list), sOk);
    EXPECT_EQ(list.As<IStorageList>()->MakeList(), sOk);
    EXPECT_EQ(root->SetValue("b", u"\"\u00FC\"\n"), sOk);
    EXPECT_EQ(root->Flush(), sOk);
    EXPECT_EQ(text, R"({"a":1,"list":[],"b":"\"ü\"\u000a"})");
    EXPECT_EQ(list->AppendNode("", element), sOk);
    EXPECT_EQ(element->SetValue("", false), sOk);
    EXPECT_EQ(list->AppendNode("", element), sOk);
    EXPECT_EQ(root->Flush(), sOk);
    EXPECT_EQ(text, R"({"a":1,"list":[false,{}],"b":"\"ü\"\u000a"})");
}

TEST_F(DocumentsTest, ReplacesUnpairedSurrogatesInJson) {
    string8_t text;
    InterfacePtr<IStorage> root;
    ASSERT_EQ(json->CreateJsonStorage(CreateIOFromBuffer(text).get(), false, root), sOk);
    EXPECT_EQ(root->SetValue("\xED\xB0\x80", u"\xD800 \uD7FF\U0001F600"), sOk);
    EXPECT_EQ(root->Flush(), sOk);
    EXPECT_EQ(text, "{\"\uFFFD\":\"\uFFFD \uD7FF\U0001F600\"}");
}

TEST_F(DocumentsTest, ReadsJsonFromOtherPrograms) {
    const auto io = CreateIOFromCopy(
        " {\"n\" : -5, \"big\":18446744073709551615, \"x\": 1e2,\n\"t\":\"\\uD83D\\uDE00\\/\","
        "\"none\":null, \"list\":[[1], {}]} ");
    InterfacePtr<IStorage> root, list;
    ASSERT_EQ(json->OpenJsonStorage(io.get(), true, root), sOk);
    EXPECT_EQ(Get(*root, "n"), -5);
    EXPECT_EQ(Get(*root, "big"), ~std::uint64_t{0});
    EXPECT_EQ(Get(*root, "x"), 100.0);
    EXPECT_EQ(Get(*root, "t"), u"\xD83D\xDE00/");
    EXPECT_EQ(Get(*root, "none").type(), VariantType::Null);
    EXPECT_EQ(root->GetNode("list", list), sOk);
    EXPECT_EQ(Get(*Child(*Child(*list, 0), 0), ""), 1);
    EXPECT_EQ(list.As<IStorageList>()->IsList(), sOk);
}

TEST_F(DocumentsTest, RejectsInvalidJsonAndXml) {
    InterfacePtr<IStorage> root;
    using namespace std::string_view_literals;
    const auto read = [&](std::string_view text) {
        return json->OpenJsonStorage(CreateIOFromCopy(text).get(), true, root);
    };
    constexpr std::string_view kInvalid[] = {
        "",           "{",           R"({"a":})", R"({"a":1,})", "{} x",          R"({"a" 1})",   R"(["\x"])",
        "[\"\xFF\"]", R"(["\u12"])", R"(["a)",    "[NaN]",       "[-Inf]",        "[Infinity]",   "[012]",
        "[1.]",       "[.5]",        "[1e999]",   "[\"a\tb\"]",  R"(["\uD800"])", "{\"\xFF\":1}", "1\0"sv};
    for (const std::string_view text : kInvalid) EXPECT_EQ(read(text), eInvalidArgument) << text;
    EXPECT_EQ(read(std::string(100000, '[')), eOutOfRange);
    std::string elements;
    for (int i = 0; i < 100000; ++i) elements += "<a>";
    for (const std::string_view text : {"x", "<a>", "<a b=1/>", "<a/><b/>", "<a>\xFF</a>", elements.c_str()})
        EXPECT_EQ(xml->CreateXmlStorageFromIO(CreateIOFromCopy(text).get(), true, root), eInvalidArgument)
            << text.substr(0, 20);
}

TEST_F(DocumentsTest, CreatesAMissingXmlFileUnlessReadOnly) {
    InterfacePtr<IStorage> root;
    EXPECT_EQ(xml->CreateXmlStorageFromFile(u"C:\\new.xml", true, root), eFileNotFound);
    ASSERT_EQ(xml->CreateXmlStorageFromFile(u"C:\\new.xml", false, root), sOk);
    EXPECT_EQ(root->SetValue("a", u"1"), sOk);
    EXPECT_EQ(root->Flush(), sOk);
    EXPECT_EQ(machine.files().Read(u"C:\\new.xml"),
              "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<root a=\"1\"/>");
}

TEST_F(DocumentsTest, ReadsUpdatableSettingsFromPlainAndPackedFiles) {
    const auto source = Make<UpdatableSettingsSource>(u"C:\\tuned.xml");
    InterfacePtr<IStorage> root, settings;
    EXPECT_EQ(source->GetSettings(root), sOk);
    EXPECT_EQ(root->GetNode("Settings", settings), sOk);
    const std::string tuned = "<Settings><Block timeout='5'/></Settings>";
    for (const std::string& content : {tuned, Pack(tuned)}) {
        machine.files().Write(u"C:\\tuned.xml", content);
        EXPECT_EQ(source->GetSettings(root), sOk);
        EXPECT_EQ(root->GetNode("Settings", settings), sOk);
        EXPECT_EQ(Get(*Child(*settings, 0), "timeout"), u"5");
    }
}

}  // namespace
}  // namespace host
