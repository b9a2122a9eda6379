/*
 * Checks how ComponentFile finds and unpacks a file in the load modes used here, and which result
 * and trace a failure leaves. The fixture fills a simulated disk with packed files, and Load opens
 * one by name, storage and mode and reads it into the shared content. The last test asks a storage
 * directly, to show that item names can't lead out of its folder.
 */
#include "bl/updater/component_file.h"

#include "host/framework/bases_storage.h"
#include "host/framework/packed_io.h"
#include "testing/logic_test.h"
#include "winapi/machine/files.h"

namespace product_platform::updatable_component {
namespace {

using namespace tuva;
using ::testing::HasSubstr;
using ::testing::Not;

struct ComponentFileTest : vesp::LogicTest {
    ComponentFileTest() {
        environment->Set(u"Data", u"C:\\Data");
        environment->Set(u"Bases", u"C:\\Bases");
        locator->AddAll(storages);
        locator->AddAll(Make<host::PackedIOFactory>());
        machine.files().Write(u"C:\\Bases\\Cfg\\a", host::Pack("first"));
        machine.files().Write(u"C:\\Bases\\Cfg\\b", host::Pack("second"));
        machine.files().Write(u"C:\\Data\\c", host::Pack("third"));
        // Keeps 15 characters of the packed data, so the file is found but unpacking ends too
        // early.
        machine.files().Write(u"C:\\Data\\cut", host::Pack("fourth").substr(0, 15));
    }

    // Runs inside Guarded so that an exception comes back as a result code the tests can compare.
    result_t Load(std::u16string_view name, std::u16string_view storage, LoadMode mode) {
        return Guarded(tracer.get(), [&] {
            return ReadAll(*ComponentFile(*locator, name, storage, mode).GetIO(), content);
        });
    }

    const InterfacePtr<host::BasesStorages> storages = Make<host::BasesStorages>(environment);
    string8_t content;
};

TEST_F(ComponentFileTest, UnpacksFilesFromEachLocation) {
    EXPECT_EQ(Load(u"b", u"Cfg", LoadMode::BasesStorage), sOk);
    EXPECT_EQ(content, "second");
    // Both items are listed, but a must not be read on the way to b.
    EXPECT_THAT(Traces(), ::testing::AllOf(HasSubstr(" GetItems: found 2 items"), HasSubstr("Item: a"),
                                           HasSubstr("reading for item: b"), Not(HasSubstr("for item: a"))));
    EXPECT_EQ(Load(u"c", u"", LoadMode::FileSystemStorage), sOk);
    EXPECT_EQ(content, "third");
    // This mode takes a path with environment variables and no storage name.
    EXPECT_EQ(Load(u"%Bases%\\Cfg\\a", u"", LoadMode::SqueezedFile), sOk);
    EXPECT_EQ(content, "first");
}

TEST_F(ComponentFileTest, ReportsWhyAFileCannotBeOpened) {
    // An empty text matches whatever was traced, so those rows check the result alone. The other
    // texts differ from one another, so a row can't pass on a trace left by an earlier one.
    const struct {
        std::u16string_view name, storage;
        LoadMode mode;
        result_t result;
        const char* text;
    } cases[] = {
        {u"", u"", LoadMode::SqueezedFile, eUnexpected, "Base file path is empty"},
        {u"%Data%\\x", u"", LoadMode::SqueezedFile, eNotFound, "Base file C:\\Data\\x not found"},
        {u"%Data%\\cut", u"", LoadMode::SqueezedFile, eInvalidSize,
         "Can't unsqueeze base file C:\\Data\\cut"},
        {u"cut", u"", LoadMode::FileSystemStorage, eInvalidSize, "Read is ended for item: cut"},
        {u"c", u"Cfg", LoadMode::BasesStorage, eExceptionHasNoResultCode, "The storage has no item c"},
        {u"a", u"Other", LoadMode::BasesStorage, ePathNotFound, ""},
        {u"c", u"..\\Data", LoadMode::BasesStorage, eInvalidArgument, ""},
    };
    for (const auto& [name, storage, mode, result, text] : cases) {
        EXPECT_EQ(Load(name, storage, mode), result) << text;
        EXPECT_THAT(Traces(), HasSubstr(text));
    }
}

TEST_F(ComponentFileTest, RejectsItemNamesOutsideTheStorage) {
    InterfacePtr<IItemStorage> storage;
    ASSERT_EQ(storages->OpenStorage(u"C:\\Bases", storage), sOk);
    InterfacePtr<IIO> item;
    // The first two names lead to files that exist, so a lookup that followed the separators would
    // succeed instead of refusing them.
    for (const char16_t* name : {u"Cfg\\a", u"../Data/c", u"C:c", u"..", u""})
        EXPECT_EQ(storage->OpenItem(name, item), eInvalidArgument);
}

}  // namespace
}  // namespace product_platform::updatable_component
