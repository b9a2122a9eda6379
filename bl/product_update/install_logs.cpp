#include "install_logs.h"

#include "switches.h"
#include "tuva/host/trace_control.h"
#include "tuva/windows/filesystem.h"

namespace bl::product_update {

using tuva::DateTime;

void InstallLogs::ReportIfDue(IErrorReportStarter& reports) {
    constexpr std::int64_t kPause = 182 * 24 * 3600;  // seconds
    const DateTime last = values_.lastErrorReportCreated, now = DateTime::Now();
    // A future date means that the clock was wrong.
    const bool isLongAgo =
        !last.IsValid() || last > now || now.ToEpochSeconds() - last.ToEpochSeconds() > kPause;
    TUVA_TRACE(tracer_, 700) << "Last error report time: " << last;
    TUVA_TRACE(tracer_, 700) << "Waited long enough since last report: " << isLongAgo;
    if (paths_.empty() || !isLongAgo || !ShouldSendRandomSample(locator_)) return;
    values_.lastErrorReportCreated = now;
    std::ignore = TUVA_TRY(tracer_, reports.StartErrorReport(paths_, ErrorReportType::Update));
}

void InstallLogs::Delete() {
    constexpr std::uint32_t kChannels[] = {1};
    const tuva::vector_t<tuva::string16_t> paths = std::exchange(paths_, {});
    if (IsProductUpdateTestMode(locator_)) {
        TUVA_TRACE(tracer_, 700) << "Skip DeleteInstallLogs because in test environment";
        return;
    }
    const bool isTracing = tuva::IsTracingEnabledForAny(locator_, kChannels);
    TUVA_TRACE(tracer_, 700) << "Tracing enabled: " << isTracing;
    if (isTracing) return;
    for (const tuva::string16_t& path : paths) {
        const tuva::result_t result = tuva::filesystem::DeleteFile(path);
        TUVA_TRACE(tracer_, 700) << "Remove " << path << ", result: " << result;
    }
}

}  // namespace bl::product_update
