#include "tuva/windows/without_links.h"

#include "testing/machine_fixture.h"
#include "winapi/files.h"
#include "winapi/machine/files.h"
#include "winapi/open_files.h"

namespace tuva::filesystem {
namespace {

using WithoutLinksTest = MachineFixture;

TEST_F(WithoutLinksTest, OpensOnlyFilesWithoutLinks) {
    winapi::Files& files = machine.files();
    const std::u16string deep = u"C:\\" + std::u16string(200, u'a') + u"\\" + std::u16string(200, u'b');
    for (const std::u16string& path : {std::u16string(u"C:\\Data\\File"), {u"C:\\Data\\twin"}, deep})
        files.Write(path, "x");
    std::filesystem::create_hard_link(files.NativePath(u"C:\\Data\\twin"), files.NativePath(u"C:\\other"));
    std::filesystem::create_symlink(files.NativePath(u"C:\\Data\\File"), files.NativePath(u"C:\\link"));
    std::filesystem::create_directory_symlink(files.NativePath(u"C:\\Data"),
                                              files.NativePath(u"C:\\junction"));

    const std::pair<std::u16string, result_t> cases[] = {
        {u"c:/data/FILE", sOk},
        {u"\\\\?\\C:\\Data", sOk},
        {u"C:\\", sOk},
        {deep, sOk},
        {u"C:\\none", eFileNotFound},
        {u"C:\\Data\\twin", eAccessDenied},
        {u"C:\\link", eAccessDenied},
        {u"C:\\junction", eAccessDenied},
        {u"C:\\junction\\File", eAccessDenied},
    };
    windows::Handle file;
    for (const auto& [path, result] : cases) {
        EXPECT_EQ(
            OpenFileWithoutLinks(path, winapi::GENERIC_READ, 0, winapi::FILE_FLAG_BACKUP_SEMANTICS, file),
            result)
            << testing::Traced([&](auto& out) { out << path; });
        EXPECT_EQ(bool(file), result == sOk);
    }

    ASSERT_EQ(OpenFileWithoutLinks(u"C:\\Data\\File", winapi::GENERIC_READ, 0, 0, file), sOk);
    EXPECT_EQ(winapi::SetSecurityInfo(file.get(), winapi::SE_FILE_OBJECT, winapi::DACL_SECURITY_INFORMATION,
                                      nullptr, nullptr, nullptr, nullptr),
              winapi::ERROR_ACCESS_DENIED);
}

}  // namespace
}  // namespace tuva::filesystem
