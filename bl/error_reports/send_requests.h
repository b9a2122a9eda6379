// What callers ask to be sent, as the sender takes it.
#pragma once

#include "report_files.h"

namespace bl::error_reports {

// The request comes from another process. Throws for files that can't be report files. With an archive path
// nothing will be uploaded.
ErrorReportsSenderSettings MakeSenderSettings(const ReportFiles& reportFiles, tuva::IEnvironment* environment,
                                              SendType type, const ErrorReportRequest& request,
                                              std::u16string_view archivePath);

// The logs of an installation that failed, moved to the other reports. Throws; what was moved by then stays.
ErrorReportsSenderSettings TakeInstallerLogs(const ReportFiles& reportFiles, tuva::IEnvironment* environment,
                                             bool afterCleanup, std::u16string_view miniLogPath,
                                             std::u16string_view sysInfoPath);

}  // namespace bl::error_reports
