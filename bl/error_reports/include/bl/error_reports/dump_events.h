// What a check for new crash dumps has found.
#pragma once

#include "tuva/datetime.h"
#include "tuva/events.h"
#include "tuva/string.h"

namespace error_reporting {

// Told on a thread of the pool.
struct IErrorReportingEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2DD1C7E5};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x203E73A3};
    // A crash of the product is told once. One of the system has neither process nor module, and is told by
    // every check until the user has seen it.
    virtual tuva::result_t OnNewDump(const tuva::string16_t& process, const tuva::string16_t& module,
                                     bool kernelDump, tuva::DateTime dumpTime) = 0;
    // Ends every check.
    virtual tuva::result_t OnNewDumpsChecked(bool found) = 0;
};
using IErrorReportingEventsSubscription = tuva::ISubscriptionTo<IErrorReportingEvents>;

}  // namespace error_reporting
