// Names of scenarios and conditions, and trace output for connections.
#pragma once

#include "bl/vpn/connection_types.h"
#include "tuva/trace.h"

namespace vesp {

std::string_view GetName(ConnectionScenario scenario);
std::string_view GetName(ConnectCondition condition);
std::string_view GetName(ReconnectCondition condition);

tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const ConnectionSettings& settings);
tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const DisconnectSettings& settings);
tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const ConnectionInfo& info);

}  // namespace vesp
