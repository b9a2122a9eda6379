/*
 * Keeps a handle and the time of the last sign of life for each prompt process, and terminates
 * processes by various criteria. Add registers a process, HeardOf renews its time, and Forget
 * removes it once it has ended. EndSilent, Stop and OnSessionChange share End and differ in the
 * filter that they pass. The mutex guards the map of processes, while the stop flag is atomic and
 * can be read without it.
 */
#include "prompt_hosts.h"

#include "bl/security/secure_desktop_sessions.h"
#include "tuva/windows/process.h"
#include "winapi/time.h"

namespace host::security {
namespace {

using namespace huxwend_common::secure_desktop;
using tuva::result_t;

result_t Terminate(const tuva::windows::WaitableHandle& process) {
    if (winapi::TerminateProcess(process.get(), 1)) return tuva::sOk;
    // Read the error before Wait, which may overwrite it. Windows also refuses to terminate a
    // process that has already ended; this counts as success, because the goal is reached.
    const result_t refused = tuva::windows::ResultCodeFromLastError();
    const bool endedByItself = process.Wait(0) == tuva::sOk;
    return endedByItself ? tuva::sOk : refused;
}

}  // namespace

result_t PromptHosts::Add(std::uint32_t processId) {
    // Terminate needs both rights: one to end the process, the other to wait on the handle.
    Process process{tuva::windows::WaitableHandle(
        winapi::OpenProcess(winapi::PROCESS_TERMINATE | winapi::SYNCHRONIZE, winapi::FALSE, processId))};
    if (!process.handle) return tuva::windows::ResultCodeFromLastError();
    // A failure here doesn't prevent the registration, since Stop and EndSilent must still be able
    // to end the process. The caller gets the failure at the end.
    const result_t known = tuva::windows::GetSessionIdByPid(processId, process.session);
    // Starts the period of silence now, or EndSilent would choose the new process before its first
    // call.
    process.lastHeard = winapi::GetTickCount64();
    admitted_.Add(processId);
    std::scoped_lock lock(mutex_);
    processes_[processId] = std::move(process);
    return known;
}

void PromptHosts::HeardOf(std::uint32_t processId) {
    std::scoped_lock lock(mutex_);
    // An unknown ID is ignored, so a late call can't bring back a process that End has removed.
    if (const auto known = processes_.find(processId); known != processes_.end())
        known->second.lastHeard = winapi::GetTickCount64();
}

void PromptHosts::Forget(std::uint32_t processId) {
    admitted_.Remove(processId);
    std::scoped_lock lock(mutex_);
    processes_.erase(processId);
}

result_t PromptHosts::End(const std::function<bool(const Process&)>& chosen) {
    result_t result = tuva::sOk;
    // Held while the filter runs, so `chosen` must not call methods that take this mutex: it isn't
    // recursive.
    std::scoped_lock lock(mutex_);
    std::erase_if(processes_, [&](const auto& entry) {
        if (!chosen(entry.second)) return false;
        const result_t ended = Terminate(entry.second.handle);
        // The entry stays, so a later call can try again, and the remaining processes still get
        // their turn. The last failure is returned.
        if (Failed(ended)) return result = ended, false;
        admitted_.Remove(entry.first);
        return true;
    });
    return result;
}

result_t PromptHosts::EndSilent() {
    const std::uint64_t now = winapi::GetTickCount64();
    // The limit is 60,000 * 3 / 2 = 90,000 ms, so a ping may be half a minute late. The sum also
    // holds if another thread renews lastHeard after `now` was read; an unsigned difference would
    // wrap around to a huge number.
    return End([&](const Process& process) { return now > process.lastHeard + kPingInterval * 3 / 2; });
}

// The product ends only registered processes, so this also ends the others.
void PromptHosts::Stop() {
    // Set this first, so that no new prompt is admitted while the others end.
    stopped_ = true;
    if (const auto sessions = tuva::TryGet<ISecureDesktopSessions>(*host_.locator))
        std::ignore = sessions->RemoveSessions();
    // The shutdown must go on even if a process can't be ended.
    std::ignore = End([](const Process&) { return true; });
}

result_t PromptHosts::OnSessionChange(std::uint8_t code, std::uint64_t sessionId) {
    if (code != tuva::kSessionLogoff || !host_.isRunning()) return tuva::sOk;
    return tuva::Guarded(host_.tracer.get(), [&] {
        tuva::Check(tuva::Get<ISecureDesktopSessions>(*host_.locator)->RemoveSession(sessionId));
        // The next user may get the same session, but must not inherit this user's approval.
        tuva::Check(tuva::Get<ISecureDesktopVerdictsStorage>(*host_.locator)->Set(sessionId, 0, nullptr));
        return End([&](const Process& process) { return process.session == sessionId; });
    });
}

}  // namespace host::security
