// Simulates the setup program of a new version, as far as the product notices. Replaces no files.
#pragma once

#include <string>

#include "winapi/machine/processes.h"

namespace host::setup {

// The product starts the setup under this file name.
inline constexpr char16_t kSetupProgram[] = u"qmx_7D65C94A-2E46-4ABA-A075-8DB61D2FD6CD.exe";

// Names of the values in the setup's file. Most of them control how it behaves.
inline constexpr char kProductName[] = "text.200";
inline constexpr char kStatus[] = "status";    // status of the download; 0: success
inline constexpr char kProxy[] = "proxy";      // NAME:PASSWORD, the proxy login required for the download
inline constexpr char kDrivers[] = "drivers";  // "yes": the service must install drivers
inline constexpr char kWizard[] = "wizard";    // the user's choice in its window: "install" or "later"
inline constexpr char kResult[] = "result";    // error category of the result
inline constexpr char kDies[] = "dies";        // "early": crashes before connecting, "late": before answering

winapi::DWORD RunSetup(const winapi::Program& program);

}  // namespace host::setup
