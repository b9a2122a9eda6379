#pragma once

#include "winapi/base.h"

namespace tuva::windows {

// Raises a Windows exception that only debuggers and monitors of the process notice, and returns normally.
inline void RaiseResumableMarker(const char* text = nullptr) {
    constexpr winapi::DWORD kMarker = 0x42849FC0;
    const auto argument = reinterpret_cast<std::uintptr_t>(text);
    winapi::RaiseException(kMarker, 0, text ? 1 : 0, &argument);
}

}  // namespace tuva::windows
