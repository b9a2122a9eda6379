// Classifies report files by their names, and selects the files that belong to a crash.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "bl/error_reports/report_types.h"

namespace bl::error_reports {

using namespace error_reporting;

inline constexpr std::u16string_view kWerTag = u"WER";  // for dumps written by Windows
inline constexpr std::u16string_view kDriverTag = u"DRV";

struct FoundReportFile {
    tuva::string16_t path;
    std::uint32_t type = 0;
    tuva::string16_t tag;        // kind of process, usually three letters
    std::uint32_t tagValue = 0;  // process ID
};

struct CollectedReportFile : ReportFileInfo {
    tuva::DateTime createTime;
    tuva::string16_t tag;
    std::uint32_t tagValue = 0;
};
using CollectedFiles = std::vector<CollectedReportFile>;

class ReportFileMatcher {
public:
    explicit ReportFileMatcher(std::uint32_t type) : type_(type) {}
    virtual ~ReportFileMatcher() = default;

    // On a match, sets everything in `found` except its path.
    virtual bool Match(std::u16string_view path, FoundReportFile& found) const = 0;
    std::uint32_t GetType() const { return type_; }

private:
    const std::uint32_t type_;
};
using Matchers = std::vector<std::shared_ptr<const ReportFileMatcher>>;  // the first match counts

// The prefixes become parts of regular expressions. Invalid expressions are traced and skipped.
Matchers MakeReportFileMatchers(tuva::ITracer* tracer, std::u16string_view tracePrefix,
                                std::u16string_view dumpPrefix,
                                const tuva::vector_t<tuva::string16_t>& watchedProcesses,
                                std::u16string_view secondDumpPrefix);
Matchers SelectMatchers(const Matchers& matchers, std::uint32_t typeMask);

// Returns a number only if the text consists of decimal digits and fits the type.
template <class Number>
std::optional<Number> ParseDecimal(std::u16string_view text) {
    if (text.empty()) return std::nullopt;
    Number number = 0;
    for (const char16_t unit : text)
        if (unit < u'0' || unit > u'9' || __builtin_mul_overflow(number, 10, &number) ||
            __builtin_add_overflow(number, unit - u'0', &number))
            return std::nullopt;
    return number;
}

struct DumpSummary {
    struct Process {
        tuva::string16_t name;
        tuva::DateTime firstDump;
    };
    std::map<std::uint32_t, Process> processes;  // by process ID
    tuva::DateTime lastSystemDump = tuva::DateTime::Invalid();
};
DumpSummary SummarizeDumps(const CollectedFiles& files);
// Keeps the files of crashed processes, earlier driver traces, and the last earlier file of each other kind
// of process. After a system crash, keeps all earlier files.
void SelectFilesRelatedToDumps(const DumpSummary& dumps, CollectedFiles& files);

}  // namespace bl::error_reports
