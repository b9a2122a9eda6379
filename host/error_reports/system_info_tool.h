// Installs "syx.exe", the tool that describes the machine in error reports.
#pragma once

namespace host::error_reports {

void InstallSystemInfoTool();

}  // namespace host::error_reports
