// Events when users connect, log on, lock their session, and log off.
#pragma once

#include "tuva/events.h"

namespace tuva {

inline constexpr std::uint8_t kSessionConsoleConnect = 1;
inline constexpr std::uint8_t kSessionRemoteConnect = 3;
inline constexpr std::uint8_t kSessionLogon = 5;
inline constexpr std::uint8_t kSessionLogoff = 6;
inline constexpr std::uint8_t kSessionLock = 7;
inline constexpr std::uint8_t kSessionUnlock = 8;

struct ISessionChangeEvent : IObject {
    static constexpr InterfaceId kIid{0xC15123BE};
    static constexpr InterfaceId kSubscriptionIid{0xC03C267A};
    virtual result_t OnSessionChange(std::uint8_t code, std::uint64_t sessionId) = 0;
};
using ISessionChangeEventSubscription = ISubscriptionTo<ISessionChangeEvent>;

}  // namespace tuva
