// Support sessions, in which the product writes traces for the troubleshooter, for up to twelve hours.
#pragma once

#include <utility>

#include "tuva/events.h"
#include "tuva/structure.h"

namespace support_tools {

inline constexpr char16_t kTroubleshooterProgram[] = u"troubleshoot.exe";  // in the product's folder
inline constexpr char16_t kTroubleshooterLibrary[] = u"troubleshoot.dll";
inline constexpr char16_t kWaiterThread[] = u"TroubleshooterWaiter";

// Returns the name of the event that is set when the session's time is over.
inline tuva::string16_t TimeoutEventName(const tuva::string16_t& productType) {
    return u"Global\\" + productType + u"_VXTroubleshootTimeoutEvent";
}

struct SessionConfig {
    static constexpr std::uint32_t kNetworkScenario = 1, kProtectedMessagesScenario = 2;

    std::uint32_t errorScenario = 3;
    tuva::string16_t details;
    bool recordingEnabled = true;
    bool lowLevelTracesEnabled = false;
    bool useGdiForRecording = false;
    bool runSyxAfterFinish = false;
    TUVA_RECORD(SessionConfig, 0x4A0BE718, errorScenario, details, recordingEnabled, lowLevelTracesEnabled,
                useGdiForRecording, runSyxAfterFinish)
};

enum class TroubleshooterState : std::uint32_t {
    TroubleshooterNotRunning = 0,
    TroubleshooterRunning = 1,
    SessionInProgress = 2,
};

enum class OtherInstancesState : std::uint32_t {
    NoConflict = 0,
    PendingSessionOfAnotherUser = 1,
    AnotherInstanceRunning = 2,
};

struct TroubleshooterStartupInfo {
    tuva::vector_t<std::pair<tuva::string16_t, tuva::string16_t>> helpParameters;
    OtherInstancesState otherInstances = OtherInstancesState::NoConflict;
    tuva::DateTime sessionStartTime;  // without a session, the start of the process
};

// Called by other processes. The calling thread impersonates their user.
struct ISupportToolsInfoCollector : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC2A1D914};
    // Returns 0x80010105 during a session, 0x8000006A without a troubleshooter, and 0x80000041 if less than 2
    // GiB are free.
    virtual tuva::result_t StartSession(const SessionConfig& config) = 0;
    // Returns 0x8000004C without a session, but still disables the traces.
    virtual tuva::result_t StopSession() = 0;
    virtual tuva::result_t StopSessionAndClearTraces() = 0;
    // Does nothing if the product has no network traces or must keep them. Otherwise, returns 0x80000063
    // during a session, and 1 if the folder is a link.
    virtual tuva::result_t ClearNetworkTraces() = 0;
    virtual tuva::result_t GetTroubleshooterState(TroubleshooterState& state) = 0;
    // A starting troubleshooter calls this with its own process ID.
    virtual tuva::result_t QueryStartupInfo(std::uint32_t processId, TroubleshooterStartupInfo& info) = 0;
    // Returns 0x80010105 if a troubleshooter is running.
    virtual tuva::result_t ShowInitialScreen() = 0;
};

struct ISupportToolsInfoCollectorEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5F10FA0B}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnTroubleshooterStateChanged(TroubleshooterState state) = 0;
};
using ISupportToolsInfoCollectorEventsSubscription = tuva::ISubscriptionTo<ISupportToolsInfoCollectorEvents>;

}  // namespace support_tools
