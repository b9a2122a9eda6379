// Shortcut files in the format of the emulated shell.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace winapi {

class Files;

struct Shortcut {
    std::u16string target;  // as given, with unexpanded variables
    std::u16string description;
};
void WriteShortcut(Files& files, std::u16string_view path, const Shortcut& shortcut);
std::optional<Shortcut> ReadShortcut(const Files& files,
                                     std::u16string_view path);  // `std::nullopt` for other files

}  // namespace winapi
