// Handles paths as text, without accessing the disk.
#pragma once

#include "tuva/string.h"

namespace tuva::filesystem {

constexpr bool IsPathSeparator(char16_t unit) {
    return unit == u'\\' || unit == u'/';
}
bool EndsWithSeparator(std::u16string_view path);
bool IsAbsolute(std::u16string_view path);
// Returns true for "." and "..", which folder listings contain.
bool IsDots(std::u16string_view name);

// Returns "C:", "\\server\share", or "\\?\C:" as a view into the path, or an empty view.
std::u16string_view GetRootName(std::u16string_view path);
// Returns a view of the part after the last separator or the drive's colon.
std::u16string_view GetFileName(std::u16string_view path);
// Returns a view of the part after the file name's last dot.
std::u16string_view GetFileExtension(std::u16string_view path);
// Returns the part before the file name, without a trailing separator except in a drive's root.
string16_t GetParentPath(std::u16string_view path);

// Ignores letter case, the kind of separator, and leading \\?\ and \\.\ prefixes.
bool EqualPaths(std::u16string_view a, std::u16string_view b);

enum PathMaskFlags : std::uint8_t {
    kInSubdirectories = 1,  // also match in subfolders of the mask's folder
    kDirectoryMask = 2,     // the entire mask is a folder, without a file name
    kSkipPathPrefix = 4,    // ignore a leading \\?\ or \\.\ prefix of the path
    kSkipMaskPrefix = 8,    // ignore such a prefix of the mask
};
// Ignores letter case and the kind of separator. Compares folders and names separately: "*.msp" matches in
// every folder, and "sub\*.txt" in every "sub". In an absolute folder, only the part before a wildcard
// counts, without its last character.
bool MatchPathWithMask(std::u16string_view path, std::u16string_view mask, std::uint8_t flags = 0);

// Adds a backslash, unless the folder is empty or ends with a separator. An empty name adds nothing.
string16_t JoinPath(std::u16string_view folder, std::u16string_view name);
void PathAppend(string16_t& path, std::u16string_view component);
void PrependFolder(string16_t& name, std::u16string_view folder);
void EnsureTrailingSeparator(string16_t& path);  // turns an empty path into a backslash

// Resolves "." and "..", but never goes above the root. Leaves single backslashes after the root.
void NormalizePath(string16_t& path);

}  // namespace tuva::filesystem
