// What the partner's suite offers this product: libraries in its folder, the objects that they lead to, and
// two events. Logics use it through IHuxFacade.
#pragma once

#include "bl/partner/hux_facade.h"
#include "bl/partner/vesp_facade.h"
#include "tuva/guid.h"
#include "tuva/service_locator.h"

namespace vesp {

// The suite asks the product to look at the connection, or to make it anew. Both reset themselves.
inline constexpr char16_t kFacadeSyncEvent[] = u"HuxVespFacadeSyncObject";
inline constexpr char16_t kFacadeReinitEvent[] = u"HuxVespReinitFacadeObject";
// The product's thread that waits for them.
inline constexpr char16_t kFacadeConnectionThread[] = u"HuxVespFacadeConnection";

// --- The way into its process

inline constexpr char16_t kRemoteLoaderLibrary[] = u"remote_tuva_Ostrel_loader.dll";
inline constexpr char16_t kRemoteServicesLibrary[] = u"ostremote.dll";
inline constexpr char16_t kMetaInfoLibrary[] = u"product_metainfo.dll";

// What the last one makes.
inline constexpr tuva::ClassId kSuiteGlobalObjects[] = {tuva::ClassId{0x7BDF9A39}, tuva::ClassId{0xF3F0523F}};
inline constexpr tuva::ClassId kSuiteMetaInfoProviders[] = {tuva::ClassId{0xC066A74D},
                                                            tuva::ClassId{0xB0A7B2BD}};

// What the product shows to be let in, unless its variable "HuxRemoteAuthorizationData" says otherwise.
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
    // Of the loader itself, in this process.
    virtual tuva::result_t GetServiceLocator(tuva::InterfacePtr<tuva::IServiceLocator>& locator) = 0;
};
// Not every loader answers it.
struct IPublishedObjects : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x06D39FAF};
    virtual tuva::result_t GetPublishedObject(const char* name,
                                              tuva::InterfacePtr<IRemoteTaskManager>& object) = 0;
};

using GetRemoteTuvaLoader = tuva::result_t(const char16_t* folder, const tuva::Guid& product,
                                           IRemoteTuvaLoader** loader);
using OSTSetAuthorizationData = void(const char* data);
// Leaves the object null when there is none to be had.
using OSTGetConnectionByPublishedObjectName = void(std::uint32_t process, const char* name,
                                                   IRemoteTaskManager** object);

// From the task manager's locator; it leads to IHuxPartnerFacade.
struct IHuxAccessPoint : tuva::IServiceLocator {
    static constexpr tuva::InterfaceId kIid{0x84B5BC07};
    static constexpr std::uint32_t kServiceKey = 0x0C514E55;
};

// --- Its facade

struct IHuxPartnerUiControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC95A1E07};
    virtual tuva::result_t Navigate(std::uint32_t controlId) = 0;
};

struct IHuxPartnerFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7A96CCF1};
    // The suite calls the product's facade until the registration is released.
    virtual tuva::result_t Register(IVespFacade* vespFacade, std::uint32_t version, std::uint32_t& cookie,
                                    tuva::InterfacePtr<tuva::IObject>& registration) = 0;
    virtual tuva::result_t GetUiControl(tuva::InterfacePtr<IHuxPartnerUiControl>& uiControl) = 0;
    virtual tuva::result_t NotifyEvent(HuxEvent event) = 0;
};

// The facade answers those of the following that its version has.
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
// The older one, which knows no monitoring: 0 yes, 1 no.
struct IHuxAntiTrackingSwitch : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x57AE55ED};
    virtual tuva::result_t IsAntiTrackingEnabled() = 0;
    virtual tuva::result_t IsAntiTrackingSupported() = 0;
    virtual tuva::result_t GetAntiTrackingSubscriptionIface(
        tuva::InterfacePtr<IHuxAntiTrackingSubscription>& subscription) = 0;
};

}  // namespace vesp
