// Controls one call to the portal.
#pragma once

#include <functional>
#include <mutex>

#include "host/framework/alarm.h"
#include "tuva/host/portal_client.h"
#include "tuva/scope_end.h"

namespace host {

// The response or `Cancel` ends the operation, whichever comes first.
class PortalOperation final : public tuva::Implements<tolk::IOperationController> {
public:
    explicit PortalOperation(std::function<void()> callBack) : callBack_(std::move(callBack)) {}

    // Calls back, unless the operation was canceled.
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
    // Releases what the callback holds: the module may stop long before the response is due.
    std::function<void()> Settle() {
        std::scoped_lock lock(mutex_);
        return std::exchange(callBack_, nullptr);
    }

    std::mutex mutex_;
    std::function<void()> callBack_;
    const tuva::windows::Event ended_ = MakeEvent(/*autoReset=*/false);
};

}  // namespace host
