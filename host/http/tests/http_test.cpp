// Tests HTTP requests with the real host and loopback servers.
#include <future>

#include "bl/http/http_client.h"
#include "bl/http/http_client_factory.h"
#include "host/network/proxies.h"
#include "host/reputation/zeph_client.h"
#include "testing/loopback_server.h"
#include "testing/product/product_test.h"
#include "tuva/windows/file.h"
#include "winapi/machine/certificates.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/network.h"

namespace host {
namespace {

using namespace network_services;
using namespace std::chrono_literals;
using product_platform::HttpClient;
using testing::Not;
using tuva::result_t;
using tuva::sOk;
using vesp::Certificate;
using Server = vesp::LoopbackServer;

struct HttpTest : ProductTest {
    using End = std::tuple<result_t, tuva::string8_t, tuva::string16_t>;

    void TearDown() override {
        client.reset();
        ProductTest::TearDown();
    }

    // Fails if the request completes twice.
    std::future<End> Begin(std::u16string_view url, tuva::IIO* upload = nullptr,
                           tuva::IIO* target = nullptr) {
        if (!client) client.emplace(*host().locator, kDefaultHttpClient, true);
        body.clear();
        const auto end = std::make_shared<std::promise<End>>();
        const auto completion = [end](result_t result, const auto& type, const auto& reached) {
            EXPECT_NO_THROW(end->set_value({result, type, reached}));
        };
        const auto note = [this](std::uint64_t moved, std::uint64_t total, std::int32_t) {
            progress = {moved, total};
        };
        upload ? client->Post(url, upload, completion, note)
               : client->Get(url, target ? target : tuva::CreateIOFromBuffer(body).get(), completion, note);
        return end->get_future();
    }
    static result_t ResultOf(std::future<End> end) { return std::get<result_t>(end.get()); }
    result_t Fetch(std::u16string_view url) { return ResultOf(Begin(url)); }

    tuva::InterfacePtr<IHttpClient> HostClient() {
        return product_platform::HttpClientFactory::GetHttpClient(*host().locator, kErrorReportHttpClient);
    }

    void ReadHostIni(const std::string& lines) {
        machine.files().Write(u"C:\\host.ini", lines);
        host().ReadSettingsFile(machine.files().NativePath(u"C:\\host.ini"));
    }

    tuva::string8_t body;
    std::pair<std::uint64_t, std::uint64_t> progress;
    std::optional<HttpClient> client;
};

TEST_F(HttpTest, FollowsRedirectsAndReportsDownloadProgress) {
    Server front("https://my.norvane.example"), store("https://store.example:8443");
    front.On("/get", Server::Redirect("next"));
    front.On("/next", Server::Redirect("https://store.example:8443/a file?x=1", 301));
    store.On("/a file",
             {.contentType = "Application/ZIP", .length = 30'000, .stream = [&](std::uint64_t offset) {
                  if (offset == 20'000) store.Hold();
                  return std::string(10'000, 'a' + offset / 10'000);
              }});
    Start();
    auto end = Begin(u"https://ann:hush@my.norvane.example/get");
    store.AwaitHeld();
    while (progress != std::pair<std::uint64_t, std::uint64_t>(20'000, 30'000) &&
           end.wait_for(0s) != std::future_status::ready)
        Run("clock +1s");
    store.Release();

    EXPECT_EQ(end.get(), End(sOk, "application/zip", u"https://store.example:8443/a%20file?x=1"));
    EXPECT_TRUE(std::string(body) ==
                std::string(10'000, 'a') + std::string(10'000, 'b') + std::string(10'000, 'c'));
    EXPECT_FALSE(store.requests().at(0).headers.contains("authorization"));
    EXPECT_THAT(Traces(), AllOf(HasSubstr("Checking SSL certificate for url my.norvane.example\n"),
                                HasSubstr("Checking SSL certificate for url store.example:8443\n"),
                                Not(HasSubstr("hush"))));
    EXPECT_EQ(Begin(u"https://my.norvane.example/none").get(),
              End(tuva::eUnspecifiedError, "text/plain", u"https://my.norvane.example/none"));
}

TEST_F(HttpTest, ResendsTheBodyOnlyWhenTheRedirectRequiresIt) {
    Server site("https://my.norvane.example");
    site.On("/moved", Server::Redirect("/report", 307));
    site.On("/report", Server::Redirect("/thanks", 303));
    site.On("/thanks", {.body = "thanks"});
    Start();
    std::string report;
    for (int i = 0; i < 300'000; ++i) report += std::to_string(i);
    EXPECT_EQ(ResultOf(Begin(u"https://my.norvane.example/moved", tuva::CreateIOFromCopy(report).get())),
              sOk);

    const auto requests = site.requests();
    ASSERT_EQ(requests.size(), 3u);
    EXPECT_TRUE(requests[0].body == report && requests[1].body == report);
    EXPECT_EQ(requests[1].method + " " + requests[2].method, "POST GET");
}

TEST_F(HttpTest, StopsWaitingForASilentServerWhenCanceled) {
    Server site("https://my.norvane.example");
    site.On("*", [&](auto&) { return site.Hold(), Server::Reply(); });
    Start();
    auto end = Begin(u"https://my.norvane.example/");
    site.AwaitHeld();
    client->Cancel();
    EXPECT_EQ(ResultOf(std::move(end)), tuva::eOperationCancelled);
    site.Release();

    const auto direct = HostClient();
    const auto download = [&] {
        HttpResponse response;
        return direct->Download(u"https://my.norvane.example/", {}, nullptr, nullptr, nullptr, response);
    };
    auto waiting = std::async(download);
    site.AwaitHeld();
    end = Begin(u"https://my.norvane.example/");
    console().Stop();
    EXPECT_EQ(waiting.get(), tuva::eOperationCancelled);
    EXPECT_EQ(ResultOf(std::move(end)), tuva::eOperationCancelled);
    EXPECT_EQ(download(), tuva::eOperationCancelled);
}

TEST_F(HttpTest, ChecksCertificatesWithAndWithoutTheReputationNetwork) {
    constexpr char kName[] = "my.norvane.example";
    const Certificate root = Certificate::MakeRoot(), middle = root.Issue("Middle", {.authority = true});
    const Certificate stranger = Certificate::MakeRoot();
    const Certificate revoked = root.Issue(kName), condemned = root.Issue(kName),
                      vouched = stranger.Issue(kName);
    const Certificate doubted = stranger.Issue(kName), leaf = root.Issue("other.example");
    root.Trust();
    winapi::SetRevocation(revoked.Der(), winapi::Revocation::Revoked);
    using enum tuva::CertificateReputation::Verdict;
    auto& network = host().Get<ZephClient>();
    network.SetReputation(kName, condemned.Der(), {Untrusted, 5});
    network.SetReputation(kName, vouched.Der(), {Trusted});
    network.SetReputation(kName, doubted.Der(), {Unknown, 13});
    Start();
    Run("agreements accept Zeph");

    const struct {
        const char* what;
        std::vector<Certificate> chain;
        bool trusted, trustedWithoutNetwork;
    } cases[] = {
        {"good", {middle.Issue(kName), middle}, true, true},
        {"incomplete", {middle.Issue(kName)}},
        {"expired", {root.Issue(kName, {.from = std::chrono::days(-9), .until = std::chrono::days(-1)})}},
        {"other name", {leaf}},
        {"other use", {root.Issue(kName, {.usage = "clientAuth"})}},
        {"issued by a server", {leaf.Issue(kName), leaf}},
        {"unknown root", {stranger.Issue(kName), stranger}},
        {"revoked", {revoked}},
        {"condemned", {condemned}, false, true},
        {"vouched for", {vouched}, true, false},
        {"doubted", {doubted}},
    };
    for (const bool available : {true, false}) {
        Run(available ? "zeph on" : "zeph off");
        for (const auto& one : cases) {
            Server site("https://my.norvane.example", one.chain);
            site.On("/", Server::Reply());
            const bool trusted = available ? one.trusted : one.trustedWithoutNetwork;
            EXPECT_EQ(Fetch(u"https://my.norvane.example/"), trusted ? sOk : eInvalidPeerCertificate)
                << one.what;
            EXPECT_EQ(site.requests().size(), trusted) << one.what;
        }
    }
}

TEST_F(HttpTest, ReportsTheReasonForEachFailedRequest) {
    Server site("http://my.norvane.example");
    Server forged("https://forged.example", {Certificate::MakeRoot().Issue("forged.example")});
    site.On("/short", {.length = 100, .stream = [](std::uint64_t offset) { return offset ? "" : "half"; }});
    site.On("/loop", Server::Redirect("/loop"));
    site.On("/file", Server::Redirect("file:///etc/passwd"));
    site.On("/nonsense", Server::Redirect("http://[/"));
    site.On("/unknown", Server::Redirect("http://unknown.example/"));
    site.On("/real", Server::Redirect("http://127.0.0.1:" + std::to_string(site.port()) + "/good"));
    site.On("/forged", Server::Redirect("https://forged.example/"));
    site.On("/login", {.status = 407});
    site.On("/good", {.body = "good"});
    Server::Reply talkative;
    for (int i = 0; i < 400; ++i) talkative.headers["X" + std::to_string(i)].resize(1000, 'x');
    site.On("/talkative", talkative);
    Start();

    const std::pair<const char16_t*, result_t> cases[] = {
        {u"short", eUnexpectedNetworkError}, {u"talkative", eUnexpectedNetworkError},
        {u"loop", eTooManyRedirects},        {u"file", eUnsupportedProtocol},
        {u"nonsense", eInvalidUrl},          {u"unknown", eCouldntResolveHost},
        {u"real", eCouldntConnect},          {u"forged", eInvalidPeerCertificate},
        {u"login", tuva::eUnspecifiedError},
    };
    for (const auto& [path, result] : cases)
        EXPECT_EQ(Fetch(std::u16string(u"http://my.norvane.example/") + path), result) << Code(result);
    EXPECT_EQ(site.requests().size(), std::size(cases) + 30);
    EXPECT_EQ(forged.requests().size(), 0u);
    EXPECT_EQ(Fetch(u"http://www.norvane.example/"), eCouldntConnect);

    using namespace tuva::filesystem;
    tuva::InterfacePtr<tuva::IIO> file;
    tuva::Check(File::Open(u"C:\\download", kRead, Disposition::CreateNew, file));
    EXPECT_EQ(ResultOf(Begin(u"http://my.norvane.example/good", nullptr, file.get())), tuva::eAccessDenied);
    tuva::Check(File::Open(u"C:\\upload", kRead | kWrite, Disposition::CreateNew, file));
    tuva::Check(WriteAll(*file, "more than can be read"));
    machine.Fail("ReadFile", {.about = "upload", .transfer = 0});
    EXPECT_EQ(ResultOf(Begin(u"http://my.norvane.example/good", file.get())), tuva::eInvalidSize);

    Run("net off");
    EXPECT_EQ(Fetch(u"http://my.norvane.example/good"), eCouldntConnect);
    EXPECT_EQ(Fetch(u"http://unknown.example/"), eCouldntConnect);
}

TEST_F(HttpTest, AsksTheUserWhenAProxyRequiresALogin) {
    Server proxy("http://gate.example:8080");
    proxy.On("*", [](Server::Request request) -> Server::Reply {
        if (request.headers["proxy-authorization"] != "Basic YW5uOnNlY3JldA==")
            return {.status = 407, .body = "who?"};
        return {.status = request.method == "CONNECT" ? 403 : 200, .body = request.path};
    });
    world.Get<Proxies>().DemandLogin({u"gate.example", 8080}, u"ann", u"secret");
    Start();
    Run("proxy gate.example:8080");

    auto end = Begin(u"http://far.example/a");
    Await("The proxy gate.example:8080 requires a login");
    Run("answer ann secret");
    EXPECT_EQ(ResultOf(std::move(end)), sOk);
    EXPECT_EQ(body, "http://far.example/a");
    EXPECT_EQ(Fetch(u"http://far.example/b"), sOk);
    EXPECT_EQ(Fetch(u"https://far.example/"), eProxyConnectForbidden);
    EXPECT_EQ(proxy.requests().size(), 4u);  // the login is remembered

    Run("proxy nowhere.example:8080");
    EXPECT_EQ(Fetch(u"http://far.example/"), eCouldntResolveProxy);
    Run("proxy gate.example:8080");
    end = Begin(u"https://far.example/");
    Await("requires a login");
    client->Cancel();
    EXPECT_EQ(ResultOf(std::move(end)), tuva::eOperationCancelled);
    Run("clock +1m");
    EXPECT_THAT(
        Run("fetch https://far.example/"),
        AllOf(HasSubstr("The request continues in the background.\n"), HasSubstr("requires a login")));
    EXPECT_THAT(Run("refuse"), HasSubstr("fetch: the proxy got no valid login\n"));
    EXPECT_THAT(Traces(), Not(HasSubstr("secret")));
}

TEST_F(HttpTest, SendsALoginOnlyToTheProxyThatAskedForIt) {
    Server work("http://work.example:8080"), cafe("http://cafe.example:3128");
    const auto loginsAt = [](Server& proxy) {
        std::string logins;
        for (Server::Request& request : proxy.requests())
            logins += request.headers["proxy-authorization"] + ";";
        return logins;
    };
    for (Server* const proxy : {&work, &cafe})
        proxy->On("*", [](Server::Request request) {
            return Server::Reply{.status = request.headers.contains("proxy-authorization") ? 200 : 407};
        });
    Start();
    Run("proxy work.example:8080");
    EXPECT_THAT(Run("fetch http://far.example/a"), HasSubstr("work.example:8080 requires a login"));
    Run("proxy cafe.example:3128");
    EXPECT_THAT(Run("fetch http://far.example/b"), Not(HasSubstr("requires")));
    EXPECT_THAT(Run("answer bob pa save"), HasSubstr("cafe.example:3128 requires a login"));
    EXPECT_EQ(Run("proxy"), "The product uses the proxy cafe.example:3128.\n");
    Run("answer guest free");
    EXPECT_EQ(loginsAt(work), ";Basic Ym9iOnBh;");
    EXPECT_EQ(loginsAt(cafe), ";Basic Z3Vlc3Q6ZnJlZQ==;");
}

TEST_F(HttpTest, SendsHeadersAndTimesOutByTheMachinesClock) {
    Server site("http://my.norvane.example"), other("http://other.example");
    site.On("/away", Server::Redirect("http://other.example/"));
    site.On("/silent", [&](auto&) { return site.Hold(), Server::Reply(); });
    other.On("/", {.status = 203, .body = "text", .headers = {{"ETag", "7"}}});
    Start();
    const auto direct = HostClient();
    HttpResponse response;
    const auto download = [&](std::u16string_view url, const RequestParams& params,
                              HttpMethod method = HttpMethod::Get) {
        return direct->Download(url, params, &method, nullptr, tuva::CreateIOFromBuffer(body).get(),
                                response);
    };

    setenv("http_proxy", "http://127.0.0.1:1", true);
    EXPECT_EQ(download(u"http://my.norvane.example/away",
                       {{{u"Authorization", u"key"}, {u"Accept-Language", u"de"}}}, HttpMethod::Head),
              sOk);
    unsetenv("http_proxy");
    EXPECT_EQ(std::tuple(response.status, response.contentType, body), std::tuple(203, "text/plain", ""));
    EXPECT_TRUE(std::ranges::any_of(response.headers,
                                    [](auto& header) { return header.name + header.value == "ETag7"; }));
    EXPECT_EQ(site.requests().at(0).headers.at("authorization"), "key");
    auto there = other.requests().at(0);
    EXPECT_EQ(there.method + there.headers["accept-language"] + there.headers["authorization"], "HEADde");
    EXPECT_EQ(download(u"http://other.example/", {{{u"A", u"b\r\nC: d"}}}), tuva::eInvalidArgument);

    auto waiting = std::async([&] {
        return download(u"http://my.norvane.example/silent",
                        {.connectTimeoutMs = 1000, .timeoutMs = 3'600'000});
    });
    site.AwaitHeld();
    Run("clock +59m");
    EXPECT_EQ(waiting.wait_for(0s), std::future_status::timeout);
    Run("clock +1m");
    EXPECT_EQ(waiting.get(), tuva::eOperationTimeout);

    tuva::InterfacePtr<IHttpClient> none;
    EXPECT_EQ(Get<IHttpClientFactory>()->CreateClient(tuva::ClassId{1}, none), tuva::eClassNotFound);
}

TEST_F(HttpTest, AppliesRoutesAndTrustedRootsFromHostIni) {
    constexpr char kFetch[] = "fetch https://my.norvane.example/";
    constexpr char kRefused[] = "fetch: the server's certificate is rejected\n";
    const Certificate root = Certificate::MakeRoot();
    Server site("https://elsewhere.example",
                {root.Issue("my.norvane.example", {.until = std::chrono::days(2)})});
    site.On("/", {.body = "hello"});
    Start();
    EXPECT_EQ(Run(kFetch), "fetch: can't connect; requests reach only servers with a Route in host.ini\n");
    EXPECT_EQ(Run("fetch file:///etc/passwd"), "fetch: only http and https are supported\n");
    EXPECT_EQ(Run("fetch nonsense"), "fetch: this isn't a valid URL\n");

    ReadHostIni("Route=My.norvane.example:443 " + std::to_string(site.port()));
    EXPECT_EQ(Run(kFetch), kRefused);
    machine.files().Write(u"C:\\roots.pem", Certificate::MakeRoot("Other").Pem() + root.Pem());
    ReadHostIni("TrustedRoot=roots.pem");
    EXPECT_EQ(Run(kFetch), "Status 200, 5 bytes from https://my.norvane.example/\n");
    EXPECT_EQ(Run("fetch https://elsewhere.example/"), kRefused);
    Run("clock +3d");
    EXPECT_EQ(Run(kFetch), kRefused);
    EXPECT_EQ(site.requests().size(), 1u);

    for (const char* bad : {"Route=a 80", "Route=a:80", "Route=:80 80", "Route=a:80 65536",
                            "TrustedRoot=none", "TrustedRoot=/dev/null"})
        EXPECT_THROW(ReadHostIni(bad), std::runtime_error) << bad;
}

TEST_F(HttpTest, AllowsTheCallbackToOwnTheClient) {
    Server site("http://my.norvane.example");
    site.On("/", {.body = "text"});
    Start();
    for (int i = 0; i < 20; ++i) {
        std::promise<void> gone;
        std::shared_ptr<HttpClient> own(new HttpClient(*host().locator, kDefaultHttpClient, true),
                                        [&](HttpClient* last) { delete last, gone.set_value(); });
        HttpClient& begun = *own;
        begun.Get(
            u"http://my.norvane.example/", tuva::CreateIOFromBuffer(body).get(),
            [own = std::move(own)](auto...) {}, [](auto...) {});
        gone.get_future().get();
    }
}

TEST_F(HttpTest, FindsTheIconOfASite) {
    Server site("https://my.norvane.example");
    site.On("/favicon.ico", {.body = "plain"});
    site.On("/a/icon.png", {.body = "png"});
    site.On("/gr\u00fc\u00df.png", {.body = "greeting"});
    const auto answer = [](std::size_t size) {
        return "The site's icon has " + std::to_string(size) + " bytes.\n";
    };
    Start();
    std::string unclosed;
    while (unclosed.size() < 1 << 20) unclosed += "<link ";
    const struct {
        const char* type;
        std::string page;
        std::size_t size;
    } cases[] = {
        {"text/html", "<link rel=stylesheet href=x><link rel=\"shortcut icon\" href='/a/icon.png'/>", 3},
        {"text/html; charset=UTF-8", "<LINK HREF=icon.png REL=Icon>", 3},
        {"text/html", "<meta charset=\"ISO-8859-1\"><link rel=icon href=\"../gr\xFC\xDF.png\">", 8},
        {"text/html", "<link rel=icon>", 5},
        {"text/html", unclosed, 5},
        {"text/plain", "<link rel=icon href=icon.png>", 5},
    };
    for (const auto& [type, page, size] : cases) {
        site.On("/a/page", {.body = page, .contentType = type});
        EXPECT_EQ(Run("favicon https://my.norvane.example/a/page"), answer(size)) << page.substr(0, 99);
    }
    EXPECT_EQ(Run("favicon https://my.norvane.example/none"), answer(5));
    for (const Server::Reply& none : {Server::Reply{.status = 404}, {.contentType = "text/html"}}) {
        site.On("/favicon.ico", none);
        EXPECT_EQ(Run("favicon https://my.norvane.example"), "favicon: the site has no icon\n");
    }
    EXPECT_EQ(Run("favicon nonsense"), "favicon: this isn't a valid URL\n");
}

TEST_F(HttpTest, AllowsAProxyLoginWhileFetchingAnIcon) {
    Server work("http://work.example:8080"), cafe("http://cafe.example:3128");
    for (Server* const proxy : {&work, &cafe})
        proxy->On("*", [](const Server::Request& request) {
            return Server::Reply{.status = request.headers.contains("proxy-authorization") ? 200 : 407};
        });
    world.Get<Proxies>().DemandLogin({u"work.example", 8080}, u"ann", u"secret");
    Start();
    const auto waits = HasSubstr("The request is waiting for a proxy login.\n");
    Run("proxy work.example:8080");
    EXPECT_THAT(Run("favicon http://far.example/"), waits);
    console().Run("answer ann secret");
    Await("The site's icon has 0 bytes.\n");
    Run("proxy cafe.example:3128");
    EXPECT_THAT(Run("favicon http://far.example/"), waits);
    EXPECT_THAT(Run("content news update"), HasSubstr("The update isn't finished yet.\n"));
    Run("task Updater start");
    EXPECT_THAT(Run("stop"), HasSubstr("The product has stopped and left nothing behind.\n"));
}

}  // namespace
}  // namespace host
