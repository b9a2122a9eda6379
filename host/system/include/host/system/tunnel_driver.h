// The driver of the VPN's adapter, as the installation leaves it.
#pragma once

namespace host {

inline constexpr char16_t kTunnelDriver[] = u"vxtun";  // its service
inline constexpr char16_t kTunnelComponent[] = u"root\\vxtun";

}  // namespace host
