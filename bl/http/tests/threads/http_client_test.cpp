#include "bl/http/http_client.h"

#include "testing/logic_test.h"

namespace product_platform {
namespace {

using namespace network_services;
using namespace std::chrono_literals;
using testing::ElementsAre;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;

// Ends on its own thread, like a transfer of the host.
struct Transfer final : tuva::Implements<IHttpRequestController, IHttpRequestProgress, IHttpRedirectInfo> {
    ~Transfer() override { end.get_id() == std::this_thread::get_id() ? end.detach() : void(Wait()); }

    template <class Tell>
    void End(Tell tell) {
        if (callback)
            end = std::thread([tell, callback = std::move(callback)] { std::ignore = tell(*callback); });
    }
    result_t Cancel() override {
        End([](auto& sink) { return sink.OnFailed(u"asked", tuva::eOperationCancelled); });
        return sOk;
    }
    result_t Wait() override { return end.joinable() ? end.join() : void(), sOk; }
    result_t GetProgress(std::uint64_t& uploadTotal, std::uint64_t& uploaded, std::uint64_t& downloadTotal,
                         std::uint64_t& downloaded) override {
        return uploadTotal = total, uploaded = 0, downloadTotal = 0, downloaded = moved, sOk;
    }
    result_t GetEffectiveUrl(tuva::string8_t& url) override { return url = effectiveUrl, sOk; }

    InterfacePtr<IHttpRequestCallback> callback;
    std::thread end;
    std::atomic<std::uint64_t> total = 0, moved = 0;
    tuva::string8_t effectiveUrl = "reached";
};

struct Stack final : tuva::Implements<IHttpClientFactory, IHttpClient> {
    result_t CreateClient(tuva::ClassId, InterfacePtr<IHttpClient>& client) override {
        ++creations;
        return client = InterfacePtr<IHttpClient>(this), created;
    }
    result_t Download(std::u16string_view, const RequestParams&, const HttpMethod*, tuva::IIO*, tuva::IIO*,
                      HttpResponse&) override {
        return tuva::eNotImplemented;
    }
    result_t Start(std::u16string_view, const RequestParams&, const HttpMethod*, tuva::IIO*, tuva::IIO*,
                   IHttpRequestCallback* callback,
                   InterfacePtr<IHttpRequestController>& controller) override {
        const auto transfer = tuva::Make<Transfer>();
        transfer->callback = InterfacePtr(callback);
        controller = transfers.emplace_back(transfer);
        return sOk;
    }

    result_t created = sOk;
    int creations = 0;
    std::vector<InterfacePtr<Transfer>> transfers;
};

struct HttpClientTest : vesp::LogicTest {
    using End = std::tuple<result_t, tuva::string8_t, tuva::string16_t>;

    HttpClientTest() {
        Put<IHttpClientFactory>(stack);
        client = std::make_unique<HttpClient>(*locator, kDefaultHttpClient, false);
    }

    void Start(std::function<void()> afterEnd = [] {}, std::function<void()> afterProgress = [] {}) {
        client->Get(
            u"asked", nullptr,
            [=, this](result_t result, const auto& type, const auto& url) {
                ends.emplace_back(result, type, url), afterEnd();
            },
            [=, this](std::uint64_t, std::uint64_t, std::int32_t eta) {
                etas.push_back(eta), afterProgress();
            });
    }
    Transfer& transfer() { return *stack->transfers.back(); }
    void Answer(std::uint16_t status) {
        Transfer& ending = transfer();
        ending.End([status](auto& sink) {
            return sink.OnCompleted(u"asked", {.status = status, .contentType = "Text/XML"});
        });
        std::ignore = ending.Wait();
    }

    const InterfacePtr<Stack> stack = tuva::Make<Stack>();
    std::vector<End> ends;
    std::vector<std::int32_t> etas;
    std::unique_ptr<HttpClient> client;
};

const HttpClientTest::End kCancelled{tuva::eOperationCancelled, "", u"asked"};

TEST_F(HttpClientTest, RunsOneRequestAtATime) {
    stack->created = tuva::eClassNotFound;
    EXPECT_THROW(Start(), tuva::CheckResultFailedException);
    stack->created = sOk;
    Start([&] { Start(), throw std::runtime_error("goes no further"); });
    EXPECT_THROW(Start(), tuva::CheckFailedException);
    const auto sink = transfer().callback;
    Answer(299), Settle();
    transfer().effectiveUrl = "\xFF";
    Answer(300), Settle();
    EXPECT_EQ(sink->OnFailed(u"a second time", tuva::eUnexpected), sOk);
    Start();
    client->Cancel();
    std::ignore = transfer().Wait(), Settle();

    EXPECT_THAT(ends, ElementsAre(End(sOk, "text/xml", u"reached"),
                                  End(tuva::eUnspecifiedError, "text/xml", u"asked"), kCancelled));
    EXPECT_EQ(stack->creations, 2);
}

TEST_F(HttpClientTest, EstimatesTheTimeLeftFromTheLastFourSeconds) {
    Start();
    const auto after = [&](std::uint64_t moved, std::uint64_t total) {
        transfer().moved = moved, transfer().total = total;
        Advance(1s);
        return etas.back();
    };
    EXPECT_EQ(after(0, 1'000'000), -1);
    EXPECT_EQ(after(100'000, 1'000'000), 18'000);
    EXPECT_EQ(after(200'000, 0), -1);
    EXPECT_EQ(after(300'000, 1'000'000), 700'000 / 75);
    EXPECT_EQ(after(400'000, 1'000'000), 6'000);
    EXPECT_EQ(after(500'000, 1'000'000), 5'000);
    EXPECT_EQ(after(600'000, 1'000), 0);
    EXPECT_EQ(after(700'000, 1ull << 60), std::numeric_limits<std::int32_t>::max());
    EXPECT_EQ(after(10, 1'000'000), -1);
    Answer(200), Advance(5s);
    EXPECT_EQ(etas.size(), 9u);
}

TEST_F(HttpClientTest, TimesOutOnlyIfTheServerIsSilent) {
    Start();
    for (int minute = 0; minute < 14; ++minute) {
        transfer().moved = std::min(minute / 4, 2);
        EXPECT_THAT(ends, testing::IsEmpty()) << minute;
        for (int second = 0; second < 60; ++second) Advance(1s);
    }
    std::ignore = transfer().Wait(), Settle();
    ASSERT_EQ(ends.size(), 1u);
    EXPECT_EQ(std::get<result_t>(ends.front()), tuva::eOperationTimeout);
}

TEST_F(HttpClientTest, LeavesNoRequestBehindWhenStartingFails) {
    struct Refusing final : tuva::Implements<tuva::ITimer> {
        result_t Set(tuva::IRunnable*, std::uint32_t) override { return tuva::eUnexpected; }
        result_t SetRepeated(tuva::IRunnable*, std::uint32_t) override { return tuva::eUnexpected; }
        result_t Cancel(tuva::IRunnable*) override { return sOk; }
        result_t CancelAndWait(tuva::IRunnable*) override { return sOk; }
    };
    locator->Add<tuva::ITimer>(tuva::Make<Refusing>());
    EXPECT_THROW(Start(), tuva::CheckResultFailedException);
    EXPECT_FALSE(transfer().callback);
    locator->Add<tuva::ITimer>(timer);
    Start();
    Answer(200), Settle();
    EXPECT_THAT(ends, ElementsAre(End(sOk, "text/xml", u"reached")));
}

TEST_F(HttpClientTest, CancelsTheRequestAndWaitsWhenDestroyed) {
    Start([dying = client.get()] { dying->Get(u"again", nullptr, [](auto...) {}, {}); });
    client.reset();
    EXPECT_THAT(ends, ElementsAre(kCancelled));
    EXPECT_EQ(stack->transfers.size(), 1u);
}

TEST_F(HttpClientTest, CanBeDestroyedInItsCompletionCallback) {
    Start([&] { client.reset(); });
    Answer(200), Settle();
    EXPECT_FALSE(client);
}

TEST_F(HttpClientTest, CanBeDestroyedInItsProgressCallback) {
    Start([] {}, [&] { client.reset(); });
    Advance(1s), Advance(1s);
    EXPECT_EQ(etas.size(), 1u);
    EXPECT_THAT(ends, ElementsAre());
    EXPECT_FALSE(transfer().callback);
}

}  // namespace
}  // namespace product_platform
