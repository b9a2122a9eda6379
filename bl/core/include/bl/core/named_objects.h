// System objects by which programs of the product line find each other.
#pragma once

#include "tuva/string.h"
#include "tuva/windows/sync.h"

namespace product_platform {

// Partner products use it too: another value would part them from this one.
inline constexpr char16_t kObjectSalt[] = u"5D0F2C6E-8B41-4E7A-9C35-1A64D7E2B09F";

enum class NameScope : std::uint32_t { Local = 0, Global = 1, GlobalPerSession = 2 };
tuva::string16_t GetObjectNamePrefix(NameScope scope, std::uint32_t sessionId = 0);

// A global name that is the same for all programs of one computer that use the salt.
tuva::string16_t BuildObjectName(std::u16string_view name, std::u16string_view salt);
// With the product line's own salt.
tuva::string16_t BuildObjectName(std::u16string_view name);

// 0: created, 1: another program had done so.
tuva::result_t CreateOrOpenEvent(const winapi::SECURITY_ATTRIBUTES* attributes, bool manualReset,
                                 std::u16string_view name, std::u16string_view salt,
                                 tuva::windows::Event& event);

// An event that resets itself, with the product line's own salt, for programs of all users.
tuva::result_t CreateNamedEvent(tuva::windows::Event& event, std::u16string_view name);

// An installation of the product line waits for a restart of the system.
bool IsInstallRebootPending();

}  // namespace product_platform
