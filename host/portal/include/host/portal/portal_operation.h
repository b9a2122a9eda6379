// The hold on one call of the simulated portal.
#pragma once

#include <functional>
#include <mutex>

#include "host/framework/alarm.h"
#include "tuva/host/portal_client.h"
#include "tuva/scope_end.h"

namespace host {

// Whoever comes first, the answer or Cancel, settles it.
class PortalOperation final : public tuva::Implements<tolk::IOperationController> {
public:
    explicit PortalOperation(std::function<void()> callBack) : callBack_(std::move(callBack)) {}

    // Calls back, unless the operation was cancelled.
    void Finish() {
        const auto callBack = Settle();
        if (!callBack) return;
        const tuva::AtScopeEnd end([this] { std::ignore = ended_.Set(); });
        callBack();
    }

    bool IsRunning() override { return ended_.Wait(0) != tuva::sOk; }
    tuva::result_t Wait(std::uint32_t milliseconds) override {
        const tuva::result_t waited = ended_.Wait(milliseconds);
        return waited == tuva::sFalse ? tuva::eOperationTimeout : waited;
    }
    tuva::result_t Cancel() override { return Settle() ? ended_.Set() : tuva::sOk; }

private:
    // What the callback holds goes with it: the module may have to stop long before the answer was due.
    std::function<void()> Settle() {
        std::scoped_lock lock(mutex_);
        return std::exchange(callBack_, nullptr);
    }

    std::mutex mutex_;
    std::function<void()> callBack_;
    const tuva::windows::Event ended_ = MakeEvent(/*autoReset=*/false);
};

}  // namespace host
