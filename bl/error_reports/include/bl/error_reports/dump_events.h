// Events of the checks for new crash dumps.
#pragma once

#include "tuva/datetime.h"
#include "tuva/events.h"
#include "tuva/string.h"

namespace error_reporting {

// Called on a thread of the thread pool.
struct IErrorReportingEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2DD1C7E5};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x203E73A3};
    // Announces each crash of the product once, if its ".stat" file can be read. System crashes have an empty
    // process and module, and are announced by every check until the user has seen them.
    virtual tuva::result_t OnNewDump(const tuva::string16_t& process, const tuva::string16_t& module,
                                     bool kernelDump, tuva::DateTime dumpTime) = 0;
    // Called after a check has announced all dumps.
    virtual tuva::result_t OnNewDumpsChecked(bool found) = 0;
};
using IErrorReportingEventsSubscription = tuva::ISubscriptionTo<IErrorReportingEvents>;

}  // namespace error_reporting
