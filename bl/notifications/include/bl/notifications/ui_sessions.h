// The connected processes of the user interface, and the services that they offer.
#pragma once

#include "bl/core/ui_session_id.h"
#include "tuva/events.h"
#include "tuva/service_locator.h"
#include "tuva/vector.h"

namespace product_platform {

struct UiSessionInfo {
    std::uint32_t uiProcessId = 0;
    UiSessionId guiId = UiSessionId::Invalid;
    tuva::string8_t userSid;  // of the session's user
};

struct IUiSessionEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB00F91FB};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xBAA9E5B6};
    virtual tuva::result_t OnUiConnected(const UiSessionInfo& session) = 0;
    virtual tuva::result_t OnUiDisconnected(const UiSessionInfo& session) = 0;
};

// Each process of the user interface has its own service locator.
struct UiServiceLocator {
    UiSessionId ui = UiSessionId::Invalid;
    tuva::InterfacePtr<tuva::IServiceLocator> locator;
};
struct IUiServiceLocatorProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCCD853A8};
    // Called by the host when the process connects and disconnects.
    virtual tuva::result_t Register(UiSessionId ui, tuva::IServiceLocator* locator) = 0;
    virtual tuva::result_t Unregister(UiSessionId ui) = 0;
    // Lists the locators that offer the interface, with the active Windows session first. Returns 0x8000004C
    // without any user interface, and 0x80000001 if none offers it.
    virtual tuva::result_t GetLocators(tuva::InterfaceId iid, std::uint32_t serviceKey,
                                       tuva::vector_t<UiServiceLocator>& locators) = 0;
};

}  // namespace product_platform

namespace pp {

struct IUiSessionsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1D1D6868};
    virtual tuva::result_t GetUiSessions(
        tuva::vector_t<product_platform::UiSessionInfo>& sessions) = 0;  // in order of connection
};

}  // namespace pp
