// Connects the secure desktop's controller to the prompt host, the process that shows the prompts.
#pragma once

#include "bl/security/authentication.h"
#include "tuva/structure.h"

namespace huxwend_common::secure_desktop {

// The ID of a Windows session or, with kRemoteSession, of a caller on the remote channel.
using SessionId = std::uint64_t;
inline constexpr SessionId kRemoteSession = SessionId{1} << 63;
inline constexpr SessionId kNoSession = 0xFFFFFFFF;

inline constexpr std::int64_t kTicksPerSecond = 10'000'000;  // unit of `timeToLive`

// Shows the prompts. Verdict 1 approves, and is remembered for `timeToLive`.
struct ISecureDesktopSession : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0A324DE9};
    using Reason = secure_desktop_request_reason;

    virtual tuva::result_t RequestSecureDesktop(Reason reason, bool showOption, bool displayOption,
                                                const char16_t* additionalInfo, std::int32_t& verdict,
                                                std::int64_t& timeToLive) = 0;
    virtual tuva::result_t RequestSecureDesktopWithPassword(
        Reason reason, bool showOption, bool displayOption, const char16_t* additionalInfo,
        std::u16string_view keyboardToggle, tuva::any_struct_t& credentials, std::int32_t& verdict,
        std::int64_t& timeToLive) = 0;
    virtual tuva::result_t RequestSecureDesktopWithAdminPassword(std::int32_t& verdict,
                                                                 bool displayOption) = 0;
    virtual tuva::result_t CancelSecureDesktop() = 0;
};

struct ISecureDesktopSessions : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD77CC4F0};
    // Waits for this request's turn and, in local sessions, for a prompt host. Releasing `session` ends the
    // request.
    virtual tuva::result_t Create(SessionId id, tuva::InterfacePtr<ISecureDesktopSession>& session) = 0;
    // The service's host calls these when a user logs off, and when the service stops.
    virtual tuva::result_t RemoveSession(SessionId id) = 0;
    virtual tuva::result_t RemoveSessions() = 0;
};

// A prompt host is dropped after two minutes of silence, remote ones after an hour. Both functions return
// 0x8000004C if the session was removed.
struct ISecureDesktopSessionKeepAlive : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x116CCB93};
    virtual tuva::result_t Ping() = 0;
    virtual tuva::result_t UnregisterSession() = 0;
};

struct ISecureDesktopSessionRegistry : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8E9FEBA8};
    // Registers a host for the caller's session. Local sessions accept only the process started for them.
    virtual tuva::result_t RegisterSession(ISecureDesktopSession* host,
                                           tuva::InterfacePtr<ISecureDesktopSessionKeepAlive>& keepAlive) = 0;
};

// Keeps the last approval of each session in memory, with a token for the typed credentials, if any.
struct ISecureDesktopVerdictsStorage : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFB3BCA76};
    // Changes nothing if there is no approval, and only `actual` if it has expired.
    virtual tuva::result_t Get(SessionId id, bool& actual,
                               tuva::InterfacePtr<authentication::IAuthenticationToken>& token) = 0;
    virtual tuva::result_t Set(SessionId id, std::int64_t timeToLive,
                               authentication::IAuthenticationToken* token) = 0;
};

}  // namespace huxwend_common::secure_desktop
