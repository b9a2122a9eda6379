#pragma once

namespace winapi {

// Installs cmd.exe in the machine's system folder. It runs the program after "/c" as the same user, and
// returns that program's exit code.
void InstallCommandInterpreter();

}  // namespace winapi
