// Helpers for logics that other processes call.
#pragma once

#include "bl/core/logic_base.h"
#include "tuva/windows/sync.h"

namespace product_platform {

// Gets the process whose remote call this thread serves, or else this process.
tuva::result_t GetCallerProcessId(std::uint32_t& processId);

// Delays a logic's callers, at most until the product stops. The logic calls End in its Shutdown.
class CallerDelay {
public:
    explicit CallerDelay(const LogicBase& logic);

    // Returns false if the product stops.
    bool Wait(std::uint32_t milliseconds) const;
    void End() { std::ignore = ended_.Set(); }

private:
    const std::shared_ptr<ILogicContainer> container_;
    tuva::windows::Event ended_;
};

}  // namespace product_platform
