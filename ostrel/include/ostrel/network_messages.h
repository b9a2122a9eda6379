// Messages of the class Network, which the module's network detection sends to the older framework.
#pragma once

#include "ostrel/message.h"

namespace ost {

inline constexpr MessageId kNetworkDetected{4096};
inline constexpr MessageId kInternetDetected{4097};
inline constexpr MessageId kNetworkLost{4102};
inline constexpr MessageId kInternetLost{4103};

}  // namespace ost
