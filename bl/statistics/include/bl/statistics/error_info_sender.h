// Lets logics report errors to the statistics.
#pragma once

#include "bl/statistics/reports.h"

namespace bl::statistics {

struct IErrorInfoStatisticsSender : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xDA86D56E};
    // The caller sets the first four fields.
    virtual tuva::result_t SendErrorInfo(const ErrorInfo& error) = 0;
};

}  // namespace bl::statistics
