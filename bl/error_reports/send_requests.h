// Converts callers' requests to settings for the sender.
#pragma once

#include "report_files.h"

namespace bl::error_reports {

// The request comes from another process. Throws if a file doesn't have exactly one type, or if a support
// request has the number "." or "..". If `archivePath` is set, nothing is uploaded.
ErrorReportsSenderSettings MakeSenderSettings(const ReportFiles& reportFiles, tuva::IEnvironment* environment,
                                              SendType type, const ErrorReportRequest& request,
                                              std::u16string_view archivePath);

// Moves the installer's logs to the other reports. If this throws, moved logs stay there.
ErrorReportsSenderSettings TakeInstallerLogs(const ReportFiles& reportFiles, tuva::IEnvironment* environment,
                                             bool afterCleanup, std::u16string_view miniLogPath,
                                             std::u16string_view sysInfoPath);

}  // namespace bl::error_reports
