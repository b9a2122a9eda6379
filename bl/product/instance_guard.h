// Lets a starting program see that it runs already: a hidden file in the data folder names a global mutex.
#pragma once

#include "tuva/string.h"
#include "tuva/windows/handle.h"

namespace bl::product {

// The file disappears with it.
struct GuiInstanceGuard {
    tuva::windows::Handle file;
    tuva::windows::Handle mutex;

    explicit operator bool() const { return static_cast<bool>(mutex); }
};

inline constexpr std::uint32_t kNoSession = 0xFFFFFFFF;

// 0x80010105 when another program holds it. Where the file can't be opened the answer is 0, and the guard
// stays empty.
tuva::result_t CreateInstanceGuard(std::u16string_view name, std::u16string_view salt, std::uint32_t session,
                                   GuiInstanceGuard& guard);
tuva::result_t CreateGuiInstanceGuard(std::uint32_t session, GuiInstanceGuard& guard);

}  // namespace bl::product
