// The program of the user interface as a prompt host. Its prompts appear in the console.
#pragma once

#include "host/process/package.h"

namespace winapi {
struct Program;
}

namespace host::security {

inline constexpr char16_t kPromptHostThread[] = u"Prompt host";

// Runs as that process, until the product cancels it.
std::uint32_t RunPromptHost(Console& console, const winapi::Program& program);

}  // namespace host::security
