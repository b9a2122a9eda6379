// Named system objects that programs of the product line share.
#pragma once

#include "tuva/string.h"
#include "tuva/windows/sync.h"

namespace product_platform {

// Partner products use the same value, so it must never change.
inline constexpr char16_t kObjectSalt[] = u"5D0F2C6E-8B41-4E7A-9C35-1A64D7E2B09F";

enum class NameScope : std::uint32_t { Local = 0, Global = 1, GlobalPerSession = 2 };
tuva::string16_t GetObjectNamePrefix(NameScope scope, std::uint32_t sessionId = 0);

// Returns a global name that all programs on a computer share if they use the same nonempty salt.
tuva::string16_t BuildObjectName(std::u16string_view name, std::u16string_view salt);
// Uses the product line's own salt.
tuva::string16_t BuildObjectName(std::u16string_view name);

// Returns 1 if the event already existed.
tuva::result_t CreateOrOpenEvent(const winapi::SECURITY_ATTRIBUTES* attributes, bool manualReset,
                                 std::u16string_view name, std::u16string_view salt,
                                 tuva::windows::Event& event);

// An auto-reset event for programs of all users, with the product line's own salt.
tuva::result_t CreateNamedEvent(tuva::windows::Event& event, std::u16string_view name);

bool IsInstallRebootPending();

}  // namespace product_platform
