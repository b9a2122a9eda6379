/*
 * Keeps secure desktop verdicts in memory, one per session, each with a token and the moment at
 * which it lapses. Set works out that moment from the uptime and replaces the session's entry, and
 * Get reports whether the verdict still holds and gives out the token if it does. Both reach the
 * map under one mutex.
 */
#include <algorithm>
#include <limits>
#include <mutex>
#include <unordered_map>

#include "bl/core/package.h"
#include "bl/crypto/operation.h"
#include "bl/security/secure_desktop_sessions.h"
#include "tuva/windows/system.h"

namespace huxwend_common::secure_desktop {
namespace {

using authentication::IAuthenticationToken;
using tuva::result_t;
using Token = tuva::InterfacePtr<IAuthenticationToken>;

std::int64_t Now() {
    return static_cast<std::int64_t>(tuva::GetTickCount64());
}

class SecureDesktopVerdictsStorage final : public tuva::Implements<ISecureDesktopVerdictsStorage> {
public:
    static constexpr tuva::ClassId kClassId{0xA7732143};

    explicit SecureDesktopVerdictsStorage(tuva::IServiceLocator& locator)
        : tracer_(tuva::Get<tuva::ITracer>(locator)) {}

    result_t Get(SessionId id, bool& actual, Token& token) override {
        const Operation operation(tracer_.get(), kName, __func__);
        return operation.Run([&] {
            std::scoped_lock lock(mutex_);
            const auto found = verdicts_.find(id);
            // For an unknown session, `actual` and `token` keep the values that the caller gave
            // them.
            if (found == verdicts_.end()) return operation.Trace("verdict not found");
            // The comparison is strict: a verdict set at 5000 for 300 ticks holds at 5299 but not
            // at 5300, and a time to live of 0 never holds.
            actual = found->second.expiry > Now();
            operation.Trace("verdict found: actual = ", actual ? "true" : "false");
            if (actual) token = found->second.token;
        });
    }

    result_t Set(SessionId id, std::int64_t timeToLive, IAuthenticationToken* token) override {
        const Operation operation(tracer_.get(), kName, __func__);
        return operation.Run([&] {
            operation.Trace("set verdict: time to live = ", timeToLive / kTicksPerSecond, "s");
            const std::int64_t now = Now();
            // Limits the sum to the largest value, because signed overflow is undefined. With now
            // = 5000 and the largest time to live, the expiry is exactly the maximum.
            Verdict verdict{now + std::min(timeToLive, std::numeric_limits<std::int64_t>::max() - now),
                            Token(token)};
            std::scoped_lock lock(mutex_);
            // A new session first gets an empty entry. `verdict` must stay declared before `lock`,
            // since locals are destroyed in reverse order.
            std::swap(verdicts_[id], verdict);  // releases the old token outside the lock
        });
    }

private:
    static constexpr char kName[] = "secure_desktop::SecureDesktopVerdictsStorage";

    struct Verdict {
        std::int64_t expiry = 0;  // as uptime, so that setting the clock back extends nothing
        Token token;
    };

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    std::mutex mutex_;
    std::unordered_map<SessionId, Verdict> verdicts_;
};

}  // namespace
}  // namespace huxwend_common::secure_desktop

namespace bl::security {
using product_platform::ServiceObject;
extern const ServiceObject kSecureDesktopVerdictsStorage =
    ServiceObject::Of<huxwend_common::secure_desktop::SecureDesktopVerdictsStorage>();
}  // namespace bl::security
