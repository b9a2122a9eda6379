// The exception that ends a send early.
#pragma once

#include <exception>

#include "bl/error_reports/report_types.h"

namespace bl::error_reports {

class SendingReportException : public std::exception {
public:
    explicit SendingReportException(error_reporting::SendResult result) : result(result) {}
    const char* what() const noexcept override { return "SendingReportException"; }

    const error_reporting::SendResult result;
};

}  // namespace bl::error_reports
