#include "static_content.h"

#include "bl/ipm/containers.h"
#include "host/framework/documents.h"
#include "internals.h"
#include "layout.h"
#include "templates.h"
#include "testing/logic_test.h"
#include "tuva/text.h"
#include "winapi/machine/cabinet.h"
#include "winapi/machine/files.h"

namespace bl::ipm {

extern const product_platform::LogicRegistryRecord kStaticContentHolder;

namespace {

using namespace testing;
using tuva::InterfacePtr;
using tuva::sOk;

constexpr char kId[] = "00112233-4455-6677-8899-AABBCCDDEE";

std::string Record(const std::string& id, const std::string& filter = "") {
    const auto type = std::to_string(static_cast<std::uint32_t>(::ipm::UiPage::kSerId));
    return R"({"filter":")" + filter + R"(","content":{"type":)" + type + R"(,"value":{"contentId":")" + id +
           R"("}}})";
}
// Returns a file with these items, given by the last two digits of their IDs.
std::string File(std::initializer_list<const char*> items) {
    std::string list;
    for (const char* item : items) list += (list.empty() ? "" : ",") + Record(std::string(kId) + item);
    return R"({"contents":[)" + list + "]}";
}

struct StaticContentTest : vesp::LogicTest {
    StaticContentTest() {
        environment->Set(u"DataFolder", u"C:\\Root\\Data");
        environment->Set(u"Localization", u"en-US");
        const auto types =
            tuva::Make<host::MetaInfoProvider>(std::vector{&tuva::DescriptorOf<::ipm::UiPage>()});
        Put<tuva::IStorageSerializer2>(tuva::Make<host::Serializer>(types));
        Put<tuva::IJsonStorageFactory2>(tuva::Make<host::JsonStorageFactory>());
        Register(kStaticContentHolder);
    }
    void Pack(std::vector<winapi::CabinetFile> files) {
        for (auto& file : files) file.name.insert(0, "\\Data\\ipm\\default\\loc\\");
        machine.files().Write(u"C:\\Root\\Data\\ipm\\ipm.cab", MakeCabinet(files));
    }
    void Unpack(std::u16string_view name, std::string_view content) {
        machine.files().Write(std::u16string(u"C:\\Root\\Data\\ipm\\default\\loc\\").append(name), content);
    }
    // Returns the items offered to the engine, as "01 02[FILTER] ".
    std::string Load() {
        Get<IStaticContentLoader>()->LoadStaticContent();
        const auto holder = Get<ipm_pdk::IStaticContentHolder>();
        tuva::vector_t<ipm_pdk::StaticContentDescriptor> descriptors;
        EXPECT_EQ(holder->GetDescriptors(descriptors), sOk);
        std::string offered;
        InterfacePtr<ipm_pdk::IContent> item;
        for (const auto& descriptor : descriptors) {
            EXPECT_EQ(descriptor.contentTypeId, ::ipm::UiPage::kSerId);
            tuva::Guid id{};
            tuva::Check(holder->GetContent(descriptor.index, item));
            tuva::Check(item->GetId(id));
            offered += std::string(tuva::FormatGuid(id)).substr(34) +
                       (descriptor.filter.empty() ? "" : "[" + std::string(descriptor.filter) + "]") + " ";
        }
        EXPECT_EQ(holder->GetContent(static_cast<std::uint32_t>(descriptors.size()), item),
                  tuva::eOutOfRange);
        return offered;
    }
    std::string LoadAnew() {
        Restart();
        return Load();
    }
};

TEST_F(StaticContentTest, ChoosesTheBestLocaleAtEachStart) {
    Pack({{"zh-Hant\\a.cnt", File({"01"})},
          {"zh\\a.CNT", File({"02"})},
          {"neutral\\a.cnt", File({"03"})},
          {"EN-US\\a.cnt", File({"04"})},
          {"fr\\x.txt", ""}});
    Unpack(u"fr\\a.cnt", File({"05"}));
    EXPECT_EQ(Load(), "03 ");
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"zh-Hant-TW", "01 "}, {u"zh-TW", "02 "}, {u"fr-FR", "03 "}, {u"", "03 "}};
    for (const auto& [locale, offered] : cases) {
        environment->Set(u"Localization", locale);
        EXPECT_EQ(LoadAnew(), offered);
    }
    environment->Set(u"Localization", u"zh");
    EXPECT_EQ(IpmLayout(*locator).DefaultCabContentLocaleDirectory(), u"\\Data\\ipm\\default\\loc\\neutral");
    Restart();
    EXPECT_EQ(IpmLayout(*locator).DefaultCabContentLocaleDirectory(), u"\\Data\\ipm\\default\\loc\\zh");
}

TEST_F(StaticContentTest, LoadsOneLocationAndSkipsBadFiles) {
    const std::string empty = R"({"filter":"none"})",
                      filtered = Record(std::string(kId) + "03", "a=1\\r\\n\\t&b=2");
    Pack({{"en\\sub\\2.cnt", File({"01"})},
          {"en\\short.cnt", "{}  "},
          {"en\\bad.cnt", "no JSON"},
          {"en\\type.cnt", R"({"contents":[{"content":{"type":1,"value":{}}}]})"},
          {"en\\1.cnt",
           R"({"contents":[)" + Record(std::string(kId) + "02") + "," + empty + "," + filtered + "]}"},
          {"english\\1.cnt", File({"04"})}});
    Unpack(u"en\\b.cnt", File({"12"}));
    Unpack(u"en\\B\\c.cnt", File({"11"}));
    Unpack(u"en\\a.txt", File({"13"}));
    EXPECT_EQ(Load(), "01 02 03[a=1&b=2] ");
    environment->Set(u"IpmDefaultContentUseUnpackedFirst", u"1");
    EXPECT_EQ(LoadAnew(), "11 12 ");
    environment->Set(u"IpmDefaultContentUseUnpackedFirst", u"2");

    Pack({{"en\\a.cnt", "rubbish"}});  // unreadable, but the folder still isn't used
    EXPECT_EQ(LoadAnew(), "");
    machine.files().Write(u"C:\\Root\\Data\\ipm\\ipm.cab", "rubbish");
    EXPECT_EQ(LoadAnew(), "11 12 ");
    EXPECT_THAT(
        Traces(),
        HasSubstr("Content files extract error: Cabinet error - native code: 0, FDI code: 2(Not a cabinet)"));
}

TEST_F(StaticContentTest, LoadsNothingWithoutAMatchingLocale) {
    Pack({{"de\\a.cnt", File({"01"})}});
    machine.files().Write(u"C:\\a.cnt", File({"02"}));
    EXPECT_EQ(Load(), "");
    EXPECT_THAT(Traces(), HasSubstr("Appropriate locale not found"));
}

TEST_F(StaticContentTest, RetriesAfterAFailure) {
    Pack({{"en\\a.cnt", File({"01", "xx"})}});
    EXPECT_THROW(Load(), std::exception);
    Pack({{"en\\a.cnt", File({"01"})}});
    EXPECT_EQ(Load(), "01 ");

    Restart();
    machine.Fail("LoadLibraryW", {.error = 126, .about = "cabinet.dll"});
    EXPECT_THROW(IpmLayout{*locator}, std::exception);
    EXPECT_EQ(IpmLayout(*locator).DefaultContentLocaleDirectory(), u"C:\\Root\\Data\\ipm\\default\\loc\\en");
}

TEST(WildcardMaskTest, MatchesSeparatorsOnlyWithTwoStars) {
    const struct {
        std::u16string_view name, mask;
        bool matches;
    } cases[] = {
        {u"\\a\\b\\c.cnt", u"**\\a\\**", true},
        {u"x/A/c", u"**\\a\\**", true},
        {u"\\ab\\c", u"**\\a\\**", false},
        {u"\\a\\b", u"\\*\\b", true},
        {u"\\a\\x\\b", u"\\*\\b", false},
        {u"\\a\\x\\b", u"\\***\\b", true},
        {u"ab", u"a?", true},
        {u"a\\", u"a?", false},
        {u"a", u"a?", false},
        {u"a", u"a*", true},
        {u"", u"", true},
        {u"a", u"", false},
    };
    for (const auto& [name, mask, matches] : cases)
        EXPECT_EQ(WildcardMask(name, mask), matches)
            << tuva::text::Utf16ToUtf8(name) << " " << tuva::text::Utf16ToUtf8(mask);

    std::u16string stars;
    for (int star = 0; star < 100; ++star) stars += u"**a";
    EXPECT_FALSE(WildcardMask(std::u16string(255, u'a'), stars + u"b"));
}

// --- Templates

struct TemplatesTest : StaticContentTest {
    TemplatesTest() {
        machine.files().Write(
            u"C:\\Root\\Data\\ipm\\default\\template\\templates.json",
            R"({"Contents": [{"other": {}}, {"promo": {"n": 1}, "a": {"b": {"c": "d"}}}, {"promo": {"n": 2}}]})");
        machine.files().Write(u"C:\\Root\\Data\\ipm\\default\\template\\template.htm", "<html>");
    }
    std::string Read(std::u16string_view name) {
        return machine.files().Read(std::u16string(u"C:\\Root\\Data\\ipm\\default\\").append(name));
    }
    tuva::result_t Create(std::u16string_view page) {
        return builder->CreateTemplates(std::u16string(u"C:/Root/Data/IPM/Default/loc/").append(page));
    }

    std::optional<DefaultContentTemplateBuilder> builder{*locator};
};

TEST_F(TemplatesTest, CreatesAPageFromItsTemplate) {
    EXPECT_EQ(Create(u"de/html/promo.html"), sOk);
    EXPECT_EQ(Read(u"template\\promo.json"), "{\n    \"n\": \"1\"\n}\n");
    EXPECT_EQ(Read(u"loc\\de\\html\\promo.html"), "<html>");
    EXPECT_EQ(Create(u"de\\html\\a.b.html"), sOk);
    EXPECT_EQ(Read(u"template\\a.b.json"), "{\n    \"c\": \"d\"\n}\n");
    // After a restart, the files already exist.
    builder.emplace(*locator);
    EXPECT_EQ(Create(u"de/html/promo.html"), sOk);
    EXPECT_THAT(Traces(), AllOf(HasSubstr("Json already exists"), HasSubstr("Html already exists"),
                                Not(HasSubstr("Already created"))));
    EXPECT_EQ(Create(u"de/html/promo.html"), sOk);
    EXPECT_THAT(Traces(), HasSubstr("Already created"));
}

TEST_F(TemplatesTest, CreatesNoPageWithoutATemplate) {
    for (const char16_t* page : {u"de/html/missing.html", u"de/html/", u"../html/promo.html"})
        EXPECT_EQ(Create(page), tuva::sFalse);
    EXPECT_EQ(builder->CreateTemplates(u"C:/elsewhere/html/promo.html"), tuva::sFalse);
    EXPECT_EQ(Read(u"loc\\de\\html\\missing.html"), "");
    machine.Fail("WriteFile", {.error = 112});
    EXPECT_EQ(Create(u"de/html/promo.html"), tuva::sFalse);
    EXPECT_EQ(Create(u"de/html/promo.html"), sOk);
}

}  // namespace
}  // namespace bl::ipm
