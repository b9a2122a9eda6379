// State and result of the updater's last run.
#pragma once

#include "tuva/datetime.h"
#include "tuva/object.h"

namespace product_platform {

// Rollbacks count as runs. Runs that were stopped don't count as failed.
struct IUpdateState : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7911C7F5};
    virtual bool IsLastUpdateFailed() = 0;
    virtual tuva::DateTime GetLastUpdateTime() = 0;  // when it ended; invalid before the first run
    // Both functions lock the product's states.
    virtual bool IsUpdateRunning() = 0;
    virtual void SetUpdateRunning(bool running) = 0;
};

struct IUpdateStateChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x37678630};
    // Fired when a run has ended, while the product's states are locked.
    virtual tuva::result_t OnUpdateStateChanged() = 0;
};

}  // namespace product_platform
