#pragma once

#include "host/process/package.h"

namespace host::error_reports {

// Makes the user interface check for crashes when it starts.
void CheckAtStartOfUi(Console& console);

void ListReports(Console& console, Arguments);
void LeaveCrash(Console& console, Arguments);
void CheckReports(Console& console, Arguments);
void SendReports(Console& console, Arguments arguments);
void PackReports(Console& console, Arguments arguments);
void PackTraces(Console& console, Arguments);

}  // namespace host::error_reports
