#include "tuva/windows/protected_folder.h"

#include "testing/machine_fixture.h"
#include "winapi/files.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"

namespace tuva::filesystem {
namespace {

constexpr char16_t kFolder[] = u"C:\\Shared\\Ours", kFile[] = u"C:\\Shared\\Ours\\file";

struct ProtectedFolderTest : MachineFixture {
    // Returns true if the user can write a file at `path`.
    bool PlantAs(const char16_t* user, const char16_t* path) {
        bool done = false;
        machine.accounts().RunAs(user, [&] {
            done = bool(windows::Handle(
                winapi::CreateFileW(path, winapi::GENERIC_WRITE, 0, nullptr, winapi::CREATE_ALWAYS, 0, {})));
        });
        return done;
    }
};

TEST_F(ProtectedFolderTest, ReplacesFoldersThatOthersCanChange) {
    const auto hold = [] { HoldProtectedFolderOf(kFile); };
    winapi::Files& files = machine.files();
    files.MakeFolder(u"C:\\Elsewhere");
    const std::pair<const char*, std::function<void()>> others[] = {
        {"made by a user",
         [&] {
             machine.accounts().RunAs(u"User", [] { winapi::CreateDirectoryW(kFolder, nullptr); });
             EXPECT_TRUE(PlantAs(u"User", kFile));
         }},
        {"owned by a user",
         [&] {
             hold();
             winapi::SecurityInfo his = files.SecurityOf(kFolder);
             his.owner = winapi::kUsers;
             files.SetSecurity(kFolder, his);
         }},
        {"opened to users",
         [&] {
             hold();
             winapi::SecurityInfo open = files.SecurityOf(kFolder);
             open.entries.back().mask = winapi::GENERIC_ALL;
             files.SetSecurity(kFolder, open);
         }},
        {"a link",
         [&] {
             std::filesystem::create_directory_symlink(files.NativePath(u"C:\\Elsewhere"),
                                                       files.NativePath(kFolder));
         }},
        {"a file", [&] { files.Write(kFolder, "x"); }},
    };
    files.MakeFolder(u"C:\\Shared");
    files.SetSecurity(u"C:\\Shared",
                      {.hasDacl = true, .entries = {{true, 3, winapi::GENERIC_ALL, winapi::kEveryone}}});
    for (const auto& [what, make] : others) {
        SCOPED_TRACE(what);
        std::filesystem::remove_all(files.NativePath(kFolder));
        make();
        if (std::filesystem::is_directory(files.NativePath(kFolder))) files.Write(kFile, "planted");
        hold();
        EXPECT_FALSE(files.Exists(kFile));
        EXPECT_FALSE(PlantAs(u"User", kFile));
        files.Write(kFile, "ours");
        hold();
        EXPECT_EQ(files.Read(kFile), "ours");
    }
    EXPECT_TRUE(files.Exists(u"C:\\Elsewhere\\file")) << "a link is removed, not followed";
}

}  // namespace
}  // namespace tuva::filesystem
