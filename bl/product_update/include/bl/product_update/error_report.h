// Asks the user whether to send the logs of a setup that failed.
#pragma once

#include "tuva/events.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace bl::product_update {

enum class ErrorReportType : std::uint32_t {
    Update = 0,
    Cleanup = 1,  // the previous version couldn't be removed
};

struct IErrorReportStarter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8CCF2DAC};
    // Copies the logs before returning. Does nothing while another report is pending.
    virtual tuva::result_t StartErrorReport(const tuva::vector_t<tuva::string16_t>& logs,
                                            ErrorReportType type) = 0;
};

// The user's answer to the pending report.
struct IErrorReport : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x394CE6E8};
    virtual tuva::result_t Send() = 0;
    virtual tuva::result_t Cancel() = 0;
};

// For the user interface. Reports wait for the first subscriber.
struct IErrorReportEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x833BB54E};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xFF087244};
    virtual tuva::result_t OnErrorReportCreated(ErrorReportType type, std::u16string_view logsFolder) = 0;
};

}  // namespace bl::product_update
