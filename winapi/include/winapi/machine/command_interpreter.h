#pragma once

namespace winapi {

// Gives the machine a cmd.exe in its system folder. That runs the program after "/c" as its own user, and
// ends with its exit code.
void InstallCommandInterpreter();

}  // namespace winapi
