/*
 * Watches one troubleshooter process on a thread that sleeps on three handles: the process, a stop
 * signal and a new-session signal. The owner starts, stops and restarts the count under its own
 * lock, while the thread reports an exit, a timeout or a failure through the listener, whose
 * answer to a timeout sets the next wait. A separate named event carries the news of a timeout to
 * the other process. Stop only signals; Start and Join are what wait for the thread to end.
 */
#include "session_waiter.h"

#include "tuva/windows/environment.h"
#include "tuva/windows/principals.h"
#include "winapi/processes.h"

namespace bl::support {

using namespace winapi;
using namespace support_tools;
using tuva::result_t;

// Without the timeout event, sessions work, but never time out.
SessionWaiter::SessionWaiter(tuva::ITracer* tracer, tuva::IEnvironment* environment, Listener& listener)
    : tracer_(tracer), listener_(listener) {
    std::ignore = CreateTimeoutEvent(environment);
    tuva::Check(stop_.Create(false));
    // A wait must use up this signal, because Wait loops straight back after seeing it and would
    // otherwise spin.
    tuva::Check(newSession_.Create(true));
}

result_t SessionWaiter::CreateTimeoutEvent(tuva::IEnvironment* environment) {
    const tuva::string16_t name = TimeoutEventName(tuva::GetEnvironmentString(environment, u"%ProductType%"));
    TUVA_TRACE(tracer_, 700) << "The name of event is " << name;
    TUVA_TRACE(tracer_, 700) << "Creating everyone access security attributes...";
    const auto everyoneAccess = tuva::security::SecurityAttributesForWellKnownSid(
        WinWorldSid, SYNCHRONIZE | EVENT_MODIFY_STATE, false);
    if (!everyoneAccess.get())
        return TraceFailure(tracer_, tuva::eUnknownException, "everyoneAccess.IsValid()");
    // Manual reset keeps the event set until TakeTimeoutBack, so the troubleshooter sees it even
    // if it looks late.
    TUVA_TRACE(tracer_, 700) << "Creating an event...";
    *timeout_.Put() =
        CreateEventExW(everyoneAccess.get(), name.c_str(), CREATE_EVENT_MANUAL_RESET, EVENT_MODIFY_STATE);
    if (!timeout_) {
        const DWORD error = GetLastError();
        TUVA_TRACE(tracer_, 300) << "::CreateEventExW has just failed with lastError == " << error;
        return tuva::eInvalidResult;
    }
    TUVA_TRACE(tracer_, 700) << "Event has been successfully created!";
    return tuva::sOk;
}

void SessionWaiter::Start(const Process& process, DWORD milliseconds) {
    TUVA_TRACE(tracer_, 700) << "Start waiting for troubleshoot.exe exit with timeout == " << milliseconds
                             << " milliseconds...";
    thread_.Join();  // the old thread no longer needs the owner's lock
    // Only after the join, or the old thread could miss its stop signal. A leftover signal would
    // end the new wait at once.
    tuva::Check(stop_.Reset());
    tuva::Check(newSession_.Reset());
    RestartClock();
    tuva::Check(thread_.Start([this, process, milliseconds] {
        std::ignore = tuva::Guarded(tracer_, [&] { Wait(process, milliseconds); });
    }));
    SetThreadDescription(thread_.handle().get(), kWaiterThread);
    waiting_ = true;
}

bool SessionWaiter::IsToCountAnew() const {
    // The check uses up the signal, so it is set again for Wait, which must still see it to switch
    // to the full limit.
    if (newSession_.Wait(0) != tuva::sOk) return false;
    std::ignore = newSession_.Set();
    return true;
}

bool SessionWaiter::Stop() {
    std::ignore = TUVA_TRY(tracer_, stop_.Set());
    return std::exchange(waiting_, false);
}

void SessionWaiter::Wait(const Process& process, DWORD limit) {
    TUVA_TRACE(tracer_, 700) << "WaitForTroubleshootProcessToExit with timeout of " << limit << " ms";
    // If several are signaled, the lowest index wins, so an exit is reported even when a stop
    // comes at the same time.
    const HANDLE handles[] = {process->get(), stop_.get(), newSession_.get()};
    for (DWORD timeout = limit;;) {
        const DWORD outcome = WaitForMultipleObjects(std::size(handles), handles, FALSE, timeout);
        const DWORD error = GetLastError();
        switch (outcome) {
            case WAIT_OBJECT_0:
                TUVA_TRACE(tracer_, 700) << "troubleshoot.exe has just exited";
                return listener_.OnTroubleshooterExit(process);
            case WAIT_OBJECT_0 + 1:
                TUVA_TRACE(tracer_, 500) << "Stop waiting for troubleshoot.exe exit";
                return;
            case WAIT_OBJECT_0 + 2:
                limit = kSessionMilliseconds;
                timeout = limit;
                continue;
            case WAIT_TIMEOUT:
                // `limit` keeps its value, so the listener can add it to the session's start
                // however short the last wait was.
                timeout = listener_.OnWaitTimedOut(limit);
                continue;
            case WAIT_FAILED:
                TUVA_TRACE(tracer_, 300) << "::WaitForMultipleObjects has failed with lastError == " << error;
                break;
            default:
                TUVA_TRACE(tracer_, 300) << "::WaitForMultipleObjects unexpected return code!";
        }
        return listener_.OnWaitFailed();
    }
}

}  // namespace bl::support
