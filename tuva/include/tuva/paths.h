// Paths as texts: nothing here looks at the disk.
#pragma once

#include "tuva/string.h"

namespace tuva::filesystem {

constexpr bool IsPathSeparator(char16_t unit) {
    return unit == u'\\' || unit == u'/';
}
bool EndsWithSeparator(std::u16string_view path);
bool IsAbsolute(std::u16string_view path);
// "." and "..", which every folder lists.
bool IsDots(std::u16string_view name);

// "C:", "\\server\share" or "\\?\C:"; empty without one. A view into the path.
std::u16string_view GetRootName(std::u16string_view path);
// What follows the last separator or the drive's colon. A view into the path.
std::u16string_view GetFileName(std::u16string_view path);
// What follows the last dot of the file name. A view into the path.
std::u16string_view GetFileExtension(std::u16string_view path);
// Everything before the file name, without a separator at its end unless that is the drive's root.
string16_t GetParentPath(std::u16string_view path);

// Without regard to case, to the kind of separator, or to \\?\ and \\.\ at the beginning.
bool EqualPaths(std::u16string_view a, std::u16string_view b);

enum PathMaskFlags : std::uint8_t {
    kInSubdirectories = 1,  // the path may lie below the mask's folder
    kDirectoryMask = 2,     // the whole mask names a folder
    kSkipPathPrefix = 4,    // the \\?\ or \\.\ at the beginning of the path doesn't count
    kSkipMaskPrefix = 8,    // nor that of the mask
};
// Without regard to case or to the kind of separator. Folders and file names are compared apart: "*.msp" fits
// in every folder, "sub\*.txt" in every "sub". Of an absolute folder with a wildcard only what stands before
// that counts.
bool MatchPathWithMask(std::u16string_view path, std::u16string_view mask, std::uint8_t flags = 0);

// Adds a backslash unless the folder is empty or ends with a separator. An empty name adds nothing.
string16_t JoinPath(std::u16string_view folder, std::u16string_view name);
void PathAppend(string16_t& path, std::u16string_view component);
void PrependFolder(string16_t& name, std::u16string_view folder);
void EnsureTrailingSeparator(string16_t& path);

// Resolves "." and "..", and leaves single backslashes. Never climbs above a root.
void NormalizePath(string16_t& path);

}  // namespace tuva::filesystem
