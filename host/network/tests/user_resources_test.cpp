// Tests resources that a user interface requests as its user.
#include "bl/network/user_resources.h"

#include "testing/product/product_test.h"
#include "tuva/text.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"
#include "winapi/files.h"
#include "winapi/http_server.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace product_platform;
using testing::ElementsAre;
using testing::Pair;
using tuva::result_t;
using tuva::sOk;
using tuva::string16_t;

// Adds a second user, Ann, beside the default one, so that tests can check that users are kept
// apart. The helpers act as a given user.
struct UserResourcesTest : ProductTest {
    UserResourcesTest() { machine.accounts().AddUser(u"Ann"); }

    string16_t SidOf(std::u16string_view user) {
        return tuva::text::Cast<string16_t>(machine.accounts().Find(user)->sid);
    }
    string16_t FolderOf(std::u16string_view user) { return webView + u"\\Common\\" + SidOf(user); }

    // Asks for the folder as `user`, and checks each time that a failure leaves the path empty and
    // a success gives that user's own folder.
    result_t AskForFolder(std::u16string_view user) {
        // Fetched before the change of user, so that only the request itself runs as `user`.
        const auto protection = Get<IWebViewProtection>();
        result_t result = sOk;
        string16_t path;
        machine.accounts().RunAs(user, [&] { result = protection->GetWebViewFolder(path); });
        EXPECT_TRUE(path == (Succeeded(result) ? FolderOf(user) : u""));
        return result;
    }
    // Creates the file if it is missing, so a positive answer leaves the file behind. Tests use
    // this to put content into a folder.
    bool MayWrite(std::u16string_view user, const string16_t& path) {
        using namespace tuva::filesystem;
        bool may = false;
        machine.accounts().RunAs(user, [&] {
            tuva::windows::Handle file;
            may = Succeeded(OpenFile(path, kWrite, Disposition::OpenAlways, file));
        });
        return may;
    }
    void Link(const string16_t& path, std::u16string_view target) {
        const auto native = files.NativePath(path);
        // Removes an earlier link itself, not what it points to, so `Link` can be repeated on one
        // path.
        std::filesystem::remove_all(native);
        std::filesystem::create_directories(native.parent_path());
        std::filesystem::create_directory_symlink(files.NativePath(target), native);
    }

    winapi::Files& files = machine.files();
    const string16_t webView = u"C:\\ProgramData\\NorvaneLab\\WebView";
};

// Each user gets an emptied folder that the other cannot write to, and it lasts until that user's
// interface or the product ends.
TEST_F(UserResourcesTest, CreatesAPrivateWebViewFolderForEachUser) {
    const string16_t mine = FolderOf(u"User"), hers = FolderOf(u"Ann");
    // Both places are occupied before the start, one by a folder with content and one by a plain
    // file. Neither may prevent or survive the creation.
    files.Write(mine + u"\\old\\planted", "x");
    files.Write(hers, "a file in its place");
    Start();
    string16_t path;
    // Called without a user's identity, so there is no user to give a folder to.
    EXPECT_EQ(Get<IWebViewProtection>()->GetWebViewFolder(path), tuva::eNotFound);
    // The injected error hits one call. A folder that cannot be protected must not be handed out,
    // and the next request succeeds.
    machine.Fail("SetSecurityInfo", {.error = 5});
    EXPECT_EQ(AskForFolder(u"User"), tuva::eAccessDenied);
    ASSERT_EQ(AskForFolder(u"User"), sOk);
    ASSERT_EQ(AskForFolder(u"Ann"), sOk);
    EXPECT_FALSE(files.Exists(mine + u"\\old"));

    const winapi::SecurityInfo security = files.SecurityOf(hers);
    const auto all = [](std::string sid) { return winapi::AccessEntry{true, 3, 0x10000000, sid}; };
    // The folder inherits no permissions from its parent, so the three entries below are the
    // complete list.
    EXPECT_TRUE(security.isProtected);
    EXPECT_THAT(security.entries, ElementsAre(all(winapi::kLocalSystem), all(winapi::kAdministrators),
                                              all(machine.accounts().Find(u"Ann")->sid)));
    EXPECT_TRUE(MayWrite(u"User", mine + u"\\cookies") && MayWrite(u"Ann", hers + u"\\cookies"));
    // Ann can neither open the existing file nor create a new one, and the user cannot open hers.
    EXPECT_FALSE(MayWrite(u"Ann", mine + u"\\cookies") || MayWrite(u"Ann", mine + u"\\new") ||
                 MayWrite(u"User", hers + u"\\cookies"));
    // A repeated request while the interface runs keeps the content; only the first one empties
    // the folder.
    EXPECT_EQ(AskForFolder(u"User"), sOk);
    EXPECT_TRUE(files.Exists(mine + u"\\cookies"));

    // Ends the default user's interface only, so Ann's folder stays until the product stops.
    Run("ui off");
    EXPECT_FALSE(files.Exists(mine));
    EXPECT_TRUE(files.Exists(hers + u"\\cookies"));
    Stop();
    EXPECT_FALSE(files.Exists(hers));
}

// A folder that cannot be emptied because a file is open is accepted only if it belongs to the
// requesting user.
TEST_F(UserResourcesTest, ReusesAFolderInUseUnlessAnotherUserOwnsIt) {
    Start();
    const string16_t his = FolderOf(u"User");
    // Creates the user's folder as `user` and returns an open file in it. Sharing mode 0 keeps
    // others from opening or deleting the file while the handle lives.
    const auto keepOpen = [&](std::u16string_view user) {
        tuva::windows::Handle file;
        machine.accounts().RunAs(user, [&] {
            EXPECT_EQ(tuva::filesystem::CreateDirectories(his), sOk);
            file = tuva::windows::Handle(winapi::CreateFileW((his + u"\\x").c_str(), winapi::GENERIC_WRITE, 0,
                                                             nullptr, winapi::CREATE_NEW, 0, {}));
        });
        EXPECT_TRUE(file);
        return file;
    };
    // Ann made the folder first and blocks its removal, so it must be refused instead of shared
    // with her.
    tuva::windows::Handle kept = keepOpen(u"Ann");
    EXPECT_EQ(AskForFolder(u"User"), tuva::eAccessDenied);
    kept = {};
    EXPECT_EQ(AskForFolder(u"User"), sOk);
    // Also needed for the next step: `CREATE_NEW` fails if the file still exists.
    EXPECT_FALSE(files.Exists(his + u"\\x"));

    kept = keepOpen(u"User");
    // The open file outlasts the cleanup, so the next request meets a folder in use that belongs
    // to its own user.
    Run("ui off");
    EXPECT_EQ(AskForFolder(u"User"), sOk);
    EXPECT_FALSE(MayWrite(u"Ann", his + u"\\new"));
}

// Links in place of the folders must not lead the creation, protection or removal of folders to
// other places.
TEST_F(UserResourcesTest, NeverFollowsLinksOutOfTheWebViewFolder) {
    // Has the same subfolders as the real path, so following a link would reach exactly this file.
    const string16_t treasure = u"C:\\Victim\\Common\\" + SidOf(u"User") + u"\\treasure";
    files.Write(treasure, "x");
    Start();
    // The cases replace the inner or the outer folder, and point to a matching tree, a folder
    // without the expected subfolders, and a missing one.
    for (const auto& [link, target] : {std::pair(webView + u"\\Common", u"C:\\Victim\\Common"),
                                       {webView, u"C:\\Victim"},
                                       {webView, u"C:\\Users"},
                                       {webView, u"C:\\Nowhere"}}) {
        Link(link, target);
        EXPECT_EQ(AskForFolder(u"User"), tuva::eAccessDenied);
    }
    // A followed link would have created a folder at its target.
    EXPECT_FALSE(files.Exists(u"C:\\Users\\Common") || files.Exists(u"C:\\Nowhere"));

    // Removes the last link first, or the next `Link` would create its parent folders through it.
    std::filesystem::remove(files.NativePath(webView));
    // A link in place of the user's own folder is replaced, unlike one above it, which is refused.
    Link(FolderOf(u"User"), u"C:\\Victim");
    EXPECT_EQ(AskForFolder(u"User"), sOk);
    // Swapped in after the folder was handed out, so that the cleanup at the stop meets the link.
    Link(webView, u"C:\\Victim");
    Stop();
    EXPECT_TRUE(files.Exists(treasure));
    EXPECT_FALSE(files.SecurityOf(u"C:\\Victim").hasDacl);
}

// A reservation grants a URL to the account that asked, blocks a second one, and ends with its
// object.
TEST_F(UserResourcesTest, ReservesAUrlUntilItsReservationIsReleased) {
    Start();
    const auto manager = Get<IUserUrlReservationManager>();
    // The permission string expected for a URL that is granted to a single account.
    const auto onlyFor = [](const string16_t& sid) { return std::u16string(u"D:(A;;GX;;;" + sid + u")"); };
    tuva::InterfacePtr<IUrlReservation> hers, services, second;
    machine.accounts().RunAs(u"Ann", [&] { EXPECT_EQ(manager->ReserveUrl(u"http://+:8000/a/", hers), sOk); });
    // Made without a change of user, so it goes to the service's own account, S-1-5-18.
    EXPECT_EQ(manager->ReserveUrl(u"http://+:8000/b/", services), sOk);
    machine.accounts().RunAs(u"User", [&] {
        EXPECT_EQ(manager->ReserveUrl(u"http://+:8000/a/", second), tuva::eUnspecifiedError);
    });
    // The reservation fails before anything is registered, so "c" must be missing from the list
    // below.
    machine.Fail("HttpInitialize", {.error = 8});
    EXPECT_EQ(manager->ReserveUrl(u"http://+:8000/c/", second), tuva::eUnspecifiedError);
    EXPECT_FALSE(second);
    EXPECT_THAT(Traces(), HasSubstr("HttpSetServiceConfiguration - error: 183"));
    EXPECT_THAT(winapi::UrlReservations(), ElementsAre(Pair(u"http://+:8000/a/", onlyFor(SidOf(u"Ann"))),
                                                       Pair(u"http://+:8000/b/", onlyFor(u"S-1-5-18"))));

    machine.accounts().RunAs(u"Ann", [&] { hers.reset(); });
    EXPECT_EQ(winapi::UrlReservations().size(), 1u);
    services.reset();
    EXPECT_THAT(winapi::UrlReservations(), ElementsAre());
    // Three requests got past `HttpInitialize`: Ann's, the service's and the rejected second one.
    // The fourth failed there and has nothing to end.
    EXPECT_EQ(machine.Calls("HttpTerminate"), 3);
}

}  // namespace
}  // namespace host
