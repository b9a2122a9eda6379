#pragma once

#include "bl/core/logic_base.h"
#include "bl/portal/xmpp.h"

namespace bl::portal {

// Call these with the lock of `client` held. The new objects follow its events. Both throw on failure.
tuva::InterfacePtr<product_platform::IXmppChannel> MakeChannel(const product_platform::LogicBase& client,
                                                               const XmppChannelOptions& options,
                                                               std::string_view productVersion,
                                                               bool initialized, bool connected);
tuva::InterfacePtr<product_platform::IXmppResponder> MakeResponder(const product_platform::LogicBase& client,
                                                                   std::string_view requestId,
                                                                   std::string_view requester,
                                                                   std::string_view productVersion);

}  // namespace bl::portal
