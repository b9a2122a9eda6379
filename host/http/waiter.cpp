#include "waiter.h"

#include "tuva/exception.h"

namespace host::http {
namespace {

winapi::Clock& Clock() {
    return winapi::Machine::Current().clock();
}

std::shared_ptr<CURLM> MakeMulti() {
    static const bool ready = curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
    CURLM* const multi = ready ? curl_multi_init() : nullptr;
    if (!multi) throw tuva::ResultCodeException(tuva::eInsufficientResources);
    return {multi, curl_multi_cleanup};
}

}  // namespace

Waiter::Uptime Waiter::DeadlineIn(std::uint32_t milliseconds) {
    return milliseconds ? Clock().Uptime() + std::chrono::milliseconds(milliseconds) : kNever;
}

Waiter::Waiter()
    : multi_(MakeMulti()), jumps_(Clock().OnJump([multi = multi_] { curl_multi_wakeup(multi.get()); })) {}

void Waiter::Check(Uptime deadline) const {
    if (cancelled_) throw tuva::ResultCodeException(tuva::eOperationCancelled);
    if (Clock().Uptime() >= deadline) throw tuva::ResultCodeException(tuva::eOperationTimeout);
}

void Waiter::Wait(Uptime deadline) const {
    Check(deadline);
    const std::int64_t left =
        std::chrono::duration_cast<std::chrono::milliseconds>(deadline - Clock().Uptime()).count();
    const int timeout = std::clamp<std::int64_t>(left + 1, 0, std::numeric_limits<int>::max());
    tuva::Check(curl_multi_poll(multi(), nullptr, 0, timeout, nullptr) == CURLM_OK);
    Check(deadline);
}

}  // namespace host::http
