// Console output about the updater's runs, and the command that publishes hotfixes.
#include <sstream>

#include "bl/updater/auto_update.h"
#include "bl/updater/update_categories.h"
#include "bl/updater/update_controller.h"
#include "commands.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "ostrel/records/profile.h"

namespace host::updater {
namespace {

using namespace product_platform;
using ost::TaskState;

// Returns a text such as "2 h 5 min", rounded to minutes.
std::string InWords(std::int64_t seconds) {
    // Adding 30 rounds to the nearest minute: 7490 s give 7520 / 60 = 125 minutes, or "2 h 5 min".
    // 29 s give "0 min", and 7200 s just "2 h".
    const std::int64_t minutes = (seconds + 30) / 60;
    const std::string rest = std::to_string(minutes % 60) + " min";
    if (minutes < 60) return rest;
    return std::to_string(minutes / 60) + " h" + (minutes % 60 ? " " + rest : "");
}

ost::cProfile ReadTask(Host& host, std::string_view name) {
    ost::cProfile task;
    Require(ost_tuva::OstrelErrorToTuvaResult(host.framework->taskManager().GetProfileInfo(name, task)));
    return task;
}

bool IsUnderWay(const ost::cProfile& task) {
    return task.state == TaskState::Starting || task.state == TaskState::Running;
}

// The order of the checks matters. A task under way is reported first, whatever its last run was,
// and a last run time of 0 must be handled before an age is computed from it.
std::string DescribeRun(const ost::cProfile& task) {
    if (IsUnderWay(task)) return "in progress";
    if (task.lastRunTime == 0) return task.state == TaskState::NeverRun ? "none yet" : "interrupted";
    const std::int64_t age = tuva::DateTime::Now().ToEpochSeconds() - task.lastRunTime;
    // The age is negative if the clock was set back after the run; it then counts as 0 minutes.
    const std::string when = InWords(std::max<std::int64_t>(age, 0)) + " ago, ";
    // States other than "failed" and "completed" are shown as "stopped".
    if (task.state != TaskState::Failed)
        return when + (task.state == TaskState::Completed ? "completed" : "stopped");
    return when + "failed: " + PlainWords(ost_tuva::OstrelErrorToTuvaResult(ost::error_t{task.result}));
}

// Offers a small text in place of a real library. For the name "a", the file is "hotfix-a.dll" in
// the product folder and contains the line "hotfix a".
void PublishHotfix(Console& console, Arguments arguments) {
    const std::string& name = arguments[1];
    std::istringstream content("hotfix " + name + "\n");
    Offer(console, kPatchComponent,
          {.name = Wide("hotfix-" + name + ".dll"), .folder = Folder::Product, .hotfix = Wide(name)},
          content);
}

}  // namespace

Lines DescribeLastRun(Host& host) {
    Lines lines{DescribeRun(ReadTask(host, kUpdaterTask))};
    ost::cProfile rollback;
    // Unlike the updater's task, the rollback task may be unknown or never run; its line is then
    // left out.
    if (Succeeded(host.framework->taskManager().GetProfileInfo(kRollbackTask, rollback)) &&
        rollback.state != TaskState::NeverRun)
        lines.push_back("rollback " + DescribeRun(rollback));
    return lines;
}

Lines DescribeNextRun(Host& host) {
    if (IsUnderWay(ReadTask(host, kUpdaterTask))) return {"scheduled when the current run ends"};
    ost::ScheduleSettings armed;
    // Asks for the schedule instead of the profile. A failure here is an answer, "not scheduled",
    // and not an error of the command.
    if (Failed(host.framework->taskManager().GetProfileInfo(kUpdaterTask, armed))) return {"not scheduled"};
    const std::int64_t seconds = ost::SecondsBetween(ost::LocalNow(), armed.nextRunTime);
    // A time that has been reached or passed is shown as "due". One that is 20 s ahead is shown as
    // "in 0 min", because of the rounding.
    return {(seconds > 0 ? "in " + InWords(seconds) : "due") +
            (armed.waitForInternet ? ", if the Internet is available" : "")};
}

Lines DescribeAutomatic(Host& host) {
    const ost::cProfile task = ReadTask(host, kUpdaterTask);
    if (!task.cfg.enabled || task.cfg.schedule.mode != ost::ScheduleMode::Automatic) return {"no"};
    const auto updates = tuva::Get<IAutoUpdateInfo>(*host.locator);
    std::uint32_t success = 0, failure = 0;
    Require(updates->GetSuccessPeriod(success));
    Require(updates->GetFailurePeriod(failure));
    // The periods are in minutes, and InWords expects seconds. The 64-bit factor keeps the product
    // from overflowing 32 bits: a period of 90 becomes 5400 s, or "1 h 30 min".
    return {"yes, " + InWords(success * std::int64_t{60}) + " after a success and " +
            InWords(failure * std::int64_t{60}) + " after a failure"};
}

Lines DescribeFilters(Host& host) {
    tuva::string16_t filters;
    Require(tuva::Get<IUpdateFilters>(*host.locator)->GetServiceFilters(filters));
    return {Narrow(filters)};
}

// Without `extern`, a constant at namespace scope would be visible only in this file.
extern const Command kPublishHotfix{
    "publish", "hotfix NAME", "Offer a hotfix to the updater", PublishHotfix,
    "After the update and a reboot, \"status\" shows the hotfix. \"task RollbackUpdate start\" restores the\n"
    "files that the last update replaced."};

}  // namespace host::updater
