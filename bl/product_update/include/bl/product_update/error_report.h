// After a failed installation the user is asked whether its logs may be sent.
#pragma once

#include "tuva/events.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace bl::product_update {

enum class ErrorReportType : std::uint32_t {
    Update = 0,
    Cleanup = 1,  // the previous version could not be removed
};

struct IErrorReportStarter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8CCF2DAC};
    // Copies the logs at once. Nothing happens while another report waits for its answer.
    virtual tuva::result_t StartErrorReport(const tuva::vector_t<tuva::string16_t>& logs,
                                            ErrorReportType type) = 0;
};

// The user's answer to the report that was created last.
struct IErrorReport : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x394CE6E8};
    virtual tuva::result_t Send() = 0;
    virtual tuva::result_t Cancel() = 0;
};

// For the user interface. No report is created before somebody has subscribed.
struct IErrorReportEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x833BB54E};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xFF087244};
    virtual tuva::result_t OnErrorReportCreated(ErrorReportType type, std::u16string_view logsFolder) = 0;
};

}  // namespace bl::product_update
