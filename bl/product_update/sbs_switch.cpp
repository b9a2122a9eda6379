#include "sbs_switch.h"

#include <mutex>

#include "tuva/exception.h"

namespace bl::product_update {

using namespace tuva;

class SbsSwitch::Completion final : public Implements<ISideBySideSwitchCallback> {
public:
    Completion(ITracer* tracer, SideBySide to, std::function<void(result_t)> done)
        : tracer_(tracer), to_(static_cast<std::uint32_t>(to)), done_(std::move(done)) {}

    result_t OnSwitched(result_t result, bool hasIgnoredErrors) override {
        if (hasIgnoredErrors) {
            TUVA_TRACE(tracer_.get(), 300) << "SBS hasIgnoredErrors";
            result = sOk;
        }
        if (Failed(result)) {
            TUVA_TRACE(tracer_.get(), 500) << "SBS switch to " << to_ << " failed, err: " << result;
        } else {
            TUVA_TRACE(tracer_.get(), 700) << "SBS has switched to " << to_;
        }
        return Guarded(tracer_.get(), [&] {
            if (const auto done = Take()) done(result);
        });
    }
    std::function<void(result_t)> Take() {
        const std::scoped_lock lock(mutex_);
        return std::exchange(done_, nullptr);
    }

private:
    const InterfacePtr<ITracer> tracer_;
    const std::uint32_t to_;
    std::mutex mutex_;
    std::function<void(result_t)> done_;
};

SbsSwitch::SbsSwitch(ITracer* tracer) : tracer_(tracer) {}
SbsSwitch::~SbsSwitch() {
    Cancel();
}

void SbsSwitch::Start(ISideBySideProtectionSwitch& protection, SideBySide to,
                      std::function<void(result_t)> done) {
    Cancel();
    const auto completion = Make<Completion>(tracer_, to, std::move(done));
    pending_ = {InterfacePtr(&protection), completion};
    const result_t started = protection.StartSwitch(to, completion.get(), pending_.cookie);
    if (Succeeded(started)) return;
    TUVA_TRACE(tracer_, 500) << "Failed to start switching SBS to " << static_cast<std::uint32_t>(to)
                             << ", err: " << started;
    Forget();
    if (const auto failed = completion->Take()) failed(started);
}

void SbsSwitch::Forget() {
    pending_ = {};
}

void SbsSwitch::Cancel() {
    const Pending pending = std::exchange(pending_, {});
    if (!pending.protection) return;
    static_cast<void>(pending.completion->Take());
    std::ignore = pending.protection->CancelSwitch(pending.cookie);
}

}  // namespace bl::product_update
