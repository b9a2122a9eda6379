// How the last run of the updater went.
#pragma once

#include "tuva/datetime.h"
#include "tuva/object.h"

namespace product_platform {

// A run that was stopped, and a rollback, count as runs that did not fail.
struct IUpdateState : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7911C7F5};
    virtual bool IsLastUpdateFailed() = 0;
    virtual tuva::DateTime GetLastUpdateTime() = 0;  // when it ended; all bits set before the first
    // These two take the lock of the product's states.
    virtual bool IsUpdateRunning() = 0;
    virtual void SetUpdateRunning(bool running) = 0;
};

struct IUpdateStateChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x37678630};
    // A run has ended. The lock of the product's states is held.
    virtual tuva::result_t OnUpdateStateChanged() = 0;
};

}  // namespace product_platform
