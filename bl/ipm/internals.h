// How the logics behind the content service use each other.
#pragma once

#include "bl/ipm/ipm_service.h"
#include "tuva/host/ipm_sources.h"
#include "tuva/trace.h"

namespace bl::ipm {

using ::ipm::IpmContentUpdateStatus;
using ContentArrayPtr = tuva::InterfacePtr<::ipm::IContentArray>;

inline constexpr tuva::SerId kAllContent{0};
inline constexpr tuva::SerId kMessageBoxType{0x68CACCE9};  // its pages are made from templates

inline tuva::trace::WriteHex32 InTrace(tuva::SerId type) {
    return {static_cast<std::uint32_t>(type)};
}
inline std::uint32_t InTrace(IpmContentUpdateStatus status) {
    return static_cast<std::uint32_t>(status);
}

// Both answer 0x80000063 without the licence agreement, and while the product stops.
struct IIpmComponentLoader : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2DDA74DD};
    virtual tuva::result_t GetIpmComponent(tuva::InterfacePtr<ipm_pdk::IIpmComponent>& engine) = 0;
    virtual tuva::result_t GetParamsManager(tuva::InterfacePtr<ipm_pdk::IIpmParamsManager>& manager) = 0;
};

struct IStaticContentLoader : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD2A0E310};
    virtual void LoadStaticContent() = 0;  // throws
};

struct IFilteringParamsProviderControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5047A9A4};
    virtual void SubscribeToChanges() = 0;
    virtual void UnsubscribeFromChanges() = 0;
    virtual void InvalidateAllParams() = 0;
};

// The type is always the one that logics ask for, not that of its container.
struct IContentProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x950785F4};
    // 1: no item is left.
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
    virtual tuva::result_t Unsubscribe(::ipm::IContentUpdatesEvents* sink) = 0;  // from every type
};

struct IContentStatusNotifier : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3A43103D};
    virtual void NotifySubscribersAboutContentStatus(bool available) = 0;
};

struct IIpmServerRequestController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEA4BFD8E};
    // 0: started or deferred. 1: not allowed now. Throws when the engine can't be had.
    virtual tuva::result_t UpdateContent(tuva::SerId type) = 0;
};

struct IIpmContentUpdateStatusProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8E61BF24};
    virtual tuva::result_t GetContentUpdateStatus(IpmContentUpdateStatus& status) = 0;
};

// In their order, and never from inside a call of the controller.
struct IIpmServerRequestControllerEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF27D8039};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xFE216315};
    virtual void OnContentStatusChanged(IpmContentUpdateStatus status) = 0;
};

}  // namespace bl::ipm
