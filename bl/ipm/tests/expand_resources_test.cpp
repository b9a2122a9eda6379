/*
 * Checks how references to resources inside content items are turned into file URLs, and how the
 * shipped cabinet is unpacked. Decorated hands an item to the fake engine, requests it through the
 * service and returns the changed copy; Expand does this for a single reference. The files exist
 * only in the simulated machine, so the fixture has to write those that a reference should find.
 * Requesting content also triggers the unpacking, which is why the last test calls Expand and
 * ignores its result.
 */
#include "ipm_fixture.h"
#include "winapi/machine/cabinet.h"
#include "winapi/machine/files.h"

namespace bl::ipm {
namespace {

using namespace testing;

// Has one field that is expanded and one that isn't, so a test can give both the same value and
// see the difference.
struct Picture {
    tuva::string16_t imageUri, text;
    TUVA_RECORD(Picture, 0x11111112, imageUri, text)
};
// Holds references in several shapes: plain, optional, in a list, in nested records and in a
// structure whose type is known only at run time.
struct Offer {
    tuva::string8_t contentId;
    bool disableShow = false;
    tuva::string16_t contentUri;
    std::optional<tuva::string16_t> iconUri;
    tuva::vector_t<tuva::string16_t> extraMarketingImageList;
    tuva::vector_t<Picture> pictures;
    tuva::any_struct_t more;
    TUVA_RECORD(Offer, 0x11111111, contentId, disableShow, contentUri, iconUri, extraMarketingImageList,
                pictures, more)
};
struct PageOfTemplate {
    tuva::string8_t contentId;
    bool disableShow = false;
    tuva::string16_t contentUri;
    TUVA_RECORD(PageOfTemplate, 0x68CACCE9, contentId, disableShow, contentUri)
};

struct ExpandResourcesTest : IpmFixture {
    ExpandResourcesTest() {
        // Differs from DataFolder, which the base fixture sets to C:\Data. The cabinet is read
        // from there, while its files are unpacked below C:\Root.
        environment->Set(u"DataRoot", u"C:\\Root");
        // The locales overlap on purpose, such as "zh" and "zh-Hant", to show which one is
        // preferred. The last entry makes de\page a folder.
        for (const char16_t* file : {u"en\\img.png", u"en-US-brand\\img.png", u"zh\\img.png",
                                     u"zh-Hant\\img.png", u"neutral\\img.png", u"de\\page\\x"})
            machine.files().Write(std::u16string(u"C:\\cache\\loc\\") + file, "x");
    }
    template <class Content>
    Content Decorated(const Content& content, const tuva::LocalePair& locale = {"en-US", ""}) {
        // Replaces the engine's contents on each call. C:\cache is the folder against which
        // relative references are resolved.
        engine->contents = {tuva::Make<EngineItem>(content, u"C:\\cache")};
        InterfacePtr<IContentArray> contents;
        InterfacePtr<IContent> item;
        tuva::any_struct_t decorated;
        tuva::Check(Service()->GetCustomizableContent(Content::kSerId, &locale, contents));
        tuva::Check(contents->GetItem(0, item));
        tuva::Check(item->GetContent(decorated));
        return tuva::Cast<Content>(decorated);
    }
    std::string Expand(std::u16string_view value, const tuva::LocalePair& locale = {"en-US", ""}) {
        return std::string(tuva::text::Utf16ToUtf8(
            Decorated(Offer{.contentUri = tuva::string16_t(value)}, locale).contentUri));
    }
    // Each packed file contains its own name, so a test can tell from the data which entry an
    // unpacked file came from.
    void Pack(std::initializer_list<const char*> names) {
        std::vector<winapi::CabinetFile> files;
        for (const char* name : names) files.push_back({name, name});
        machine.files().Write(u"C:\\Data\\ipm\\ipm.cab", MakeCabinet(files));
    }
};

TEST_F(ExpandResourcesTest, ExpandsAReferenceToTheBestLocale) {
    // The star takes the closest locale that has the file: "zh-Hant-TW" finds "zh-Hant" rather
    // than "zh", and "fr" ends at "neutral". If no locale has it, the star stays. A folder gets a
    // backslash at the end. Dots are resolved even for a missing file: in "a\.\..\missing.png" the
    // ".." cancels the "a". An absolute path just gets the prefix, while a value with a scheme and
    // an empty value are unchanged.
    const struct {
        const char16_t* value;
        tuva::LocalePair locale;
        const char* expanded;
    } cases[] = {
        {u"loc/*/img.png", {"en-US", ""}, "file:///C:/cache/loc/en/img.png"},
        {u"loc/*/img.png", {"en-US", "brand"}, "file:///C:/cache/loc/en-US-brand/img.png"},
        {u"loc/*/img.png", {"zh-Hant-TW", ""}, "file:///C:/cache/loc/zh-Hant/img.png"},
        {u"loc/*/img.png", {"fr", ""}, "file:///C:/cache/loc/neutral/img.png"},
        {u"loc\\*\\none.png", {"en", ""}, "file:///C:/cache/loc/*/none.png"},
        {u"loc/*/page", {"de-DE", ""}, "file:///C:/cache/loc/de/page\\"},
        {u"a\\.\\..\\missing.png", {"en", ""}, "file:///C:/cache/missing.png"},
        {u"C:\\a\\b.png", {"en", ""}, "file:///C:\\a\\b.png"},
        {u"file:///loc/*", {"en", ""}, "file:///loc/*"},
        {u"", {"en", ""}, ""},
    };
    for (const auto& [value, locale, expanded] : cases) EXPECT_EQ(Expand(value, locale), expanded);
}

TEST_F(ExpandResourcesTest, ExpandsEveryReferenceInAnItem) {
    const Offer offer = Decorated(Offer{.iconUri = u"a",
                                        .extraMarketingImageList = {u"b", u"c"},
                                        .pictures = {{u"d", u"d"}},
                                        .more = tuva::any_struct_t(Picture{u"e", u"e"})});
    EXPECT_EQ(offer.iconUri, u"file:///C:/cache/a");
    EXPECT_EQ(offer.extraMarketingImageList.at(1), u"file:///C:/cache/c");
    EXPECT_EQ(offer.pictures.at(0).imageUri, u"file:///C:/cache/d");
    // The same value as in imageUri, but this field isn't a reference and keeps its text.
    EXPECT_EQ(offer.pictures.at(0).text, u"d");
    EXPECT_EQ(tuva::Cast<Picture>(offer.more).imageUri, u"file:///C:/cache/e");
    // No page can be created from a template here, so the item stays unchanged.
    EXPECT_EQ(Decorated(PageOfTemplate{.contentUri = u"loc/*/page"}, {"de", ""}).contentUri, u"loc/*/page");
}

TEST_F(ExpandResourcesTest, UnpacksShippedFilesOnceIntoTheirFolder) {
    // Not a valid cabinet, so the unpacking fails and must not be recorded as done. The call after
    // Pack then tries again.
    machine.files().Write(u"C:\\Data\\ipm\\ipm.cab", "rubbish");
    Expand(u"x");
    EXPECT_NE(Stored<bool>("Ipm", "DefaultContentEnvIsInitialized"), true);

    // Only the first entry should arrive. The second and fourth lie outside "default", the second
    // by way of "..", and the third leaves it with forward slashes. The last two are made to fail
    // below.
    Pack({"\\Data\\ipm\\default\\a\\b", "\\Data\\ipm\\default\\..\\..\\c", "\\Data\\ipm\\default/../d",
          "\\Data\\ipm\\e", "\\Data\\ipm\\default\\f", "\\Data\\ipm\\default\\half"});
    // One file can't be created and the other fails while being written. The second case checks
    // that no partial file is left behind.
    machine.Fail("CreateFileW", {.error = 5, .about = "default\\f"});
    machine.Fail("WriteFile", {.error = 112, .about = "default\\half"});
    Expand(u"x");
    EXPECT_EQ(machine.files().Read(u"C:\\Root\\Data\\ipm\\default\\a\\b"), "\\Data\\ipm\\default\\a\\b");
    for (const char16_t* path : {u"C:\\Root\\Data\\c", u"C:\\Root\\Data\\ipm\\d", u"C:\\Root\\Data\\ipm\\e",
                                 u"C:\\Root\\Data\\ipm\\default\\f", u"C:\\Root\\Data\\ipm\\default\\half"})
        EXPECT_FALSE(machine.files().Exists(path));
    // Two files failed, yet the unpacking as a whole counts as done.
    EXPECT_EQ(Stored<bool>("Ipm", "DefaultContentEnvIsInitialized"), true);

    // The mark is stored and survives the restart, so the new cabinet is not unpacked.
    Restart();
    Pack({"\\Data\\ipm\\default\\g"});
    Expand(u"x");
    EXPECT_FALSE(machine.files().Exists(u"C:\\Root\\Data\\ipm\\default\\g"));
}

}  // namespace
}  // namespace bl::ipm
