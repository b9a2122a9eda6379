// Past and requested reboots of the system, and requested restarts of the service.
#pragma once

#include "bl/core/lifecycle.h"
#include "tuva/datetime.h"
#include "tuva/events.h"
#include "tuva/structure.h"

namespace product_platform {

struct IActionRequest;

struct IProductRunInfo : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6ED7209B};
    // Records this start. Called once, by the product's lifecycle. At the first start, throws if
    // %InstallDate% is malformed.
    virtual void GetStartInfo(bool& startedAfterReboot, StartupType& startupType) = 0;
    virtual std::uint32_t GetRebootsSinceInstall() = 0;
    virtual void SetRebootsSinceInstall(std::uint32_t count) = 0;
    virtual std::uint32_t GetRebootsInUserMode() = 0;
    virtual void SetRebootsInUserMode(std::uint32_t count) = 0;
    virtual std::uint32_t IncrementRebootsInUserMode() = 0;          // returns the new count
    virtual void GetFirstStartInUserMode(tuva::DateTime& time) = 0;  // invalid before the first one
    virtual void SetFirstStartInUserMode(tuva::DateTime time) = 0;
};

inline constexpr tuva::ClassId kRebootManagerClass{0xA128D98C};

enum class ServiceRestartMode : std::uint32_t { DoNotAsk = 0, AskUser = 1 };
struct IRebootManagerSetup : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA66A6620};
    virtual void SetServiceRestartMode(ServiceRestartMode mode) = 0;
};

enum class RebootServiceActivity : std::uint32_t { None = 0, Allow = 1 };

struct IRebootManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x884ABD03};
    // Has no effect if a restart is already scheduled.
    virtual void SetServiceRestartTime(tuva::DateTime time) = 0;
    virtual bool IsServiceRestartScheduled() = 0;
    // Restarts that become due during None are postponed until one minute after Allow.
    virtual void SetRebootServiceActivity(RebootServiceActivity activity) = 0;
    // At this time, the product enters the state "UpdateNeedReboot". The earliest request applies.
    virtual void SetOsRebootTime(tuva::DateTime time) = 0;
    // Reboots the system if the user agrees. `value` is passed to the user interface.
    virtual tuva::result_t AskUserToRebootOs(tuva::InterfacePtr<IActionRequest>& request,
                                             std::uint32_t value) = 0;
    virtual void FireRebootManagerEvent(std::uint32_t value) = 0;
    // The name of the installer's mark, which is deleted after the reboot.
    virtual void SetRebootMarkName(std::string_view name) = 0;
    virtual bool IsOsRebootRequested() = 0;
    // Delays restarts and reboot requests until each call with true is followed by one with false.
    virtual void PostponeReboot(bool postpone) = 0;
    virtual void SetServiceRestartTimeNoAsk(tuva::DateTime time) = 0;
};

struct IRebootManagerEventsSource : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x11C85646};
    virtual void FireRebootManagerEvent(std::uint32_t value) = 0;
};
struct IRebootManagerEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFB8E7F6E};
    virtual tuva::result_t OnRebootManagerEvent(std::uint32_t value) = 0;
};
using IRebootManagerEventsSubscription = tuva::ISubscriptionTo<IRebootManagerEvents>;

// The question whether to restart the service or reboot the system, and its answer.
struct RebootRequestPayload {
    std::uint32_t value = 0;
    bool accepted = false;
    bool skipped = false;  // the user wasn't asked
    TUVA_RECORD(RebootRequestPayload, 0x2E922611, value, accepted, skipped)
};

}  // namespace product_platform
