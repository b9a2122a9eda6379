// Chooses the user interface that shows an alert.
#pragma once

#include "bl/notifications/ui_sessions.h"
#include "ostrel/task_manager.h"

namespace bl::product {

// Prefers an active administrator's session, then any active session, then all sessions.
ost::GuiId ChooseAlertSession(pp::IUiSessionsProvider& provider, tuva::ITracer* tracer);

}  // namespace bl::product
