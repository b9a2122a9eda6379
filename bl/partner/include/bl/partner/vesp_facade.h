// Interfaces for the partner suite to control this product, from its own process and on any thread.
//
// Calls with null pointers return 0x80000046. After the suite has disconnected, and while the product stops,
// requests return 0x80000063, and no events are fired.
//
// Requests go through SuiteLink::Serve. In the other direction, logics get the suite's facade from
// IHuxFacadeProvider. It can appear and disappear at any time, as reported by IHuxVespFacadeConnectionEvents.
// The console and the tests share an emulated suite: partner::Install(world, id::Hux) installs it, and
// world.Get<partner::Suite>() changes it and calls the product from it (host/partner/).
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

namespace vesp {

// An additional ID, under which other versions of the suite request an interface.
template <std::uint32_t kOtherId>
struct AlsoKnownAs : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{kOtherId};
};

// --- The VPN

inline constexpr tuva::result_t eRegionIsNotAvailable = tuva::Result(0xA0010001);

struct VpnState {
    enum class State : std::uint32_t { Connecting = 0, Reconnecting = 1, Connected = 2, Disconnected = 3 };

    tuva::string8_t region;
    State state = State::Disconnected;
    std::uint32_t reserved = 0;
};

struct IVpnStateEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5B7E41D3};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x0A352878};
    virtual tuva::result_t OnVpnConnected(const VpnState& state) = 0;
    virtual tuva::result_t OnVpnDisconnected() = 0;
};
using IVpnStateSubscription = tuva::ISubscriptionTo<IVpnStateEvents>;

// The object also implements IVpnDisconnect and IWiFiProtectionControl.
struct IVpnControl : AlsoKnownAs<0x4A355A48> {
    static constexpr tuva::InterfaceId kIid{0xE5957970};
    using Extends = AlsoKnownAs;
    virtual tuva::result_t GetVpnReadiness(bool* ready) = 0;
    // An empty region is the optimal one. `force` replaces a connection to another location. `syncConnect`
    // waits up to two minutes for the tunnel, but returns 1 at once while another location is being
    // connected. Otherwise, 1 means that nothing was started.
    virtual tuva::result_t ConnectVpn(std::string_view region, bool force, bool syncConnect,
                                      std::uint32_t scenario) = 0;
    virtual tuva::result_t GetVpnState(VpnState& state) = 0;
    virtual tuva::result_t GetVpnChangeStateSubscriptionInterface(IVpnStateSubscription** subscription) = 0;
    virtual tuva::result_t RefreshVpnReadiness() = 0;
};

struct IVpnDisconnect : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC24A8384};
    virtual tuva::result_t Disconnect(bool syncConnect) = 0;  // if false, returns 0x80000043
};

struct RegionInfo {
    tuva::string8_t region;
    bool available = true;
};

// Appends to the lists, in ascending order.
struct IVpnCapability : AlsoKnownAs<0x7CEC533A> {
    static constexpr tuva::InterfaceId kIid{0x3FD6FDDA};
    using Extends = AlsoKnownAs;
    virtual tuva::result_t GetAvailableRegions(tuva::vector_t<tuva::string8_t>& regions) = 0;
    virtual tuva::result_t Reserved2() = 0;  // both return 0x80000043
    virtual tuva::result_t Reserved3() = 0;
    virtual tuva::result_t GetRegionsInfo(tuva::vector_t<RegionInfo>& regions, bool& complete) = 0;
};

// --- Protection

struct WiFiProtectionStatus {
    std::uint32_t state = 1;   // 0: enabled, 1: disabled
    std::uint32_t reason = 0;  // decided by 0: the settings, 1: the suite
};

struct IWiFiProtectionEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x93C60F7A};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x22C771C4};
    virtual tuva::result_t OnProtectionStateChanged(const WiFiProtectionStatus& status) = 0;
};
using IWiFiProtectionSubscription = tuva::ISubscriptionTo<IWiFiProtectionEvents>;

struct IWiFiProtectionControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4FA679A7};
    virtual tuva::result_t SetAllowableStateByOtherProduct(const std::uint32_t* state) = 0;  // 0 allows it
    virtual tuva::result_t GetProtectionState(WiFiProtectionStatus& status) = 0;
    virtual tuva::result_t GetWiFiProtectionStateSubscription(IWiFiProtectionSubscription** subscription) = 0;
};

// Implemented by the facade. Both return 0 for yes, and 1 for no.
struct IAntiBannerQuery : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x40C92AE5};
    virtual tuva::result_t IsAntiBannerEnabled() = 0;
};
struct IAntiTrackingQuery : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE5871937};
    virtual tuva::result_t IsAntiTrackingEnabled() = 0;
};

// --- The facade

struct IVespUiControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6709ADDD};
    virtual tuva::result_t Navigate(std::uint32_t controlId) = 0;  // unknown IDs open the main window
};

// Other values are ignored.
enum class SuiteEvent : std::uint32_t {
    TolkConnected = 0,  // the suite connected to the customer portal
    // With a payload:
    UserImportantActivity = 3,
    DndModeSettings = 4,
};

struct UserImportantActivityInfo {
    std::uint64_t uiSession = 0;  // a UiSessionId
    bool hasActivity = false;
    TUVA_RECORD(UserImportantActivityInfo, 0x401641AE, uiSession, hasActivity)
};

struct DndModeSettings {
    std::uint8_t useLightDnd = 0;
    std::uint8_t useFullDnd = 0;
    TUVA_RECORD(DndModeSettings, 0x862C23F1, useLightDnd, useFullDnd)
};

struct IVespFacade : AlsoKnownAs<0x8A2BCC3C> {
    static constexpr tuva::InterfaceId kIid{0x416FA00F};
    using Extends = AlsoKnownAs;
    // These return a new object each time.
    virtual tuva::result_t GetController(IVpnControl** controller) = 0;
    virtual tuva::result_t GetCapabilityInfo(IVpnCapability** capabilityInfo) = 0;
    virtual tuva::result_t GetUiControl(IVespUiControl** uiControl) = 0;

    virtual tuva::result_t OnEvent(SuiteEvent event) = 0;
    // The suite disconnects, which resets its do-not-disturb state.
    virtual tuva::result_t OnDisconnecting() = 0;
    virtual tuva::result_t OnCompoundEvent(SuiteEvent event, tuva::anydescrptr_t payload) = 0;
};

}  // namespace vesp
