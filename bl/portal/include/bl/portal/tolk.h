// The customer portal, for other logics and the user interface.
#pragma once

#include "tuva/host/portal_client.h"

namespace product_platform {

// The host's client, started by the first call. Returns 0x8000006A while the product stops.
struct ITolk : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x750481EA};
    virtual tuva::result_t GetConnectionStatus(tolk::ConnectionStatus& status) = 0;
    virtual tuva::result_t RefreshAccountInfo(std::uint32_t& first, std::uint32_t& second) = 0;
    virtual tuva::result_t GetAccountLogin(tuva::string16_t& login) = 0;
    virtual tuva::result_t GetUserId(tuva::string8_t& guid) = 0;
    virtual tuva::result_t Reserved1() = 0;
    virtual tuva::result_t Reserved2() = 0;
    virtual tuva::result_t GetAnonymousState(tolk::AnonymousState& state) = 0;
    virtual tuva::result_t GetAuthToken(tuva::string16_t& token) = 0;  // always returns 0x80000043
};

// Both wait up to five minutes for the portal, and return 0x80000063 if another call is running.
struct ITolkConnect : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC4D9006A};
    // Accepts the agreements "MyNorvane" and "MyNorvaneFeatures". Returns 0 only if connected; if a secret
    // code is required, returns another success code.
    virtual tuva::result_t ConnectToTolk(std::string_view login, std::string_view password) = 0;
    virtual tuva::result_t DisconnectFromTolk() = 0;
};

struct ITolkApplicationId : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB6D76B21};
    virtual tuva::result_t GetApplicationId(tuva::string16_t& decimal) = 0;
};

struct TolkEntry {
    tuva::string16_t name;
    tuva::string8_t value;
};
struct ITolkEntryList : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x64A8FAB8};
    virtual tuva::result_t GetEntries(tuva::vector_t<TolkEntry>& entries) = 0;  // appends to `entries`
};

// The login in the product's state. Signing out keeps it.
struct IMyAccountInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x072E8123};
    virtual tuva::result_t GetMyAccountLogin(tuva::string16_t& login) = 0;
    virtual tuva::result_t SetMyAccountLogin(std::u16string_view login) = 0;
    virtual tuva::result_t SetMyAccountLoginIfEmpty(std::u16string_view login) = 0;  // returns 1 if not empty
};

// Revokes the portal's agreements at sign-out, unless a move between accounts prevents it.
struct IMyNorvaneAgreementUnacceptor : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x57E25E14};
    virtual tuva::result_t SkipNextReset() = 0;
    virtual tuva::result_t CancelSkipNextReset() = 0;
    // Calls can be nested; inner ones return 1. The last ResumeResets revokes the agreements if the product
    // is signed out.
    virtual tuva::result_t SuppressResets() = 0;
    virtual tuva::result_t ResumeResets() = 0;
};

}  // namespace product_platform
