/*
 * Tests how the product downloads, stores, selects, and reports content, from the console down to
 * the engine. A loopback server takes the place of the content server: a test offers a document,
 * triggers an update by a command or through the engine's interface, and compares the listed IDs,
 * traces, or notifications. The server's request count shows when the product must stay silent.
 * Offers must precede the update that should see them, and the stored document survives `Restart`,
 * which several tests rely on.
 */
#include "bl/ipm/containers.h"
#include "bl/ipm/ipm_service.h"
#include "host/framework/files.h"
#include "host/process/installation.h"
#include "testing/loopback_server.h"
#include "testing/product/product_test.h"
#include "tuva/host/ipm_sources.h"
#include "tuva/text.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace testing;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using vesp::LoopbackServer;

constexpr char kOrigin[] = "https://ipm.norvane.example";
// The quotes belong to the value, because `Item` inserts the type as raw JSON; other tests pass
// plain numbers.
constexpr char kNewsType[] = R"("f6e5b43b-1d58-4cf2-895c-e6fba746a3d4")";
constexpr char kFailed[] = "the update failed; the old content remains";
constexpr tuva::SerId kContainer = ::ipm::NewsContainer::kSerId;

// `members` is raw JSON placed before "content", so it must end with a comma unless it's empty.
// All items share one GUID; tests tell news apart by "contentId".
std::string Item(const std::string& type, const std::string& value, const std::string& members = "") {
    return R"({"id":"00112233-4455-6677-8899-aabbccddeeff",)" + members + R"("content":{"type":)" + type +
           R"(,"value":)" + value + "}}";
}
std::string OneNews(const std::string& id, const std::string& members = "") {
    return Item(kNewsType, R"({"items":[{"contentId":")" + id + R"("}]})", members);
}
std::string Filtered(const std::string& id, const std::string& filter) {
    return OneNews(id, R"("filter":")" + filter + R"(",)");
}
std::string Index(const std::vector<std::string>& items) {
    std::string list;
    for (const std::string& item : items) list += (list.empty() ? "" : ",") + item;
    return R"({"items":[)" + list + "]}";
}

// Both interfaces write to one string, so a test can also check the order of the calls.
struct Listener final : tuva::Implements<ipm_pdk::IContentUpdatesSubscriber, ipm_pdk::IUpdateCallback> {
    result_t OnContentUpdated(const ipm_pdk::Contents& contents) override {
        return heard += std::to_string(contents.size()) + " items; ", sOk;
    }
    result_t OnUpdateCompleted(result_t result, std::uint32_t milliseconds) override {
        return heard += (Failed(result) ? "failed" : std::to_string(milliseconds) + " ms") + "; ", sOk;
    }
    std::string heard;
};

struct ContentTest : ProductTest {
    void Offer(std::string document) { server->On("/index.json", {.body = std::move(document)}); }
    // Returns the IDs of the listed items, or the console's answer if there are none.
    std::string List(std::string_view command) {
        // The mark includes the opening brace, so an ID is found only where it's the first member
        // of its object. For two news "a" and "c", the result is "a c ".
        const std::string said = Run(command), mark = R"({"contentId":")";
        std::string ids;
        for (std::size_t at = 0; (at = said.find(mark, at)) != said.npos;) {
            at += mark.size();
            ids += said.substr(at, said.find('"', at) - at) + " ";
        }
        return ids.empty() ? said : ids;
    }
    // Asks the engine directly, not through the service, so the listener gets the engine's result
    // and the time until the next request.
    void AskEngine(Listener& listener) {
        InterfacePtr<tuva::IObject> handle;
        EXPECT_EQ(Get<ipm_pdk::IIpmComponent>()->UpdateContent(0, {}, &listener, handle), sOk);
    }

    // Optional, so that tests can take the server offline with `reset` or replace it with
    // `emplace`.
    std::optional<LoopbackServer> server{kOrigin};
};

TEST_F(ContentTest, KeepsNewsAndSelectsItByLanguage) {
    Start();
    EXPECT_EQ(Run("content news"), "No content of this type.\n");
    Offer(Index({Item(kNewsType, R"({"items":[{"contentId":"a"},{"contentId":"b","disableShow":true},
                                              {"contentId":"c"}]})"),
                 Filtered("d", "Localization=de")}));
    // "b" is hidden by its "disableShow", and "d" by its filter, as the language is still English.
    EXPECT_EQ(List("content news update"), "a c ");

    Run("eula revoke");
    // Counted after the revocation: neither commands, nor time, nor a new language may cause a
    // request until the agreement is accepted again.
    const std::size_t requests = server->requests().size();
    for (const char* command : {"content news", "content news update"})
        EXPECT_THAT(Run(command), HasSubstr("the service isn't ready"));
    // Longer than the default interval of 3 hours, so a request would have become due.
    Run("clock +4h");
    Run("locale de");
    EXPECT_EQ(server->requests().size(), requests);
    Run("eula accept");
    // "d" comes from the document stored earlier: its filter is evaluated again for the new
    // language, without a new download.
    EXPECT_EQ(List("content news"), "a c d ");
    EXPECT_EQ(server->requests().size(), requests + 1) << "for the new language";
    Run("locale en-US");

    // Without a server, whatever is listed after the restart must come from the disk.
    server.reset();
    Restart();
    EXPECT_EQ(List("content news"), "a c ");
    Run("locale de");
    // A type can also be given by its number; this one lists the same news.
    EXPECT_EQ(List("content 0xA232DC45"), "a c d ");
}

TEST_F(ContentTest, UpdatesFlagsUnlessTheNetworkIsMetered) {
    Start();
    Offer(Index({Item("643774956", R"({"contentId":"flags","settings":[{"type":3811464479,
                     "value":{"serviceKey":1164384386,"flags":[{"name":"userDnsServer","value":"192.0.2.7"}]}}]})"),
                 Item("2304725269", R"({"isTolkEnabled":true})")}));
    EXPECT_EQ(List("content config update"), "flags ");
    // The settings must not only be listed but also applied, which the trace and the next two
    // commands show.
    EXPECT_THAT(Traces(), HasSubstr("Transaction with serviceKey='1164384386' committed"));
    EXPECT_THAT(Run("set"), HasSubstr("userDnsServer = \"192.0.2.7\"\n"));
    EXPECT_THAT(Run("portal"), HasSubstr("Portal:  offered"));

    Run("net cost fixed");
    // On a metered connection, "update" must send nothing, yet still list the stored content.
    const std::size_t requests = server->requests().size();
    EXPECT_EQ(List("content config update"), "flags ");
    EXPECT_EQ(server->requests().size(), requests);

    const std::string_view read[] = {R"("Contents":["a"])"};
    // The call succeeds even though nothing may be sent yet; only after both agreements are
    // accepted does the same call lead to a report.
    EXPECT_EQ(Get<ipm_pdk::IIpmComponent>()->SendStatistics(read), sOk);
    EXPECT_EQ(Run("statistics"), "Nothing was sent.\n");
    for (const char* line : {"agreements accept Zeph", "agreements accept Marketing"}) Run(line);
    EXPECT_EQ(Get<ipm_pdk::IIpmComponent>()->SendStatistics(read), sOk);
    EXPECT_THAT(Run("statistics"), HasSubstr("Ipm {\"Contents\":[\"a\"]}\n"));
}

TEST_F(ContentTest, KeepsOldContentWhenAnUpdateFails) {
    Start();
    Offer(Index({OneNews("old")}));
    ASSERT_EQ(List("content news update"), "old ");

    const std::string good = Index({OneNews("new")});
    LoopbackServer plain("http://plain.norvane.example");
    // Offers a good document for every path, so a client that followed the redirect to plain HTTP
    // would succeed, and the test would notice.
    plain.On("*", {.body = good});
    // Each reply has one defect: the status, the redirect, a missing last brace, missing "items",
    // "items" that isn't a list, an interval that isn't a number, 100,000 nested lists, or 16 MiB
    // of spaces after a good document. Where possible, the rest is good, so that nothing else
    // explains the failure.
    const LoopbackServer::Reply replies[] = {
        {.status = 404, .body = good},
        LoopbackServer::Redirect("http://plain.norvane.example/index.json"),
        {.body = good.substr(0, good.size() - 1)},
        {.body = "{}"},
        {.body = R"({"items":{}})"},
        {.body = R"({"items":[],"secondsTillNextRequest":"soon"})"},
        {.body = std::string(100'000, '[')},
        {.body = good + std::string(16 << 20, ' ')},
    };
    for (const auto& reply : replies) {
        server->On("/index.json", reply);
        EXPECT_THAT(Run("content news update"), HasSubstr(kFailed)) << reply.body.substr(0, 50);
    }
    EXPECT_THAT(plain.requests(), IsEmpty());

    Offer(good);
    // Error 5 is "access denied". The download itself is good here, so this checks that new
    // content isn't used if it can't be stored.
    machine.Fail("MoveFileExW", {.error = 5, .call = 1});
    EXPECT_THAT(Run("content news update"), HasSubstr(kFailed));

    // The new server has the right name, but its certificate comes from a root that the machine
    // doesn't know. It starts without replies, so the document must be offered again.
    server.emplace(kOrigin,
                   std::vector{vesp::Certificate::MakeRoot("Stranger").Issue("ipm.norvane.example")});
    Offer(good);
    EXPECT_THAT(Run("content news update"), HasSubstr(kFailed));
    EXPECT_EQ(List("content news"), "old ");

    // The file is replaced while the product is stopped, as it's read at the start. Damaged data
    // must be reported and dropped, but not prevent the start.
    Stop();
    machine.files().Write(PathIn(kDataFolder, u"ipm\\custom\\index.dat"), "rubbish");
    EXPECT_THAT(Start(), HasSubstr("Stored data was damaged"));
    EXPECT_EQ(Run("content news"), "No content of this type.\n");
}

TEST_F(ContentTest, SelectsContentByLocaleAndFilterOrUsesDefaults) {
    Start();
    // The filters that don't apply cover a contradiction, a number with a rest, an empty last
    // term, a structure compared with a number, a list, and values that are missing. An empty text
    // can match, as "optional" shows, but only if the field has a value.
    Offer(Index({
        OneNews("tag", R"("locale":"en-US",)"),
        OneNews("language", R"("locale":"en",)"),
        Filtered("both", "OsInfo.Version.Major=10&Localization=en-US"),
        Filtered("optional", "ApplicationVersion.Patch="),
        // These don't apply.
        OneNews("x", R"("locale":"en-GB",)"),
        Filtered("x", "OsInfo.Platform=1&OsInfo.Platform=2"),
        Filtered("x", "OsInfo.Platform=1x"),
        Filtered("x", "OsInfo.Platform=1&"),
        Filtered("x", "OsInfo=1"),
        Filtered("x", "Agreements.agreements.T=Eula"),
        Filtered("x", "TolkUserId="),
        Filtered("x", "Unknown="),
        // These can't be read.
        OneNews("x", R"("filter":["Localization=de"],)"),
        Item("1", "{}"),
        Item(kNewsType, R"({"disableShow":"perhaps"})"),
        R"({"id":"no GUID"})",
        "5",
    }));
    EXPECT_EQ(List("content news update"), "tag language both optional ");
    // Items count from 0, so 16 is the last one, the bare 5. Unreadable items are skipped one by
    // one, and the others remain usable.
    EXPECT_THAT(Traces(), HasSubstr("Item 16 can't be read"));

    struct Defaults final : tuva::Implements<ipm_pdk::IStaticContentHolder> {
        result_t GetDescriptors(tuva::vector_t<ipm_pdk::StaticContentDescriptor>& all) override {
            // Only the second descriptor applies: the first has a filter that doesn't hold, and
            // the third has another type. Its index 1 leads to `items[1]`, which is "language".
            all = {{0, kContainer, u"", "ZivaId=x"}, {1, kContainer, u"", ""}, {2, tuva::SerId{1}, u"", ""}};
            return sOk;
        }
        result_t GetContent(std::uint32_t index, InterfacePtr<ipm_pdk::IContent>& content) override {
            return content = items.at(index), sOk;
        }
        ipm_pdk::Contents items;
    };
    const auto defaults = tuva::Make<Defaults>();
    // Borrows the engine's current selection as default items, so it must run before the empty
    // index is offered below.
    ASSERT_EQ(Get<ipm_pdk::IIpmComponent>()->GetContent(kContainer, u"en-US", defaults->items), sOk);
    host().locator->AddAll(defaults);
    // Defaults aren't mixed in while the document has content that applies.
    EXPECT_EQ(List("content news"), "tag language both optional ");
    Offer(Index({}));
    EXPECT_EQ(List("content news update"), "language ");
}

TEST_F(ContentTest, ShowsTheShippedPageInTheBestLocale) {
    // The page is part of the installation, so it must appear without any server.
    server.reset();
    // Returns the page's files, after checking that users can read them.
    const auto list = [&] {
        const std::string said = Run("content 0xEAB9A3E3"), mark = "file:///";
        std::string files;
        for (std::size_t at = 0; (at = said.find(mark, at)) != said.npos;) {
            at += mark.size();
            const std::string path = said.substr(at, said.find('"', at) - at);
            tuva::string8_t content;
            // Read as an ordinary user, since files that only the service can open would be
            // useless to the user's programs.
            machine.accounts().RunAs(u"User", [&] {
                EXPECT_EQ(LoadFile(tuva::text::Cast<tuva::string16_t>(path), content), sOk) << path;
            });
            // Skips the 5 characters of "/loc/", so ".../loc/en/logo.png" becomes "en/logo.png ".
            files += path.substr(path.find("/loc/") + 5) + " ";
        }
        return files.empty() ? said : files;
    };
    Start();
    EXPECT_EQ(list(), "en/welcome.html en/logo.png ");
    Run("locale de");
    Restart();
    // The fallback works for each file by itself: the page exists in German, but its logo is the
    // neutral one.
    EXPECT_EQ(list(), "de/welcome.html neutral/logo.png ");
    Run("locale fr");
    Restart();
    EXPECT_EQ(list(), "neutral/welcome.html neutral/logo.png ");

    // The files unpacked earlier must survive a damaged cabinet.
    machine.files().Write(PathIn(kDataFolder, u"ipm\\ipm.cab"), "rubbish");
    Restart();
    EXPECT_EQ(list(), "neutral/welcome.html neutral/logo.png ");
    EXPECT_THAT(Traces(), HasSubstr("Not a cabinet"));
}

TEST_F(ContentTest, NotifiesSubscribersOnlyOfChanges) {
    Start();
    const auto listener = tuva::Make<Listener>();
    ASSERT_EQ(
        Get<ipm_pdk::IContentUpdatesService>()->SubscribeToContentUpdates(kContainer, u"fr", listener.get()),
        sOk);
    const auto update = [&](const std::string& document) {
        Offer(document);
        AskEngine(*listener);
        Settle();
        return std::exchange(listener->heard, {});
    };
    // Subscribers hear of new content before the caller hears that the update is complete.
    // 10,800,000 ms are 3 hours, the interval if the document names none.
    EXPECT_EQ(update(Index({OneNews("a")})), "1 items; 10800000 ms; ");
    // The document changed, but "b" doesn't apply, so the selection is the same and the subscriber
    // hears nothing.
    EXPECT_EQ(update(Index({OneNews("a"), Filtered("b", "Localization=de")})), "10800000 ms; ");
    Run("locale de");
    // "2 items" was caused by the language change alone, "0 items" by the empty document. The
    // requested interval of 1 second is raised to a minute.
    EXPECT_EQ(update(R"({"items":[],"secondsTillNextRequest":1})"), "2 items; 0 items; 60000 ms; ");

    server->On("/index.json", [&](auto&) { return server->Hold(), LoopbackServer::Reply(); });
    AskEngine(*listener);
    // Ensures that the first transfer is under way before the second call, which must join it.
    server->AwaitHeld();
    const std::size_t requests = server->requests().size();
    AskEngine(*listener);
    Stop();
    // Stopping cancels the transfer, and both callers are told, though the subscriber isn't.
    EXPECT_EQ(listener->heard, "failed; failed; ");
    EXPECT_EQ(server->requests().size(), requests) << "one transfer serves all who ask meanwhile";
}

}  // namespace
}  // namespace host
