// The setup program of a new version, as far as the product sees it. It replaces nothing.
#pragma once

#include <string>

#include "winapi/machine/processes.h"

namespace host::setup {

// By the name of the file that the product starts.
inline constexpr char16_t kSetupProgram[] = u"qmx_7D65C94A-2E46-4ABA-A075-8DB61D2FD6CD.exe";

// How a setup behaves stands in its file, under these names.
inline constexpr char kProductName[] = "text.200";
inline constexpr char kStatus[] = "status";    // that it answers a download with: 0 is good
inline constexpr char kProxy[] = "proxy";      // NAME:PASSWORD, without which it can't download
inline constexpr char kDrivers[] = "drivers";  // "yes": the service has to install them
inline constexpr char kWizard[] = "wizard";    // what the user chooses in its window: "install" or "later"
inline constexpr char kResult[] = "result";    // the error category that it reports
inline constexpr char kDies[] = "dies";        // "early": before it connects, "late": before its answer

winapi::DWORD RunSetup(const winapi::Program& program);

}  // namespace host::setup
