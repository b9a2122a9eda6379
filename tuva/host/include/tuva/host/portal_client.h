// The host's client of the customer portal. It sends events in order, on its own thread.
#pragma once

#include <optional>

#include "tuva/events.h"
#include "tuva/sensitive.h"
#include "tuva/trace.h"

namespace tolk {

enum class ConnectionStatus : std::uint32_t {
    Unregistered = 0,
    Registering = 1,
    Registered = 2,  // but not connected
    Connecting = 3,  // the portal responds, but the account can't be read yet
    Connected = 4,
    Unregistering = 5,
};
inline tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, ConnectionStatus status) {
    return out << static_cast<std::uint32_t>(status);
}

enum class AnonymousState : std::uint32_t { Anonymous = 0, NamedAccount = 1 };

// Functions for account data return 0x80000063 unless the client is Connected.
struct ITolkClient : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6A96C307};
    virtual tuva::result_t GetConnectionStatus(ConnectionStatus& status) = 0;
    virtual tuva::result_t RefreshAccountInfo(std::uint32_t& first, std::uint32_t& second) = 0;
    virtual tuva::result_t GetAccountLogin(tuva::string16_t& login) = 0;
    virtual tuva::result_t GetUserId(tuva::string8_t& guid) = 0;
    virtual tuva::result_t Reserved1() = 0;
    virtual tuva::result_t Reserved2() = 0;
    virtual tuva::result_t GetAnonymousState(AnonymousState& state) = 0;
    // The next three functions only start an operation; events report its result. They return 0x8000006A in
    // the wrong status. The login may be empty.
    virtual tuva::result_t RegisterByToken(std::u16string_view login, std::string_view token) = 0;
    virtual tuva::result_t RegisterByOneTimePassword(std::u16string_view login, std::string_view userId,
                                                     std::string_view oneTimePassword) = 0;
    virtual tuva::result_t Unregister() = 0;
    virtual tuva::result_t CancelRegistration() = 0;
    virtual tuva::result_t Start() = 0;
};

// Controls a portal call that reports to a callback.
struct IOperationController : tuva::IObject {
    virtual bool IsRunning() = 0;                                 // false after the callback has returned
    virtual tuva::result_t Wait(std::uint32_t milliseconds) = 0;  // 0x80000221: still running
    virtual tuva::result_t Cancel() = 0;
};

}  // namespace tolk

// Pausing the client holds back its events.
struct ITolkControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6813CE54};
    virtual tuva::result_t Resume() = 0;
    virtual tuva::result_t Pause() = 0;
};

struct TolkSourceEntry {
    std::uint32_t kind = 0;
    tuva::string16_t name;
    tuva::string8_t value;
    tuva::string8_t text1;
    std::optional<tuva::string8_t> text2, text3;
};
struct ITolkEntrySource : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEB10F903};
    virtual tuva::result_t GetEntries(tuva::vector_t<TolkSourceEntry>& entries) = 0;
};

// Credentials with which another product on this machine is signed in. Only the client knows their meaning.
struct OtherProductCredentials {
    std::uint32_t serviceId = 0;  // the product's application ID in the portal
    std::uint32_t reserved = 0;
    tuva::string16_t accountId;
    tuva::sensitive_string8_t text1, text2;
    std::optional<tuva::sensitive_string8_t> text3, text4;
};
struct IOtherProductCredentialsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1F394D6A};
    virtual tuva::result_t GetCredentials(tuva::vector_t<OtherProductCredentials>& credentials) = 0;
    virtual tuva::result_t Register(const OtherProductCredentials& credentials) = 0;  // only starts it
};

// --- Events -------------------------------------------------------------------------------------------

struct ITolkConnectionStatusEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x069C379E};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x97C5A15B};
    virtual tuva::result_t OnConnectionStatusChanged(tolk::ConnectionStatus status) = 0;
};
struct ITolkRegistrationEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x90DDB288};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xBAA127B0};
    virtual tuva::result_t OnRegistered(bool activated) = 0;
    virtual tuva::result_t OnRegistrationError(tuva::result_t error) = 0;
};
struct ITolkOwnerIdChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC9626655};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x6638AF12};
    virtual tuva::result_t OnOwnerIdChanged(std::u16string_view ownerId) = 0;
};
struct ITolkConnectionErrorEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB230D3D6};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x90AACBBE};
    virtual tuva::result_t OnConnectionError(tuva::result_t error) = 0;
};
struct ITolkInfrastructureUnavailableEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC8BFFA30};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xB850C723};
    virtual tuva::result_t OnTolkInfrastructureUnavailable() = 0;
};
