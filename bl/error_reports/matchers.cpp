/*
 * Recognizes report files by name and picks those that belong to a crash. MakeReportFileMatchers
 * builds an ordered list of mask and regular expression matchers; a match yields a type and, where
 * the name holds them, an upper-case tag and a process ID. SummarizeDumps turns collected files
 * into the first dump time of each process and the time of the last system crash.
 * SelectFilesRelatedToDumps then compares tags, IDs and creation times with that summary, so both
 * steps rely on tags having the same form as kWerTag and kDriverTag.
 */
#include "matchers.h"

#include <regex>

#include "dump_names.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"

namespace bl::error_reports {
namespace {

using namespace report_file_type;
using tuva::string16_t;

class MaskMatcher final : public ReportFileMatcher {
public:
    MaskMatcher(std::uint32_t type, string16_t mask) : ReportFileMatcher(type), mask_(std::move(mask)) {}

    bool Match(std::u16string_view path, FoundReportFile& found) const override {
        if (!tuva::filesystem::MatchPathWithMask(path, mask_)) return false;
        // The tag and the ID are reset too, so a reused `found` carries nothing over from an
        // earlier match.
        found.type = GetType();
        found.tag.clear();
        found.tagValue = 0;
        return true;
    }

private:
    const string16_t mask_;
};

// Numbers of the groups with the process ID and the tag. 0 means none.
struct Groups {
    int value = 0;
    int tag = 0;
    std::u16string_view fixedTag = {};
};

class RegexMatcher final : public ReportFileMatcher {
public:
    // The standard library has no regular expressions for char16_t. Widening each unit separately keeps the
    // positions.
    RegexMatcher(std::uint32_t type, std::u16string_view pattern, Groups groups)
        : ReportFileMatcher(type),
          expression_(std::wstring(pattern.begin(), pattern.end()),
                      std::regex::ECMAScript | std::regex::icase),
          groups_(groups) {}

    // Matches the name without its folders, and the whole of it. `found` stays untouched unless
    // everything fits, so the next matcher can be tried with it.
    bool Match(std::u16string_view path, FoundReportFile& found) const override {
        const std::u16string_view name = tuva::filesystem::GetFileName(path);
        const std::wstring wide(name.begin(), name.end());
        std::wsmatch match;
        if (!std::regex_match(wide, match, expression_)) return false;
        const auto group = [&](int n) { return name.substr(match.position(n), match.length(n)); };

        // Without an ID group the value is 0, which still counts as a match. An ID that doesn't
        // fit 32 bits gives no value, and the name is rejected.
        const auto value = groups_.value ? ParseDecimal<std::uint32_t>(group(groups_.value)) : 0u;
        if (!value) return false;
        const std::u16string_view tag = groups_.tag ? group(groups_.tag) : groups_.fixedTag;
        found.type = GetType();
        // Only the part before the first dot is kept, so "PERF.HAND" becomes "PERF". Upper case is
        // needed because the patterns ignore case, while tags are compared exactly later.
        found.tag = tag.substr(0, tag.find(u'.'));
        for (char16_t& unit : found.tag) unit = tuva::text::ToUpper(unit);
        found.tagValue = *value;
        return true;
    }

private:
    const std::wregex expression_;
    const Groups groups_;
};

// Lets a process name such as "a.exe" match only a real dot, and not any character.
string16_t EscapeDots(std::u16string_view text) {
    string16_t escaped;
    for (const char16_t unit : text) {
        if (unit == u'.') escaped += u'\\';
        escaped += unit;
    }
    return escaped;
}

// Only sets marks and never clears them, so calls for several processes add up. The map's keys
// point into the tags in `files`, which must not change meanwhile.
void MarkFilesOfProcess(std::uint32_t id, const DumpSummary::Process& process, const CollectedFiles& files,
                        std::vector<bool>& related) {
    std::map<std::u16string_view, std::size_t> lastOfOthers;  // by tag
    for (std::size_t i = 0; i < files.size(); ++i) {
        const CollectedReportFile& file = files[i];
        const bool earlier = file.createTime < process.firstDump;
        // A dump with the tag "WER" doesn't tell the kind of process, so the ID alone decides
        // then.
        const bool own = file.tagValue == id && (file.tag == process.name || process.name == kWerTag);
        const bool ofDriver = file.type == Trace && file.tag == kDriverTag && file.tagValue == 0;
        if (own || (earlier && ofDriver)) {
            // Earlier files with the process's own tag but another ID are left out by the next
            // condition: they come from other runs of the same kind of process.
            related[i] = true;
        } else if (earlier && file.tag != process.name) {
            // The first file of a tag enters with its own index, and a later created one replaces
            // it. Files with an empty tag share one entry.
            std::size_t& last = lastOfOthers.try_emplace(file.tag, i).first->second;
            if (file.createTime > files[last].createTime) last = i;
        }
    }
    for (const auto& [tag, last] : lastOfOthers) related[last] = true;
}

}  // namespace

Matchers MakeReportFileMatchers(tuva::ITracer* tracer, std::u16string_view tracePrefix,
                                std::u16string_view dumpPrefix,
                                const tuva::vector_t<string16_t>& watchedProcesses,
                                std::u16string_view secondDumpPrefix) {
    Matchers matchers;
    const auto addMask = [&](std::uint32_t type, string16_t mask) {
        matchers.push_back(std::make_shared<MaskMatcher>(type, std::move(mask)));
    };
    const auto addRegex = [&](std::uint32_t type, const string16_t& pattern, Groups groups) {
        try {
            matchers.push_back(std::make_shared<RegexMatcher>(type, pattern, groups));
        } catch (const std::regex_error& error) {
            TUVA_TRACE(tracer, 300) << "Invalid report file pattern " << pattern << ": " << error.what();
        }
    };
    // Cuts the prefix at "PRIVATE", so that names with and without that part both match. A prefix
    // without it is used whole.
    const string16_t trace(tracePrefix.substr(0, tracePrefix.find(u"PRIVATE")));
    const string16_t dump(dumpPrefix), secondDump(secondDumpPrefix);
    const string16_t version = uR"((?:\.[0-9]+){4}[^_]*)";
    // After the prefix, ".1.2.3.4_05.17_10.30_1234.abc.x.dmp" gives the ID 1234 and the tag "ABC"
    // with the dump pattern below.
    const string16_t versionDatePid = version + uR"((?:_[0-9]+\.[0-9]+){2}_([0-9]+))";
    constexpr Groups kIdThenTag{.value = 1, .tag = 2}, kOfWindows{.value = 1, .fixedTag = kWerTag};

    addMask(ReportArchiveFile, dump + u"*.zip");
    addMask(DumpWriterLog, dump + u"*dumpwriter.log");
    addMask(PerformanceTrace, trace + u"*PERF.FULL.etl");
    addMask(DumpStatistics, dump + u"*.stat");
    addRegex(Dump, u"^(?:" + dump + u"|" + secondDump + u"|QOT)" + versionDatePid + uR"(\.(.{3}).*\.dmp$)",
             kIdThenTag);
    for (const string16_t& process : watchedProcesses) {
        const string16_t rawDump = EscapeDots(process + u".([0-9]+).dmp");
        addRegex(Dump, rawDump, kOfWindows);
        addRegex(DumpStatistics, rawDump + uR"(\.stat)", kOfWindows);
    }
    addRegex(Trace, u"^" + trace + versionDatePid + uR"(\.(.{3}).*\.log$)", kIdThenTag);
    addRegex(Trace, u"^" + trace + versionDatePid + uR"(\.(PERF\.HAND|DRV).*\.etl$)", kIdThenTag);
    // These names have no process ID, so the value stays 0. MarkFilesOfProcess recognizes driver
    // traces by exactly this tag and value.
    addRegex(Trace, u"^" + trace + version + uR"(\.DRV.*\.etl$)", {.fixedTag = kDriverTag});
    // The kind of process comes before the ID here, so the group numbers are swapped. An end like
    // ".1234_0001.log" still gives the ID 1234.
    addRegex(
        Trace,
        u"^" + trace +
            uR"((?:\.[0-9]+){4}[^.]*(?:\.|_)([^_]*)_[0-9]+-[0-9]+-[0-9]+T[0-9]+\.([0-9]+)(?:_\d{4})?\.log$)",
        {.value = 2, .tag = 1});
    addRegex(Trace, uR"(^troubleshoot_[0-9]+\.[0-9]+\.[0-9]{4}_[0-9]+\.[0-9]+\.[0-9]+\.log$)", {});
    // Unsent installer logs. They aren't offered to the user, but are removed when they are old.
    addMask(InstallerLog, string16_t(kInstallerLogPrefix) + u".*");
    addMask(InstallerCleanupLog, string16_t(kCleanupLogPrefix) + u".*");
    return matchers;
}

Matchers SelectMatchers(const Matchers& matchers, std::uint32_t typeMask) {
    Matchers selected;
    // Keeps the order, because the first match counts.
    for (const auto& matcher : matchers)
        if (matcher->GetType() & typeMask) selected.push_back(matcher);
    return selected;
}

DumpSummary SummarizeDumps(const CollectedFiles& files) {
    DumpSummary summary;
    for (const CollectedReportFile& file : files) {
        if (file.type == Dump || file.type == PerformanceTrace) {
            // The first file with an ID sets the name, and later ones can only move the time back:
            // dumps at 10:00 and 09:00 give 09:00.
            auto& process =
                summary.processes.insert({file.tagValue, {file.tag, file.createTime}}).first->second;
            process.firstDump = std::min(process.firstDump, file.createTime);
        } else if (file.type == SystemCrashDump) {
            if (!summary.lastSystemDump.IsValid() || file.createTime > summary.lastSystemDump)
                summary.lastSystemDump = file.createTime;
        }
    }
    return summary;
}

void SelectFilesRelatedToDumps(const DumpSummary& dumps, CollectedFiles& files) {
    std::vector<bool> related(files.size());
    // All marking must end before files are moved out, since marks are found by index. With
    // neither a process nor a system crash in `dumps`, nothing is kept.
    for (const auto& [id, process] : dumps.processes) MarkFilesOfProcess(id, process, files, related);
    CollectedFiles kept;
    for (std::size_t i = 0; i < files.size(); ++i)
        if (related[i] || (dumps.lastSystemDump.IsValid() && files[i].createTime <= dumps.lastSystemDump))
            kept.push_back(std::move(files[i]));
    files = std::move(kept);
}

}  // namespace bl::error_reports
