// Interfaces between the logics of the content service.
#pragma once

#include "bl/ipm/ipm_service.h"
#include "tuva/host/ipm_sources.h"
#include "tuva/trace.h"

namespace bl::ipm {

using ::ipm::IpmContentUpdateStatus;
using ContentArrayPtr = tuva::InterfacePtr<::ipm::IContentArray>;

inline constexpr tuva::SerId kAllContent{0};
inline constexpr tuva::SerId kMessageBoxType{0x68CACCE9};  // meant for pages from templates (templates.h)

inline tuva::trace::WriteHex32 InTrace(tuva::SerId type) {
    return {static_cast<std::uint32_t>(type)};
}
inline std::uint32_t InTrace(IpmContentUpdateStatus status) {
    return static_cast<std::uint32_t>(status);
}

// Both functions return 0x80000063 if the license agreement isn't accepted or the product is stopping.
struct IIpmComponentLoader : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2DDA74DD};
    virtual tuva::result_t GetIpmComponent(tuva::InterfacePtr<ipm_pdk::IIpmComponent>& engine) = 0;
    virtual tuva::result_t GetParamsManager(tuva::InterfacePtr<ipm_pdk::IIpmParamsManager>& manager) = 0;
};

struct IStaticContentLoader : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD2A0E310};
    virtual void LoadStaticContent() = 0;  // throws on failure
};

struct IFilteringParamsProviderControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5047A9A4};
    virtual void SubscribeToChanges() = 0;
    virtual void UnsubscribeFromChanges() = 0;
    virtual void InvalidateAllParams() = 0;
};

// `type` is the type that logics request, not that of its container. GetRawContent accepts both.
struct IContentProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x950785F4};
    // Returns 1 if no item is left after decorating.
    virtual tuva::result_t GetContent(tuva::SerId type, const tuva::LocalePair& locale,
                                      ContentArrayPtr& contents) = 0;
    virtual tuva::result_t GetRawContent(tuva::SerId type, const tuva::LocalePair& locale,
                                         ipm_pdk::Contents& contents) = 0;
    virtual tuva::result_t DecorateContent(tuva::SerId type, ContentArrayPtr& contents) = 0;
};

struct IContentUpdatesEventsHandler : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x28F7F980};
    virtual tuva::result_t Subscribe(tuva::SerId type, const tuva::LocalePair& locale,
                                     ::ipm::IContentUpdatesEvents* sink) = 0;
    virtual tuva::result_t Unsubscribe(::ipm::IContentUpdatesEvents* sink) = 0;  // from all types
};

struct IContentStatusNotifier : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3A43103D};
    virtual void NotifySubscribersAboutContentStatus(bool available) = 0;
};

struct IIpmServerRequestController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEA4BFD8E};
    // Returns 0 if the update was started or deferred, and 1 if it isn't allowed now. Throws if the engine is
    // unavailable.
    virtual tuva::result_t UpdateContent(tuva::SerId type) = 0;
};

struct IIpmContentUpdateStatusProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8E61BF24};
    virtual tuva::result_t GetContentUpdateStatus(IpmContentUpdateStatus& status) = 0;
};

// Fired in order, and never from within a call to the controller.
struct IIpmServerRequestControllerEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF27D8039};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xFE216315};
    virtual void OnContentStatusChanged(IpmContentUpdateStatus status) = 0;
};

}  // namespace bl::ipm
