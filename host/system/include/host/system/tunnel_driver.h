// Names of the installed driver for the VPN's network adapter.
#pragma once

namespace host {

inline constexpr char16_t kTunnelDriver[] = u"vxtun";  // name of its service
inline constexpr char16_t kTunnelComponent[] = u"root\\vxtun";

}  // namespace host
