#include "fetch.h"

#include "host/console/console.h"
#include "host/http/failures.h"
#include "host/process/require.h"
#include "http_stack.h"
#include "tuva/text.h"

namespace host::http {
namespace {

using tuva::result_t;

constexpr std::chrono::seconds kPatience{10};  // then the console accepts commands again
constexpr std::uint32_t kConnectTimeoutMs = 8'000;

std::string WordAnswer(Request& request, const HttpResponse& response) {
    std::uint64_t other = 0, size = 0;
    tuva::string8_t url;
    Require(request.GetProgress(other, other, other, size));
    Require(request.GetEffectiveUrl(url));
    return "Status " + std::to_string(response.status) + ", " + std::to_string(size) + " bytes from " +
           std::string(url);
}

// The result of a fetch, shown by the callback if the command has ended.
struct Outcome {
    std::mutex mutex;
    bool late = false;
    std::optional<result_t> result;
    std::string words;
};

struct Fetches {
    std::mutex mutex;
    std::vector<tuva::InterfacePtr<Request>> requests;
};

}  // namespace

void Fetch(Console& console, Arguments arguments) {
    tuva::string16_t url;
    Require(Succeeded(tuva::text::Utf8ToUtf16(arguments[0], url)), WordFailure(eInvalidUrl));
    const auto request =
        tuva::Make<Request>(*console.host.locator, url, RequestParams{.connectTimeoutMs = kConnectTimeoutMs},
                            nullptr, nullptr, nullptr, nullptr);
    const auto outcome = std::make_shared<Outcome>();
    console.host.Get<HttpStack>().Start(
        request, [request, outcome, voice = console.voice](result_t result, const HttpResponse& response) {
            std::scoped_lock lock(outcome->mutex);
            outcome->words = Failed(result) ? WordFailure(result) : WordAnswer(*request, response);
            outcome->result = result;
            if (outcome->late)
                Failed(result) ? voice->Warn("fetch: " + outcome->words) : voice->Show(outcome->words);
        });
    {
        Fetches& fetches = console.host.Get<Fetches>();
        std::scoped_lock lock(fetches.mutex);
        std::erase_if(fetches.requests, [](const auto& other) { return other->HasEnded(); });
        fetches.requests.push_back(request);
    }
    console.host.Settle(kPatience);
    if (!request->AwaitRest(Deadline())) {  // later commands must not wait for a silent server
        Fetches& fetches = console.host.Get<Fetches>();
        std::scoped_lock lock(fetches.mutex);
        std::erase(fetches.requests, request);
    }

    std::scoped_lock lock(outcome->mutex);
    outcome->late = !outcome->result;
    if (outcome->late) return console.Say("The request continues in the background.");
    Require(Succeeded(*outcome->result), outcome->words);
    console.Say(outcome->words);
}

bool AwaitFetches(Host& host, Deadline deadline) {
    Fetches& fetches = host.Get<Fetches>();
    std::unique_lock lock(fetches.mutex);
    const auto requests = fetches.requests;
    lock.unlock();
    return std::ranges::all_of(requests, [&](const auto& request) { return request->AwaitRest(deadline); });
}

}  // namespace host::http
