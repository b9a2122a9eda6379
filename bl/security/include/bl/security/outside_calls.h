// For logics that other processes call.
#pragma once

#include "bl/core/logic_base.h"
#include "tuva/windows/sync.h"

namespace product_platform {

// Whose remote call this thread serves; outside of such calls the own process.
tuva::result_t GetCallerProcessId(std::uint32_t& processId);

// Lets a logic's callers wait until the product stops. The logic ends it in its Shutdown.
class CallerDelay {
public:
    explicit CallerDelay(const LogicBase& logic);

    // False when the product stops.
    bool Wait(std::uint32_t milliseconds) const;
    void End() { std::ignore = ended_.Set(); }

private:
    const std::shared_ptr<ILogicContainer> container_;
    tuva::windows::Event ended_;
};

}  // namespace product_platform
