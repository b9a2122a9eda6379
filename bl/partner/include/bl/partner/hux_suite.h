// Interfaces of the partner suite: libraries in its folder, their objects, and two events. Logics use the
// suite through IHuxFacade.
#pragma once

#include "bl/partner/hux_facade.h"
#include "bl/partner/vesp_facade.h"
#include "tuva/guid.h"
#include "tuva/service_locator.h"

namespace vesp {

// With these auto-reset events, the suite asks the product to check the connection, or to reconnect.
inline constexpr char16_t kFacadeSyncEvent[] = u"HuxVespFacadeSyncObject";
inline constexpr char16_t kFacadeReinitEvent[] = u"HuxVespReinitFacadeObject";
// Name of the thread that waits for them.
inline constexpr char16_t kFacadeConnectionThread[] = u"HuxVespFacadeConnection";

// --- Connection to the suite's process

inline constexpr char16_t kRemoteLoaderLibrary[] = u"remote_tuva_Ostrel_loader.dll";
inline constexpr char16_t kRemoteServicesLibrary[] = u"ostremote.dll";
inline constexpr char16_t kMetaInfoLibrary[] = u"product_metainfo.dll";

// Classes in kMetaInfoLibrary.
inline constexpr tuva::ClassId kSuiteGlobalObjects[] = {tuva::ClassId{0x7BDF9A39}, tuva::ClassId{0xF3F0523F}};
inline constexpr tuva::ClassId kSuiteMetaInfoProviders[] = {tuva::ClassId{0xC066A74D},
                                                            tuva::ClassId{0xB0A7B2BD}};

// Authorizes the product, unless its variable "HuxRemoteAuthorizationData" is set.
inline constexpr char kDefaultAuthorizationData[] = "{6B1F7C52-93AE-4D08-B7E4-2F5C80D1A936}";

inline constexpr char kTaskManagerName[] = "TaskManager";
inline constexpr std::uint32_t kAnyProcess = 0xFFFFFFFF;

struct IRemoteTaskManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x71D2E84C};
    virtual tuva::result_t GetServiceLocator(tuva::InterfacePtr<tuva::IServiceLocator>& locator) = 0;
    virtual bool IsRefreshNeeded() = 0;
    virtual tuva::result_t Refresh() = 0;
};

struct IRemoteTuvaLoader : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3F08A6D9};
    // Returns the loader's own locator, in this process.
    virtual tuva::result_t GetServiceLocator(tuva::InterfacePtr<tuva::IServiceLocator>& locator) = 0;
};
// Not all loaders implement it.
struct IPublishedObjects : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x06D39FAF};
    virtual tuva::result_t GetPublishedObject(const char* name,
                                              tuva::InterfacePtr<IRemoteTaskManager>& object) = 0;
};

using GetRemoteTuvaLoader = tuva::result_t(const char16_t* folder, const tuva::Guid& product,
                                           IRemoteTuvaLoader** loader);
using OSTSetAuthorizationData = void(const char* data);
// Leaves `object` null if there is none.
using OSTGetConnectionByPublishedObjectName = void(std::uint32_t process, const char* name,
                                                   IRemoteTaskManager** object);

// Found in the task manager's locator. Provides IHuxPartnerFacade.
struct IHuxAccessPoint : tuva::IServiceLocator {
    static constexpr tuva::InterfaceId kIid{0x84B5BC07};
    static constexpr std::uint32_t kServiceKey = 0x0C514E55;
};

// --- The suite's facade

struct IHuxPartnerUiControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC95A1E07};
    virtual tuva::result_t Navigate(std::uint32_t controlId) = 0;
};

struct IHuxPartnerFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7A96CCF1};
    // The suite calls `vespFacade` until `registration` is released.
    virtual tuva::result_t Register(IVespFacade* vespFacade, std::uint32_t version, std::uint32_t& cookie,
                                    tuva::InterfacePtr<tuva::IObject>& registration) = 0;
    virtual tuva::result_t GetUiControl(tuva::InterfacePtr<IHuxPartnerUiControl>& uiControl) = 0;
    virtual tuva::result_t NotifyEvent(HuxEvent event) = 0;
};

// Which of the following interfaces exist depends on the suite's version.
struct IHuxTier : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x39719655};
    virtual tuva::result_t GetTierInfo(std::uint32_t& tierId, std::uint32_t& featureId) = 0;
};
struct IHuxProtection : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x36367D44};
    virtual tuva::result_t IsProtectionRunning(bool& running) = 0;
};
struct IHuxAntiBanner : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6300176C};
    virtual tuva::result_t GetAntiBannerState(HuxAntiBannerState& state) = 0;
    virtual tuva::result_t GetAntiBannerSubscriptionIface(
        tuva::InterfacePtr<IHuxAntiBannerSubscription>& subscription) = 0;
};
struct IHuxAntiTracking : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC4398E9D};
    virtual tuva::result_t GetAntiTrackingState(HuxAntiTrackingState& state) = 0;
};
// Older interface, without monitoring. Returns 0 for yes, and 1 for no.
struct IHuxAntiTrackingSwitch : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x57AE55ED};
    virtual tuva::result_t IsAntiTrackingEnabled() = 0;
    virtual tuva::result_t IsAntiTrackingSupported() = 0;
    virtual tuva::result_t GetAntiTrackingSubscriptionIface(
        tuva::InterfacePtr<IHuxAntiTrackingSubscription>& subscription) = 0;
};

}  // namespace vesp
