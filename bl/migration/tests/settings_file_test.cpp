#include "bl/migration/settings_file.h"

#include "bl/migration/settings_dump.h"
#include "host/framework/documents.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "settings_trees.h"

namespace bl::upgrade {
namespace {

using namespace tuva;
using namespace tuva_settings_operations;

std::span<const std::uint8_t> Bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

struct SettingsFileTest : SettingsTreeTest {
    SettingsFileTest() { locator->Add<IXmlStorageFactory2>(Make<host::XmlStorageFactory>()); }

    result_t Load(const std::string& components, bool removeTolkData) {
        const std::string file = "<r><tuvaSettings/><persistentData>" + components + "</persistentData></r>";
        return LoadTuvaSettings(*locator, Bytes(file), settings, data, removeTolkData);
    }
    // Returns 'y' for each component with data, else 'n'.
    std::string WithData() {
        std::string letters;
        InterfacePtr<IStorage> component, node;
        for (std::uint32_t i = 0; data->GetNode(i, component) == sOk; ++i)
            letters += component->GetNode("data", node) == sOk ? 'y' : 'n';
        return letters;
    }

    InterfacePtr<IStorage> settings, data;
};

TEST_F(SettingsFileTest, RecognizesTheFormatByItsFirstBytes) {
    EXPECT_FALSE(IsTuvaSettingsBlob(Bytes("VXsw")));
    EXPECT_TRUE(IsTuvaSettingsBlob(Bytes("VXsW")));
    EXPECT_THROW(IsTuvaSettingsBlob(Bytes("VXs")), CheckFailedException);
}

TEST_F(SettingsFileTest, LoadsTheOldRegistryOnlyFromBytes) {
    vector_t<std::uint8_t> registry;
    const auto load = [&](std::string_view file) {
        return LoadOstrelSettings(*locator, Bytes(file), registry);
    };
    ASSERT_EQ(load(R"(<r><ostrelSettings data="0102" data.type="bytes"/></r>)"), sOk);
    EXPECT_EQ(load(R"(<r><ostrelSettings data="0304"/></r>)"), eInvalidType);

    std::string deep;
    for (int i = 0; i < 100'000; ++i) deep += "<a>";
    const std::tuple<std::string_view, result_t, std::string> kCases[] = {
        {deep, eInvalidArgument, "xmlStorageFactory->OpenXmlStorage(memoryIo, false, rootStorage.Ref())"},
        {"<r/>", ePathNotFound, "rootStorage->GetNode(OstrelSettingsNodeName, ostrelSettingsStorage.Ref())"},
        {"<r><ostrelSettings/></r>", eFileNotFound,
         "ostrelSettingsStorage->GetValue(OstrelSettingsValueName"}};
    for (const auto& [file, result, expression] : kCases) {
        EXPECT_EQ(load(file), result);
        EXPECT_THAT(tracer->lines().back(), HasSubstr(expression));
    }
    locator->Remove(IXmlStorageFactory2::kIid);
    EXPECT_EQ(load("<r/>"), eNotFound);
    EXPECT_THAT(registry, ElementsAre(1, 2));
}

TEST_F(SettingsFileTest, LoadsFilesWithoutStoredData) {
    EXPECT_EQ(LoadTuvaSettings(*locator, Bytes("<r><persistentData/></r>"), settings, data, true),
              ePathNotFound);
    EXPECT_EQ(LoadTuvaSettings(*locator, Bytes("<r><tuvaSettings/></r>"), settings, data, true), sOk);
    EXPECT_TRUE(settings);
    EXPECT_FALSE(data);
    EXPECT_THAT(tracer->lines().back(),
                HasSubstr("LoadTuvaSettings: failed to load node persistentData, err: "));
}

TEST_F(SettingsFileTest, RemovesPortalCredentialsOnRequest) {
    const std::string agent = R"(<c name="TOLK-agent"><data/></c>)";
    EXPECT_TRUE(Failed(Load(R"(<c name="1" name.type="int32"/>)" + agent, true)));
    EXPECT_EQ(Load(R"(<c name="TOLK-agent"/>)" + agent, true), ePathNotFound);
    EXPECT_FALSE(data);  // would still contain the credentials

    const std::string components = agent + R"(<c name="other"><data/></c>)" + agent + "<c><data/></c>";
    ASSERT_EQ(Load(components, false), sOk);
    EXPECT_EQ(WithData(), "yyyy");
    ASSERT_EQ(Load(components, true), sOk);
    EXPECT_EQ(WithData(), "nyny");
    EXPECT_THAT(tracer->lines().back(), HasSubstr(", skip node #3"));
}

TEST(SettingsDumpTest, WritesALineForEachKeyAndValue) {
    RegistryKey root;
    const std::uint64_t ones = ~0ull;
    root.values = {{u"a", ValueType::UInt32, &ones, 4}, {u"b", ValueType::UInt64, &ones, 8},
                   {u"c", ValueType::Bool32, &ones, 4}, {u"d", ValueType::Bytes, &ones, 8},
                   {u"e", ValueType::UInt64, &ones, 0}, {u"f", ValueType::Narrow, "text", 5}};
    root.Create(u"key").values = {{u"g", u"ä😀"sv},
                                  {u"h", u"\xD800"sv},
                                  {u"i", ValueType::String, u"\xDC00", 2},
                                  {u"j", ost::String(500, u'x')}};
    EXPECT_EQ(std::string(DumpRegistryBytes(Saved(root))),
              "DumpProfilesToString\tDump old ostrel settings\r\n"
              "a =  [T:4] -1\r\nb =  [T:5] 18446744073709551615\r\nc =  [T:6] true\r\nd =  [T:48] \r\n"
              "e =  [T:5] 0\r\nf =  [T:9] text\r\nkey\r\n    g =  [T:10] ä😀\r\n"
              "    h =  [T:10] <tid_WSTRING>\r\n    i =  [T:56] <tid_STRING_OBJ>\r\n    j =  [T:10] " +
                  std::string(127, 'x') + "\r\n");
    EXPECT_THROW(DumpRegistryBytes(Bytes("VXsw")), CheckResultFailedException);
}

TEST(SettingsDumpTest, HidesSecrets) {
    auto settings = std::make_unique<ost::cBLSettings>();
    settings->proxy.password = settings->passwordProtection.passwordHash = u"secret";
    settings->passwordProtection.accounts.emplace_back().passwordSalt = u"secret";
    ost::cProfileEx product;
    product.cfg.runAs.password = u"secret";
    product.cfg.settings = std::move(settings);
    const std::string dump(DumpProfileRecord(product, "Title"));
    EXPECT_THAT(dump, ::testing::Not(HasSubstr("secret")));
    EXPECT_THAT(dump, HasSubstr("passwordHash =  [T:10] {HIDDEN. Non-empty}\r\n"));
    EXPECT_THAT(dump, HasSubstr("passwordSalt =  [T:10] \r\n"));
}

}  // namespace
}  // namespace bl::upgrade
