// The hold on one call of the simulated portal.
#pragma once

#include <atomic>
#include <functional>

#include "host/framework/alarm.h"
#include "tuva/host/portal_client.h"

namespace host {

// Whoever comes first, the answer or Cancel, settles it.
class PortalOperation final : public tuva::Implements<tolk::IOperationController> {
public:
    // Calls back, unless the operation was cancelled.
    void Finish(const std::function<void()>& callBack) {
        if (settled_.exchange(true)) return;
        const std::shared_ptr<void> end(nullptr, [this](void*) { std::ignore = ended_.Set(); });
        callBack();
    }

    bool IsRunning() override { return ended_.Wait(0) != tuva::sOk; }
    tuva::result_t Wait(std::uint32_t milliseconds) override {
        const tuva::result_t waited = ended_.Wait(milliseconds);
        return waited == tuva::sFalse ? tuva::eOperationTimeout : waited;
    }
    tuva::result_t Cancel() override { return settled_.exchange(true) ? tuva::sOk : ended_.Set(); }

private:
    std::atomic<bool> settled_ = false;
    const tuva::windows::Event ended_ = MakeEvent(/*autoReset=*/false);
};

}  // namespace host
