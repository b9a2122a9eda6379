// Detects whether a program is already running: a hidden file in the data folder names a global mutex.
#pragma once

#include "tuva/string.h"
#include "tuva/windows/handle.h"

namespace bl::product {

// Deletes the file when destroyed.
struct GuiInstanceGuard {
    tuva::windows::Handle file;
    tuva::windows::Handle mutex;

    explicit operator bool() const { return static_cast<bool>(mutex); }
};

inline constexpr std::uint32_t kNoSession = 0xFFFFFFFF;

// Returns 0x80010105 if the guard is already held, and 0 with an empty guard if the file can't be opened.
tuva::result_t CreateInstanceGuard(std::u16string_view name, std::u16string_view salt, std::uint32_t session,
                                   GuiInstanceGuard& guard);
tuva::result_t CreateGuiInstanceGuard(std::uint32_t session, GuiInstanceGuard& guard);

}  // namespace bl::product
