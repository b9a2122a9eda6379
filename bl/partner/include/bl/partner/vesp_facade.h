// What the partner's suite drives this product with, from its own process and on any thread.
//
// A null pointer gives 0x80000046. Once the suite is disconnected, and while the product stops, all
// operations give 0x80000063 and no event comes any more.
//
// Every such call passes SuiteLink::Serve. The other direction: a logic asks IHuxFacadeProvider for the
// suite's facade, which may be missing or go at any time, and hears of that by
// IHuxVespFacadeConnectionEvents. Console and tests share one emulated suite: partner::Install(world,
// id::Hux) installs it, and world.Get<partner::Suite>() changes it and calls the product from it
// (host/partner/).
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

namespace vesp {

// Suites of other versions ask for the same interface by this id.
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

// The same object answers IVpnDisconnect and IWiFiProtectionControl.
struct IVpnControl : AlsoKnownAs<0x4A355A48> {
    static constexpr tuva::InterfaceId kIid{0xE5957970};
    using Extends = AlsoKnownAs;
    virtual tuva::result_t GetVpnReadiness(bool* ready) = 0;
    // An empty region is the optimal one. With `force` a connection to another place is replaced; with
    // `syncConnect` the answer waits up to two minutes for the tunnel. 1: nothing was started.
    virtual tuva::result_t ConnectVpn(std::string_view region, bool force, bool syncConnect,
                                      std::uint32_t scenario) = 0;
    virtual tuva::result_t GetVpnState(VpnState& state) = 0;
    virtual tuva::result_t GetVpnChangeStateSubscriptionInterface(IVpnStateSubscription** subscription) = 0;
    virtual tuva::result_t RefreshVpnReadiness() = 0;
};

struct IVpnDisconnect : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC24A8384};
    virtual tuva::result_t Disconnect(bool syncConnect) = 0;  // without it: 0x80000043
};

struct RegionInfo {
    tuva::string8_t region;
    bool available = true;
};

// Lists are appended to, in ascending order.
struct IVpnCapability : AlsoKnownAs<0x7CEC533A> {
    static constexpr tuva::InterfaceId kIid{0x3FD6FDDA};
    using Extends = AlsoKnownAs;
    virtual tuva::result_t GetAvailableRegions(tuva::vector_t<tuva::string8_t>& regions) = 0;
    virtual tuva::result_t Reserved2() = 0;  // 0x80000043, both
    virtual tuva::result_t Reserved3() = 0;
    virtual tuva::result_t GetRegionsInfo(tuva::vector_t<RegionInfo>& regions, bool& complete) = 0;
};

// --- Protection

struct WiFiProtectionStatus {
    std::uint32_t state = 1;   // 0: it runs, 1: it doesn't
    std::uint32_t reason = 0;  // 0: by the settings, 1: by the suite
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

// Both are answered by the facade: 0 yes, 1 no.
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
    virtual tuva::result_t Navigate(std::uint32_t controlId) = 0;  // an unknown one opens the main window
};

// Others are ignored.
enum class SuiteEvent : std::uint32_t {
    TolkConnected = 0,  // the suite, to the customer portal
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
    // Each time a new object.
    virtual tuva::result_t GetController(IVpnControl** controller) = 0;
    virtual tuva::result_t GetCapabilityInfo(IVpnCapability** capabilityInfo) = 0;
    virtual tuva::result_t GetUiControl(IVespUiControl** uiControl) = 0;

    virtual tuva::result_t OnEvent(SuiteEvent event) = 0;
    // The suite goes away, and what it has said of the user's quiet ends.
    virtual tuva::result_t OnDisconnecting() = 0;
    virtual tuva::result_t OnCompoundEvent(SuiteEvent event, tuva::anydescrptr_t payload) = 0;
};

}  // namespace vesp
