/*
 * Walks the process list once per enabled application and tests image paths against its pattern.
 * The request carries state between calls: its flags hold the previous result, the answer depends
 * on them, and then they are overwritten.
 */
#include "sleeping_mode.h"

#include "path_pattern.h"

namespace bl::product {
namespace {

using tuva::InterfacePtr;
using tuva::result_t;
using namespace tuva::app_ctrl;

bool IsRunning(IProcessEnumerator& processes, const PathPattern& pattern) {
    InterfacePtr<IProcess> process;
    tuva::string16_t path;
    // Processes whose path can't be read are skipped.
    while (processes.Next(process) == tuva::sOk)
        if (tuva::Succeeded(process->GetImagePath(path)) && pattern.Matches(path)) return true;
    return false;
}

}  // namespace

ost::error_t FindRunningApplications(IProcessProvider& provider, ost::cSleepingModeInfo& request) {
    InterfacePtr<IProcessEnumerator> processes;
    if (const result_t result = provider.EnumProcesses(processes); tuva::Failed(result))
        return ost_tuva::TuvaResultToOstrelError(result);
    ost::error_t answer = ost::eNothingFound;
    for (ost::SleepingModeApplication& application : request.applications) {
        if (!application.enabled) continue;
        // A match ends the previous walk midway, so rewind first.
        if (const result_t result = processes->Reset(); tuva::Failed(result))
            return ost_tuva::TuvaResultToOstrelError(result);
        const bool running = IsRunning(*processes, PathPattern(application.pattern));
        // Must precede the assignment below, which overwrites the old flag. A later match replaces
        // the answer of an earlier one.
        if (running) answer = application.running ? ost::sOk : ost::sDecided;
        application.running = running;
    }
    return answer;
}

}  // namespace bl::product
