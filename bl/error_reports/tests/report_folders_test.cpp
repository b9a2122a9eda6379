/*
 * Checks that the functions for report folders don't follow links out of a folder. The fixture
 * puts a secret file outside the log folder, and the tests point symbolic links, folder links and
 * hard links at it. Opening, deleting and listing must leave the secret untouched, while ordinary
 * files keep working.
 */
#include "report_folders.h"

#include "disk.h"
#include "testing/machine_fixture.h"

namespace bl::error_reports {
namespace {

using testing::ElementsAre;

struct ReportFoldersTest : MachineFixture {
    ReportFoldersTest() {
        Disk().Write(u"C:\\Secret\\s.log", "secret");
        Disk().Write(u"C:\\Logs\\z.LOG", "z");
    }
};

TEST_F(ReportFoldersTest, RefusesToOpenOrDeleteLinks) {
    PutLink(u"C:\\Logs\\link.log", u"C:\\Secret\\s.log");
    PutLink(u"C:\\Logs\\junction", u"C:\\Secret");
    // The file itself is no link here. One of the folders on its path is.
    EXPECT_EQ(DeleteFileWithoutLinks(u"C:\\Logs\\junction\\s.log", tracer.get()), tuva::eAccessDenied);
    PutSecondName(u"C:\\Logs\\hard.log", u"C:\\Secret\\s.log");
    for (const auto* path : {u"C:\\Logs\\link.log", u"C:\\Logs\\junction", u"C:\\Logs\\hard.log"}) {
        EXPECT_EQ(DeleteFileWithoutLinks(path, tracer.get()), tuva::eAccessDenied);
        EXPECT_FALSE(OpenFileForReadWrite(path));
        EXPECT_TRUE(Disk().Exists(path));
    }
    // Forward slashes and a different case still name the same file.
    EXPECT_EQ(DeleteFileWithoutLinks(u"C:/Logs/z.log", tracer.get()), tuva::sOk);
    EXPECT_FALSE(Disk().Exists(u"C:\\Logs\\z.log"));
}

TEST_F(ReportFoldersTest, SkipsLinksAndInaccessibleFoldersWhenListing) {
    for (const auto* path : {u"C:\\Logs\\a\\deep\\1.log", u"C:\\Logs\\b\\2.log", u"C:\\Logs\\b\\2.txt",
                             u"C:\\Logs\\closed\\3.log"})
        Disk().Write(path, "x");
    // A DACL that is present but empty grants access to nobody.
    Disk().SetSecurity(u"C:\\Logs\\closed", {.hasDacl = true});
    PutLink(u"C:\\Logs\\junction", u"C:\\Secret");
    PutLink(u"C:\\Logs\\link.log", u"C:\\Secret\\s.log");

    // The inaccessible subfolder is skipped without an error, but as the starting folder it makes
    // the listing fail below.
    EXPECT_THAT(FindFilesRecursive(u"C:\\Logs", {u"*.etl", u"*.log"}),
                ElementsAre(u"C:\\Logs\\z.LOG", u"C:\\Logs\\b\\2.log", u"C:\\Logs\\a\\deep\\1.log"));
    EXPECT_THAT(FindFiles(u"C:\\Logs", {u"*"}), ElementsAre(u"C:\\Logs\\z.LOG"));
    EXPECT_ANY_THROW(FindFiles(u"C:\\Logs\\closed", {u"*"}));
    EXPECT_ANY_THROW(FindFilesRecursive(u"C:\\Missing", {u"*"}));

    EXPECT_THAT(FindFiles(u"C:\\Logs\\junction", {u"*"}), ElementsAre());
    // Listing a folder that is itself a link returns nothing and removes the link, but not its
    // target.
    EXPECT_FALSE(Disk().Exists(u"C:\\Logs\\junction"));
    EXPECT_TRUE(Disk().Exists(u"C:\\Secret\\s.log"));
}

}  // namespace
}  // namespace bl::error_reports
