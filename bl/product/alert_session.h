// Which user interface asks the user.
#pragma once

#include "bl/notifications/ui_sessions.h"
#include "ostrel/task_manager.h"

namespace bl::product {

// That of an administrator at the machine, else of anybody at the machine, else every one.
ost::GuiId ChooseAlertSession(pp::IUiSessionsProvider& provider, tuva::ITracer* tracer);

}  // namespace bl::product
