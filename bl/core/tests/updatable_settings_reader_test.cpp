/*
 * Checks the settings reader on documents written to the file system of a mock machine: present,
 * missing and malformed values, a packed file, and documents that are absent or have another root.
 * The fixture registers the host's factories and a settings source for the same file that
 * FromFolder opens, so both ways of opening can be compared.
 */
#include "bl/core/updatable_settings_reader.h"

#include "host/framework/documents.h"
#include "host/framework/packed_io.h"
#include "testing/logic_test.h"
#include "tuva/text.h"
#include "winapi/machine/files.h"

namespace product_platform {
namespace {

using Reader = UpdatableSettingsReader;

struct UpdatableSettingsReaderTest : vesp::LogicTest {
    UpdatableSettingsReaderTest() {
        Put<tuva::IXmlStorageFactory2>(tuva::Make<host::XmlStorageFactory>());
        Put<tuva::IPackedIOFactory>(tuva::Make<host::PackedIOFactory>());
        Put<tuva::IUpdatableSettingsSource>(tuva::Make<host::UpdatableSettingsSource>(kFile));
    }
    static constexpr char16_t kFile[] = u"C:\\Data\\csprmz.xms";
};

TEST_F(UpdatableSettingsReaderTest, ReadsValuesAndReportsMissingOnes) {
    machine.files().Write(kFile, R"(<Settings><Block Days="7" Odd="x"><Hours>24</Hours><Bad>many</Bad>
                                    <Codes><Item>5</Item><Item>4294967295</Item></Codes></Block></Settings>)");
    for (const Reader& root : {Reader::FromHost(*locator), Reader::FromFolder(*locator, u"C:\\Data")}) {
        EXPECT_FALSE(root.FindChild("Other"));
        const Reader block = root.GetChild("Block"), codes = block.GetChild("Codes");
        EXPECT_EQ(block.ReadUInt32("Hours", 1), 24);
        // Days is an attribute and Hours a child element, and the same call reads either.
        EXPECT_EQ(block.ReadUInt32("Days", 1), 7);
        EXPECT_EQ(block.ReadUInt32("Missing", 1), 1);
        // The default of 1 replaces only a missing value. Text that is not a number throws.
        EXPECT_THROW(block.ReadUInt32("Bad", 1), tuva::ResultCodeException);
        EXPECT_THROW(block.ReadUInt32("Odd", 1), tuva::ResultCodeException);
        EXPECT_EQ(codes.GetChildCount(), 2);
        EXPECT_EQ(codes.GetChild(1).ReadUInt32(), 0xFFFFFFFF);
        // Indexes start at 0, so with two items 2 is already out of range.
        EXPECT_THROW(codes.GetChild(2), tuva::ResultCodeException);
        EXPECT_EQ(tuva::Guarded(tracer.get(), [&] { block.GetChild("Needed"); }), tuva::eNotFound);
        EXPECT_THAT(Traces(), testing::HasSubstr("Needed at node Settings/Block"));
    }
}

TEST_F(UpdatableSettingsReaderTest, ReadsPackedFiles) {
    constexpr char kPacked[] =
        "\x1f\x8b\x08\x00\x00\x00\x00\x00\x02\x03\xb3\x09\x4e\x2d\x29\xc9\xcc\x4b\x2f\xb6\xb3\x71\xd4\xb7\xb3"
        "\xd1\x87\x73\x01\x97\x5c\xe6\x32\x19\x00\x00\x00";
    // The bytes contain zeros, so the length has to be given. The minus one drops the terminator
    // of the literal.
    machine.files().Write(kFile, std::string_view(kPacked, sizeof(kPacked) - 1));
    EXPECT_TRUE(Reader::FromFolder(*locator, u"C:\\Data").FindChild("A"));
}

TEST_F(UpdatableSettingsReaderTest, RejectsOtherDocuments) {
    EXPECT_FALSE(Reader::FromHost(*locator).FindChild("Block"));  // there are no settings yet
    // Without a file FromFolder throws the error of opening it, while FromHost above returns a
    // reader that finds no children.
    EXPECT_THROW(Reader::FromFolder(*locator, u"C:\\Data"), tuva::CheckResultFailedException);
    machine.files().Write(kFile, "<Other/>");
    // The file can be opened now, but its root has the wrong name, so the type of the exception
    // differs.
    EXPECT_THROW(Reader::FromFolder(*locator, u"C:\\Data"), tuva::CheckFailedException);
    EXPECT_THROW(Reader::FromHost(*locator), tuva::CheckFailedException);
    std::ignore = tuva::Guarded(tracer.get(), [&] { Reader::FromHost(*locator); });
    EXPECT_THAT(Traces(), testing::HasSubstr("have no node Settings. At "));
}

}  // namespace
}  // namespace product_platform
