// Between the controller of the secure desktop and the prompt host, the process that shows its prompts.
#pragma once

#include "bl/security/authentication.h"
#include "tuva/structure.h"

namespace huxwend_common::secure_desktop {

// The low word is a session of Windows, unless the caller came over the remote channel.
using SessionId = std::uint64_t;
inline constexpr SessionId kRemoteSession = SessionId{1} << 63;
inline constexpr SessionId kNoSession = 0xFFFFFFFF;

inline constexpr std::int64_t kTicksPerSecond = 10'000'000;  // of a time to live

// The prompts. Verdict 1 approves; the time to live says how long that is remembered.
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
    // Waits for the turn of this request and for a prompt host. To release the answer ends the request.
    virtual tuva::result_t Create(SessionId id, tuva::InterfacePtr<ISecureDesktopSession>& session) = 0;
    // For the host: a user has logged off; the service stops.
    virtual tuva::result_t RemoveSession(SessionId id) = 0;
    virtual tuva::result_t RemoveSessions() = 0;
};

// A prompt host that is silent for two minutes, a remote one for an hour, is dropped. Both operations answer
// 0x8000004C once the session has been removed.
struct ISecureDesktopSessionKeepAlive : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x116CCB93};
    virtual tuva::result_t Ping() = 0;
    virtual tuva::result_t UnregisterSession() = 0;
};

struct ISecureDesktopSessionRegistry : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8E9FEBA8};
    // For the session of the caller. In a local one only the process that was started for it may.
    virtual tuva::result_t RegisterSession(ISecureDesktopSession* host,
                                           tuva::InterfacePtr<ISecureDesktopSessionKeepAlive>& keepAlive) = 0;
};

// The last yes of each session, with the token of what its user typed, if anything. Only in memory.
struct ISecureDesktopVerdictsStorage : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFB3BCA76};
    // Writes nothing for an unknown session, and the token only while the verdict is actual.
    virtual tuva::result_t Get(SessionId id, bool& actual,
                               tuva::InterfacePtr<authentication::IAuthenticationToken>& token) = 0;
    virtual tuva::result_t Set(SessionId id, std::int64_t timeToLive,
                               authentication::IAuthenticationToken* token) = 0;
};

}  // namespace huxwend_common::secure_desktop
