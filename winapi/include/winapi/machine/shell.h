// Shortcut files as the emulated shell writes them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace winapi {

class Files;

struct Shortcut {
    std::u16string target;  // as it was given, with its variables
    std::u16string description;
};
void WriteShortcut(Files& files, std::u16string_view path, const Shortcut& shortcut);
std::optional<Shortcut> ReadShortcut(const Files& files,
                                     std::u16string_view path);  // nothing for other files

}  // namespace winapi
