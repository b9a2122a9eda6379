#include <thread>

#include "ipm_fixture.h"

namespace bl::ipm {
namespace {

struct RequestThreadsTest : IpmFixture {
    struct Request {
        InterfacePtr<Listener> listener = tuva::Make<Listener>();
        bool isOwedAnAnswer = false;
    };

    // Three callers race with the engine's thread, while the agreement is repeatedly accepted and revoked.
    std::vector<Request> Race(const std::function<void()>& halfway) {
        constexpr std::size_t kCallers = 3, kEach = 60;
        StartDelayed();
        const auto service = Service();
        const auto subscriber = tuva::Make<Listener>();
        EXPECT_EQ(service->SubscribeToContentUpdates(kNews, nullptr, subscriber.get()), sOk);
        std::vector<Request> requests(kCallers * kEach);
        const std::jthread engineThread([&](std::stop_token stop) {
            for (int round = 0; !stop.stop_requested(); std::this_thread::yield())
                if (engine->Complete(round % 3 ? sOk : tuva::eNetworkError)) engine->Tell(), ++round;
        });
        std::vector<std::jthread> callers;
        for (std::size_t caller = 0; caller < kCallers; ++caller)
            callers.emplace_back([&, caller] {
                for (std::size_t index = 0; index < kEach; ++index) {
                    Request& request = requests[caller * kEach + index];
                    InterfacePtr<ICancellableRequest> handle;
                    const result_t added = service->GetUpdatedCustomizableContentAsync(
                        kNews, nullptr, request.listener.get(), &handle);
                    request.isOwedAnAnswer = added == sOk && (index % 3 != 0 || handle->Cancel() != sOk);
                    if (caller == 0 && index % 5 == 4) AnswerEula(index % 10 == 9);
                    if (caller == 1 && index == kEach / 2) halfway();
                }
            });
        callers.clear();
        return requests;
    }

    void Finish() {
        while (engine->Complete()) continue;
        Settle();
    }
};

TEST_F(RequestThreadsTest, AnswersEveryRemainingRequestExactlyOnce) {
    const auto requests = Race([] {});
    Finish();
    for (const Request& request : requests)
        EXPECT_EQ(request.listener->Take().size(), request.isOwedAnAnswer);
}

TEST_F(RequestThreadsTest, ReleasesAllRequestsWhenStopping) {
    const auto requests = Race([&] { Fire(&IGoingToStopEvent::OnGoingToStop); });
    Finish();
    for (const Request& request : requests) {
        EXPECT_LE(request.listener->Take().size(), request.isOwedAnAnswer);
        request.listener->AddRef();
        EXPECT_EQ(request.listener->Release(), 1u);
    }
}

}  // namespace
}  // namespace bl::ipm
