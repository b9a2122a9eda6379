/*
 * Takes Windows paths apart, joins and normalizes them, and matches them against masks, working on
 * the text alone without asking the file system. Both slashes count as separators in most places,
 * and comparisons ignore case. The functions that take paths apart return views into their
 * argument, so that text must outlive them. MatchPathWithMask splits path and mask into folder and
 * name, tests the folders with one of two helpers, and then leaves the names to WildcardMatch.
 */
#include "tuva/paths.h"

#include <algorithm>
#include <vector>

#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/wildcard.h"

namespace tuva::filesystem {
namespace {

bool IsLetter(char16_t unit) {
    return (unit >= u'A' && unit <= u'Z') || (unit >= u'a' && unit <= u'z');
}
bool BeginsWithDrive(std::u16string_view path) {
    // "C:" and "C:x" don't count, because they depend on the drive's current folder.
    return path.size() >= 3 && IsLetter(path[0]) && path[1] == u':' && IsPathSeparator(path[2]);
}
bool BeginsWithTwoSeparators(std::u16string_view path) {
    return path.size() >= 2 && IsPathSeparator(path[0]) && IsPathSeparator(path[1]);
}

std::size_t ComponentEnd(std::u16string_view path, std::size_t from) {
    return std::min(path.find_first_of(u"\\/", from), path.size());
}

bool EqualPathCharsNoCase(char16_t a, char16_t b) {
    return a == b || text::ToUpper(a) == text::ToUpper(b) || (IsPathSeparator(a) && IsPathSeparator(b));
}

bool BeginsWith(std::u16string_view path, std::u16string_view beginning) {
    // A path shorter than the beginning gives ranges of different lengths, and so false.
    return std::ranges::equal(path.substr(0, beginning.size()), beginning, EqualPathCharsNoCase);
}

std::u16string_view WithoutPrefix(std::u16string_view path) {
    // Turns "\\?\C:\x" into "C:\x". Prefixes written with forward slashes stay.
    return path.starts_with(u"\\\\?\\") || path.starts_with(u"\\\\.\\") ? path.substr(4) : path;
}

// The drive letter may be a wildcard.
bool IsAbsoluteMask(std::u16string_view mask) {
    return mask.starts_with(u"\\\\") || (mask.size() >= 3 && mask[1] == u':' && IsPathSeparator(mask[2]));
}

// Returns true for the folder "C:\Dir" and the path "C:\Dir\x", but not for "C:\Dirty".
bool BeginsWithFolder(std::u16string_view path, std::u16string_view folder) {
    if (!BeginsWith(path, folder)) return false;
    // The index in the last test is valid, because a path that begins with the folder and differs
    // in size must be longer.
    return path.size() == folder.size() || EndsWithSeparator(folder) || folder.ends_with(u':') ||
           IsPathSeparator(path[folder.size()]);
}

bool MatchAbsoluteFolder(std::u16string_view path, std::size_t nameStart, std::u16string_view folder,
                         bool below) {
    const std::size_t wildcard = folder.find_first_of(u"*?");
    // For a mask such as "?:\Dir\x", being absolute is enough; the rest of the folder isn't
    // compared.
    if (wildcard == 0) return IsAbsoluteMask(path);
    if (wildcard != folder.npos) return BeginsWith(path, folder.substr(0, wildcard - 1));
    // Without `below`, the name must follow the folder directly: for "C:\Dir\" and "C:\Dir\x" both
    // numbers are 7, but for "C:\Dir\Sub\x" the name starts at 11.
    return BeginsWithFolder(path, folder) && (below || nameStart == folder.size());
}

// Compares only the last folder of that name in the path.
bool MatchRelativeFolder(std::u16string_view path, std::size_t nameStart, std::u16string_view folder,
                         bool below) {
    if (folder.empty()) return true;
    // Goes backwards over the starts of components, and the first hit decides. For the folder
    // "a\", the path "C:\a\b\a\x" is hit at 7, and 7 + 2 is where the name starts. "C:\a\b\x" is
    // hit at 3, which is enough only with `below`.
    for (std::size_t at = path.size(); at-- > 0;)
        if ((at == 0 || IsPathSeparator(path[at - 1])) && BeginsWithFolder(path.substr(at), folder))
            return below || at + folder.size() == nameStart;
    return false;
}

}  // namespace

bool EndsWithSeparator(std::u16string_view path) {
    return !path.empty() && IsPathSeparator(path.back());
}

bool IsAbsolute(std::u16string_view path) {
    return path.starts_with(u"\\\\") || BeginsWithDrive(path);
}

bool IsDots(std::u16string_view name) {
    return name == u"." || name == u"..";
}

// Returns the root without the separator after it: "C:" for "C:\x", "\\server\share" for
// "\\server\share\x", "\\?\C:" for "\\?\C:\x". Empty for relative paths, including "C:x".
std::u16string_view GetRootName(std::u16string_view path) {
    if (BeginsWithDrive(path)) return path.substr(0, 2);
    if (!BeginsWithTwoSeparators(path)) return {};
    // Extends the root over `count` components from `from`, or to the end of a path that has
    // fewer.
    const auto components = [&](std::size_t from, int count) {
        std::size_t end = ComponentEnd(path, from);
        while (--count > 0 && end < path.size()) end = ComponentEnd(path, end + 1);
        return path.substr(0, end);
    };
    constexpr std::size_t kPrefix = 4;  // length of \\?\ and \\.\ prefixes
    if (path.size() < kPrefix || !IsPathSeparator(path[3]) || (path[2] != u'?' && path[2] != u'.'))
        return components(2, 2);
    const std::u16string_view first = path.substr(kPrefix, ComponentEnd(path, kPrefix) - kPrefix);
    // "UNC" is followed by a server and a share, which makes three components. The comparison is
    // case-sensitive.
    return components(kPrefix, path[2] == u'?' && first == u"UNC" ? 3 : 1);
}

std::u16string_view GetFileName(std::u16string_view path) {
    const std::size_t separator = path.find_last_of(u"\\/");
    if (separator != path.npos) return path.substr(separator + 1);
    // In "C:x" the name is "x", although there is no separator.
    return path.substr(path.size() >= 2 && path[1] == u':' ? 2 : 0);
}

std::u16string_view GetFileExtension(std::u16string_view path) {
    const std::u16string_view name = GetFileName(path);
    // Searching just the name keeps a dot in a folder out: "C:\a.b\c" has no extension.
    const std::size_t dot = name.rfind(u'.');
    return dot == name.npos ? std::u16string_view() : name.substr(dot + 1);
}

string16_t GetParentPath(std::u16string_view path) {
    std::u16string_view parent = path.substr(0, path.size() - GetFileName(path).size());
    // The separator after a drive stays, since "C:" alone would mean another folder: "C:\x" gives
    // "C:\", but "C:\Dir\x" gives "C:\Dir".
    if (parent.size() >= 2 && EndsWithSeparator(parent) && parent[parent.size() - 2] != u':')
        parent.remove_suffix(1);
    return string16_t(parent);
}

bool EqualPaths(std::u16string_view a, std::u16string_view b) {
    return std::ranges::equal(WithoutPrefix(a), WithoutPrefix(b), EqualPathCharsNoCase);
}

bool MatchPathWithMask(std::u16string_view path, std::u16string_view mask, std::uint8_t flags) {
    const bool below = flags & kInSubdirectories;
    // With kDirectoryMask, "C:\Dir" names a folder whose contents match, not a file called "Dir"
    // in "C:\".
    const bool wholeMaskIsFolder = (flags & kDirectoryMask) && !EndsWithSeparator(mask);
    const std::u16string_view name = GetFileName(path);
    const std::u16string_view nameMask = wholeMaskIsFolder ? std::u16string_view() : GetFileName(mask);
    if (flags & kSkipPathPrefix) path = WithoutPrefix(path);
    if (flags & kSkipMaskPrefix) mask = WithoutPrefix(mask);
    if (path.empty()) return false;

    // Still correct after a prefix was removed, because the name is the tail of the path and a
    // prefix ends with a separator.
    const std::size_t nameStart = path.size() - name.size();
    const std::u16string_view folder = mask.substr(0, mask.size() - nameMask.size());
    const bool absolute = IsAbsoluteMask(mask);
    if (nameStart < folder.size()) {
        if (!wholeMaskIsFolder) return false;
        if (absolute) return BeginsWithFolder(path, folder);  // the path can only be the folder itself
    }
    if (!(absolute ? MatchAbsoluteFolder : MatchRelativeFolder)(path, nameStart, folder, below)) return false;

    // "*.*" also matches names without a dot, which WildcardMatch would reject. A path that ends
    // with a separator has no name and matches only below a given folder.
    if (nameMask.empty() || nameMask == u"*" || nameMask == u"*.*")
        return !name.empty() || (below && !folder.empty());
    return WildcardMatch(name, nameMask, EqualPathCharsNoCase);
}

string16_t JoinPath(std::u16string_view folder, std::u16string_view name) {
    string16_t path(folder);
    PathAppend(path, name);
    return path;
}

void PathAppend(string16_t& path, std::u16string_view component) {
    if (component.empty()) return;
    // This may move the text, so the component must not be a view into the path.
    path.reserve(path.size() + component.size() + 1);
    // An empty path gets no separator, because "\x" would be rooted while "x" is relative.
    if (!path.empty()) EnsureTrailingSeparator(path);
    path += component;
}

void PrependFolder(string16_t& name, std::u16string_view folder) {
    name = JoinPath(folder, name);
}

void EnsureTrailingSeparator(string16_t& path) {
    if (!EndsWithSeparator(path)) path += u'\\';
}

void NormalizePath(string16_t& path) {
    // "C:" has no root name by the rules of GetRootName, and stays as it is.
    if (path.empty() || (path.size() == 2 && path[1] == u':')) return;
    const std::u16string_view root = GetRootName(path);
    const std::u16string_view rest = std::u16string_view(path).substr(root.size());
    const bool rooted = !rest.empty() && IsPathSeparator(rest.front());

    std::vector<std::u16string_view> kept;
    for (const std::u16string_view segment : text::Split(rest, u"\\/")) {
        if (segment.empty() || segment == u".") continue;
        const bool up = segment == u"..";
        // ".." removes the component before it. Without one, it is dropped at a root but kept in a
        // relative path: "C:\a\..\..\b" becomes "C:\b", and "a\..\..\b" becomes "..\b".
        if (up && !kept.empty() && kept.back() != u"..") {
            kept.pop_back();
        } else if (!up || !rooted) {
            kept.push_back(segment);
        }
    }

    string16_t normal(root);
    if (rooted) normal += u'\\';
    for (const std::u16string_view segment : kept) PathAppend(normal, segment);
    // A relative path whose components cancel out, such as "a\..", means the current folder.
    if (normal.empty()) normal = u".";
    // Must come last, because the root and the segments are views into the old text.
    path = std::move(normal);
}

}  // namespace tuva::filesystem
