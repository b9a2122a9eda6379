// Automatic registration in the portal, and its notifications.
#pragma once

#include "tuva/sensitive.h"

namespace product_platform {

inline constexpr char kPreinstalledCredentialsFlow[] = "TolkPreinstalledCredentialsRegistration";
inline constexpr char kOtherProductFlow[] = "TolkVespOtherProductRegistration";
inline constexpr char kStartupScenarioFlow[] = "TolkVireStartupScenarioPreinstalledCredentialsRegistration";

enum class FlowState : std::uint32_t { Idle = 0, Planned = 1, InProcess = 2 };

// The portal's answer ends the flow that is in process.
struct ITolkAutomaticRegistration : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7C68F637};
    // Returns 0x80000067 if `state` is InProcess and another flow is in process.
    virtual tuva::result_t SetFlowState(std::string_view flow, FlowState state) = 0;
    // Returns 0x8000004C if the state was never set.
    virtual tuva::result_t GetFlowState(std::string_view flow, FlowState& state) = 0;
};

struct IAutomaticRegistrationIdle : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x748A7679};
    virtual bool IsIdle() = 0;
};

// --- Balloons -----------------------------------------------------------------------------------------

struct TolkConnectionFailure {
    static constexpr std::uint32_t kNotificationId = 0x3006B;
    tuva::result_t error = tuva::sOk;
    TUVA_RECORD(TolkConnectionFailure, 0x324E2EAC, error)
};
struct TolkAutoRegistered {
    static constexpr std::uint32_t kNotificationId = 0x40069;
    tuva::string16_t login;
    TUVA_RECORD(TolkAutoRegistered, 0x62305D79, login)
};

struct ITolkAutomaticRegistrationNotifications : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x04A649CE};
    virtual tuva::result_t ShowConnectionFailureNotification(tuva::result_t error) = 0;
    virtual tuva::result_t ShowAutoRegisterNotification(std::u16string_view login) = 0;
    virtual tuva::result_t RemoveAutoRegisterNotification() = 0;
};

// --- Registration with preinstalled credentials -------------------------------------------------------

struct ITolkPreinstalledUserCredentials : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBE8B5457};
    virtual tuva::result_t GetPreinstalledUserId(tuva::string8_t& userId) = 0;
    virtual tuva::result_t GetOneTimeRegistrationSharedSecret(tuva::sensitive_string8_t& secret) = 0;
    virtual tuva::result_t Clear() = 0;
};

// A registration also counts as available if the product is registered but the portal's agreement isn't
// accepted.
struct ITolkPreinstalledCredentialsRegistration : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x88684D21};
    virtual tuva::result_t RegisterWithPreinstalledCredentials() = 0;
    // Deletes the credentials. If `unregister` is true and the product is registered but the portal's
    // agreement isn't accepted, ends the registration instead.
    virtual tuva::result_t DiscardRegistration(bool unregister) = 0;
    virtual tuva::result_t IsRegistrationAvalible() = 0;  // returns 1 if not
    virtual tuva::result_t GetRegistrationLogin(tuva::string16_t& login, bool& fromPreinstalled) = 0;
};

}  // namespace product_platform
