// Runs the user interface's program as a prompt host, whose prompts appear on the console.
#pragma once

#include "host/process/package.h"

namespace winapi {
struct Program;
}

namespace host::security {

inline constexpr char16_t kPromptHostThread[] = u"Prompt host";

// Runs as the process `program` until the product cancels or rejects it. Returns the exit code.
std::uint32_t RunPromptHost(Console& console, const winapi::Program& program);

}  // namespace host::security
