// What the host knows of the running system, and tells when it changes.
#pragma once

#include <functional>

#include "tuva/datetime.h"
#include "tuva/events.h"
#include "tuva/vector.h"
#include "winapi/registry.h"

namespace tuva {

// Each entry has its own `active` flag, so test it rather than take presence in the list from
// GetActiveSessions as proof.
struct ActiveSessionInfo {
    std::uint32_t sessionId = 0;
    bool active = false;
    DateTime logonTime;
};

struct ISystemInfoProvider : IObject {
    static constexpr InterfaceId kIid{0xC32CAB85};
    virtual result_t GetDiagnosticMode(std::uint32_t& mode) = 0;
    virtual result_t GetActiveSessions(vector_t<ActiveSessionInfo>& sessions) = 0;
    virtual result_t IsOsVerChanged(bool& changed) = 0;  // since the last start
    virtual result_t GetOsBitness(std::uint32_t& bitness, bool& is64) = 0;
    virtual result_t IsOsBuildChanged(bool& changed) = 0;
    virtual result_t GetOsEdition(std::uint32_t& edition, std::uint32_t& editionEx) = 0;
    virtual result_t GetAdditionalSystemId(string16_t& id) = 0;
};

// The two IDs aren't interchangeable: kIid belongs to the events interface that a listener
// implements, kSubscriptionIid to the ISubscriptionTo interface through which listeners are
// attached.
struct ISystemPowerEvents : IObject {
    static constexpr InterfaceId kIid{0x74E98FB3};
    static constexpr InterfaceId kSubscriptionIid{0x3A264104};
    virtual result_t OnSystemSuspending() = 0;
    virtual result_t OnSystemWakedUp() = 0;
    virtual result_t OnSystemShutdown() = 0;
};
using ISystemPowerSubscription = ISubscriptionTo<ISystemPowerEvents>;

// The numbers equal those of the WTS_* session notifications of Windows, so a code can be compared
// without translation. 2 and 4, the console and remote disconnects, have no constant here.
inline constexpr std::uint8_t kSessionConsoleConnect = 1;
inline constexpr std::uint8_t kSessionRemoteConnect = 3;
inline constexpr std::uint8_t kSessionLogon = 5;
inline constexpr std::uint8_t kSessionLogoff = 6;
inline constexpr std::uint8_t kSessionLock = 7;
inline constexpr std::uint8_t kSessionUnlock = 8;

struct ISessionChangeEvent : IObject {
    static constexpr InterfaceId kIid{0xC15123BE};
    static constexpr InterfaceId kSubscriptionIid{0xC03C267A};
    // `code` can hold values without a constant above, so a switch needs a default branch.
    // `sessionId` has 64 bits here but 32 in ActiveSessionInfo: widen the smaller one to compare
    // them.
    virtual result_t OnSessionChange(std::uint8_t code, std::uint64_t sessionId) = 0;
};
using ISessionChangeEventSubscription = ISubscriptionTo<ISessionChangeEvent>;

struct IHostTracesEnabledEvent : IObject {
    static constexpr InterfaceId kIid{0x431E8ACE};
    static constexpr InterfaceId kSubscriptionIid{0x495457A7};
    virtual result_t OnTracesEnabled() = 0;
};
using IHostTracesEnabledSubscription = ISubscriptionTo<IHostTracesEnabledEvent>;

// What people and programs do at the machine; kinds 6, 7 and 8 count as activity.
struct IActivityEvent : IObject {
    static constexpr InterfaceId kIid{0x8FEDAEDB};
    static constexpr InterfaceId kSubscriptionIid{0x4E22F6D8};
    virtual result_t OnActivity(std::uint32_t kind, const void* data, std::u16string_view text) = 0;
};
using IActivitySubscription = ISubscriptionTo<IActivityEvent>;

struct IRegistryWatch : IObject {};  // its release ends the watch
// Don't hold a lock during Watch or Unwatch that the callback also takes: the call waits for the
// callback, the callback for the lock, and neither ends. What the callback captures must stay
// alive until Unwatch has returned.
struct IRegistryChangeNotifier : IObject {
    static constexpr InterfaceId kIid{0xB1FF4871};
    // The callback runs on a thread of the notifier after every matching change. Watch and Unwatch return
    // after a running callback, except when called from it.
    virtual result_t Watch(InterfacePtr<IRegistryWatch>& watch, winapi::HKEY key, bool subtree,
                           std::uint32_t filter, std::function<void()> callback) = 0;
    virtual result_t Unwatch(IRegistryWatch* watch) = 0;
};

struct Culture {
    std::uint32_t language = 0;
    string8_t region;
    string8_t rebranding;
};
struct ICultureConverter : IObject {
    static constexpr InterfaceId kIid{0x465EBE3F};
    virtual result_t FromHuxFormat(std::string_view locale, Culture& culture) = 0;  // "en-US"
    virtual result_t GetLanguageIsoName(std::uint32_t language, string8_t& name) = 0;
};
// Component and culture are set when CreateLocalizer makes the object, so GetString needs only the
// key. Another language takes another localizer.
struct ILocalizer : IObject {
    virtual result_t GetString(std::u16string_view key, string16_t& text) = 0;
};
struct ILocalizerFactory : IObject {
    static constexpr InterfaceId kIid{0x9E168F3F};
    virtual result_t CreateLocalizer(std::u16string_view component, const Culture& culture,
                                     InterfacePtr<ILocalizer>& localizer) = 0;
};

namespace app_ctrl {

struct ProcessInfo {
    string16_t name;
    string16_t commandLine;
    string16_t folder;
};
struct ModuleInfo {
    string16_t vendor;
    string16_t product;
    string16_t version;
    string16_t description;
};
struct IModule : IObject {
    virtual result_t GetPath(string16_t& path) = 0;
    virtual result_t GetModuleInfo(ModuleInfo& info) = 0;
};
struct IApplication : IObject {
    virtual result_t GetId(std::uint32_t& id) = 0;
    virtual result_t GetExecutableModule(InterfacePtr<IModule>& module) = 0;
};
// Details are reached in steps: GetApplication gives the application, GetExecutableModule its
// module, and GetModuleInfo the vendor and version.
struct IProcess : IObject {
    virtual result_t GetImagePath(string16_t& path) = 0;
    virtual result_t GetApplication(InterfacePtr<IApplication>& application) = 0;
    // Error codes such as 0x80010103 have the top bit set and 1 doesn't, so test for 1 before
    // using `application`.
    virtual result_t GetHostApplication(InterfacePtr<IApplication>& application) = 0;  // 1: none
    virtual result_t GetInfo(ProcessInfo& info) = 0;
};
// A cursor with one shared position: two users of the same enumerator would each miss processes.
// With two processes, the third Next returns 1; Reset starts over.
struct IProcessEnumerator : IObject {
    virtual result_t Reset() = 0;
    virtual result_t Next(InterfacePtr<IProcess>& process) = 0;  // 1 at the end
};
struct IProcessProvider : IObject {
    static constexpr InterfaceId kIid{0x5553FB2B};
    virtual result_t EnumProcesses(InterfacePtr<IProcessEnumerator>& processes) = 0;
    // Windows reuses process IDs, so a PID noted earlier can belong to a different process by now.
    virtual result_t GetProcessByPID(std::uint32_t pid, InterfacePtr<IProcess>& process) = 0;
};

}  // namespace app_ctrl
}  // namespace tuva
