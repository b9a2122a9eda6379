#include "host/framework/packed_io.h"

#include "testing/machine_fixture.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace tuva;
using PackedIOTest = MachineFixture;

TEST_F(PackedIOTest, UnpacksCompleteFilesAndPassesOnPlainData) {
    const std::string large(100'000, 'a'), packed = Pack(large);
    std::string changed = packed;
    changed[changed.size() - 6] ^= 1;  // damages the checksum
    const struct {
        std::string file, content;
        result_t result = sOk;
    } cases[] = {{packed, large},
                 {Pack("a") + Pack("b"), "ab"},
                 {"plain", "plain"},
                 {"", ""},
                 {packed.substr(0, packed.size() - 1), "", Result(0x8000005C)},
                 {packed + "rest", "", Result(0x8000005C)},
                 {changed, "", Result(0x8000005C)}};
    const auto factory = Make<PackedIOFactory>();
    InterfacePtr<IIO> io;
    for (const auto& [file, content, result] : cases) {
        machine.files().Write(u"C:\\a.xms", file);
        ASSERT_EQ(factory->OpenPackedFile(u"C:\\a.xms", io), result);
        if (Failed(result)) continue;
        string8_t read;
        EXPECT_TRUE(Failed(WriteAll(*io, "x")));
        EXPECT_EQ(ReadAll(*io, read), sOk);
        EXPECT_EQ(std::string_view(read), content);
    }
    for (const auto* missing : {u"C:\\b.xms", u"C:\\none\\b.xms"})
        EXPECT_EQ(factory->OpenPackedFile(missing, io), Result(0x80010102));
}

TEST_F(PackedIOTest, RejectsDataThatUnpacksBeyondTheSizeLimit) {
    const std::string megabyte = Pack(std::string(1 << 20, '\0'));
    std::string bomb;
    for (int i = 0; i <= 256; ++i) bomb += megabyte;
    InterfacePtr<IIO> io;
    EXPECT_EQ(Make<PackedIOFactory>()->Unpack(CreateIOFromCopy(bomb).get(), io), eFileIsTooBig);
}

}  // namespace
}  // namespace host
