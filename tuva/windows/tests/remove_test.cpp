#include "tuva/windows/remove.h"

#include <pthread.h>

#include <filesystem>
#include <set>

#include "testing/machine_fixture.h"
#include "winapi/base.h"
#include "winapi/machine/files.h"

namespace tuva::filesystem {
namespace {

struct RemoveTest : MachineFixture {
    RemoveTest() { Build(); }

    void Build() {
        std::filesystem::remove_all(machine.files().NativePath(u"C:\\R"));
        for (const auto* file : {u"a.log", u"sub\\b.log", u"sub\\deep\\c.log", u"other\\d.log"})
            machine.files().Write(std::u16string(u"C:\\R\\") + file, "x");
        machine.files().Write(u"C:\\Outside\\kept.txt", "x");
        machine.files().MakeFolder(u"C:\\R\\empty");
        PutLink(u"C:\\R\\sub\\link");
    }
    void PutLink(const char16_t* link) {
        std::filesystem::create_directory_symlink(machine.files().NativePath(u"C:\\Outside"),
                                                  machine.files().NativePath(link));
    }

    // Returns all names below C:\R.
    std::set<std::string> Left() {
        const auto root = machine.files().NativePath(u"C:\\R");
        std::set<std::string> names;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(root))
            names.insert(entry.path().lexically_relative(root));
        return names;
    }
};

TEST_F(RemoveTest, EmptiesAFolder) {
    EXPECT_EQ(RemoveDirectoryContent(nullptr, u"C:\\R", [](auto) { return true; }), sOk);
    EXPECT_EQ(Left(), std::set<std::string>());
    EXPECT_TRUE(machine.files().Exists(u"C:\\Outside\\kept.txt"));
}

TEST_F(RemoveTest, KeepsRejectedEntriesAndTheirParentFolders) {
    struct Case {
        const char16_t* refused;
        std::set<std::string> left;
    };
    const Case cases[] = {
        {u"C:\\R\\sub\\deep\\c.log", {"sub", "sub/deep", "sub/deep/c.log"}},
        {u"C:\\R\\sub\\link", {"sub", "sub/link"}},
        {u"C:\\R\\sub", {}},  // rejecting a folder doesn't keep its content
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(::testing::PrintToString(std::u16string(test.refused)));
        Build();
        EXPECT_EQ(RemoveDirectoryContent(nullptr, u"C:\\R", [&](auto path) { return path != test.refused; }),
                  sOk);
        EXPECT_EQ(Left(), test.left);
    }
}

TEST_F(RemoveTest, KeepsTheFoldersOfUndeletableFiles) {
    const auto tracer = Make<testing::RecordingTracer>(300);
    machine.Fail("CreateFileW", {.error = winapi::ERROR_SHARING_VIOLATION, .about = "b.log"});
    EXPECT_EQ(RemoveDirectoryContent(tracer.get(), u"C:\\R", [](auto) { return true; }), sOk);
    EXPECT_EQ(Left(), (std::set<std::string>{"sub", "sub/b.log"}));
    EXPECT_EQ(tracer->lines(),
              std::vector<std::string>{"Operation has failed with rc == 0x80010104 (Sharing violation)"});
    EXPECT_EQ(RemoveDirectoryContent(tracer.get(), u"C:\\None", [](auto) { return true; }), ePathNotFound);
}

TEST_F(RemoveTest, RemovesFoldersAndLinksButNotFiles) {
    EXPECT_EQ(RemoveAll(u""), eInvalidArgument);
    EXPECT_EQ(RemoveAll(u"C:\\R\\a.log"), ePathNotFound);
    EXPECT_EQ(RemoveLink(u"C:\\R\\a.log"), eInvalidType);
    EXPECT_EQ(RemoveAll(u"C:\\R\\sub\\link"), sOk);
    EXPECT_TRUE(machine.files().Exists(u"C:\\Outside\\kept.txt"));
    std::filesystem::create_hard_link(machine.files().NativePath(u"C:\\Outside\\kept.txt"),
                                      machine.files().NativePath(u"C:\\R\\sub") / "second name");
    EXPECT_EQ(RemoveAll(u"c:/R/other/../sub/"), sOk);
    EXPECT_EQ(Left(), (std::set<std::string>{"a.log", "empty", "other", "other/d.log"}));
    EXPECT_TRUE(machine.files().Exists(u"C:\\Outside\\kept.txt"));
}

TEST_F(RemoveTest, DeletesNothingBehindALinkThatReplacesTheFolder) {
    machine.files().Write(u"C:\\Outside\\folder\\kept.txt", "x");
    const std::function<result_t()> removals[] = {
        [] { return RemoveAll(u"C:\\R\\sub"); },
        [] { return RemoveDirectoryContent(nullptr, u"C:\\R\\sub", [](auto) { return true; }); },
    };
    for (const auto& remove : removals) {
        Build();
        machine.Before("FindFirstFileExW", [&] {
            std::filesystem::remove_all(machine.files().NativePath(u"C:\\R\\sub"));
            PutLink(u"C:\\R\\sub");
        });
        EXPECT_EQ(remove(), sOk);
        for (const char16_t* kept : {u"C:\\Outside\\kept.txt", u"C:\\Outside\\folder\\kept.txt"})
            EXPECT_TRUE(machine.files().Exists(kept));
    }
}

TEST_F(RemoveTest, ListsNothingBehindALinkThatReplacesASubfolder) {
    machine.Before("NtSetInformationFile", [&] {  // deletes b.log
        std::filesystem::remove_all(machine.files().NativePath(u"C:\\R\\sub\\deep"));
        PutLink(u"C:\\R\\sub\\deep");
    });
    EXPECT_EQ(RemoveAll(u"C:\\R\\sub"), sOk);
    EXPECT_EQ(machine.Calls("FindFirstFileExW"), 1);
    EXPECT_TRUE(machine.files().Exists(u"C:\\Outside\\kept.txt"));
}

TEST_F(RemoveTest, RemovesFoldersThatAreNestedDeeperThanTheStack) {
    std::filesystem::path deepest = machine.files().NativePath(u"C:\\R");
    for (int level = 0; level < 200; ++level) deepest /= "a";
    std::filesystem::create_directories(deepest);
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, 128 << 10);
    pthread_t thread;
    const auto remove = [](void*) -> void* {
        EXPECT_EQ(RemoveAll(u"C:\\R"), sOk);
        return nullptr;
    };
    ASSERT_EQ(pthread_create(&thread, &attributes, remove, nullptr), 0);
    pthread_join(thread, nullptr);
    EXPECT_FALSE(machine.files().Exists(u"C:\\R"));
}

}  // namespace
}  // namespace tuva::filesystem
