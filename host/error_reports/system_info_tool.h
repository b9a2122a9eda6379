// "syx.exe", the tool that describes the machine for a report.
#pragma once

namespace host::error_reports {

void InstallSystemInfoTool();

}  // namespace host::error_reports
