#include "path_pattern.h"

#include <algorithm>
#include <map>

#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/windows/handle.h"
#include "tuva/windows/system.h"
#include "winapi/files.h"

namespace bl::product {
namespace {

using tuva::filesystem::IsPathSeparator;

// First Windows build in which folders can be case-sensitive.
constexpr std::uint32_t kCaseSensitiveFolders = 17093;

bool IsSame(char16_t a, char16_t b) {
    return (IsPathSeparator(a) && IsPathSeparator(b)) || tuva::text::ToUpper(a) == tuva::text::ToUpper(b);
}

bool GetIdentity(std::u16string_view path, winapi::BY_HANDLE_FILE_INFORMATION& file) {
    const tuva::windows::Handle handle(
        winapi::CreateFileW(tuva::string16_t(path).c_str(), 0,
                            winapi::FILE_SHARE_READ | winapi::FILE_SHARE_WRITE | winapi::FILE_SHARE_DELETE,
                            nullptr, winapi::OPEN_EXISTING, winapi::FILE_FLAG_BACKUP_SEMANTICS, {}));
    return handle && winapi::GetFileInformationByHandle(handle.get(), &file);
}

bool IsSameFile(std::u16string_view a, std::u16string_view b) {
    if (a == b) return true;
    winapi::BY_HANDLE_FILE_INFORMATION first, second;
    const auto identity = [](const winapi::BY_HANDLE_FILE_INFORMATION& file) {
        return std::tuple(file.dwVolumeSerialNumber, file.nFileIndexHigh, file.nFileIndexLow,
                          file.nFileSizeHigh, file.nFileSizeLow, file.ftLastWriteTime.dwHighDateTime,
                          file.ftLastWriteTime.dwLowDateTime);
    };
    return GetIdentity(a, first) && GetIdentity(b, second) && identity(first) == identity(second);
}

}  // namespace

PathPattern::PathPattern(std::u16string_view pattern) {
    const auto isWildcard = [](char16_t unit) { return unit == u'?' || unit == u'*'; };
    for (auto at = pattern.begin(); at != pattern.end();) {
        const auto end = std::find_if_not(at, pattern.end(), isWildcard);
        const std::u16string_view run(at, end);
        elements_.insert(elements_.end(), std::ranges::count(run, u'?'), {Kind::AnyCharacter});
        if (run.find(u"**") != run.npos) {
            elements_.push_back({Kind::AnyPath});
        } else if (run.find(u'*') != run.npos) {
            elements_.push_back({Kind::AnyName});
        }
        at = end;
        if (at != pattern.end()) elements_.push_back({Kind::Character, *at++});
    }
}

bool PathPattern::Matches(std::u16string_view path) const {
    // Numbers of matched elements and characters. `reached` maps them to the previous step.
    using Progress = std::pair<std::size_t, std::size_t>;
    std::map<Progress, Progress> reached;
    std::vector<std::pair<Progress, Progress>> open{{{0, 0}, {0, 0}}};
    const Progress end(elements_.size(), path.size());
    while (!open.empty() && !reached.contains(end)) {
        const auto step = open.back();
        open.pop_back();
        if (!reached.insert(step).second) continue;
        const Progress now = step.first;
        const auto [element, character] = now;
        if (element == elements_.size()) continue;
        const auto [kind, expected] = elements_[element];
        const bool more = character < path.size();
        const bool inName = more && !IsPathSeparator(path[character]);
        if (kind == Kind::AnyPath || kind == Kind::AnyName) {
            if (kind == Kind::AnyPath ? more : inName) open.push_back({{element, character + 1}, now});
            open.push_back({{element + 1, character}, now});
        } else if (kind == Kind::AnyCharacter ? inName : more && IsSame(path[character], expected)) {
            open.push_back({{element + 1, character + 1}, now});
        }
    }
    if (!reached.contains(end)) return false;
    if (!tuva::system::IsWindowsBuildAtLeast(kCaseSensitiveFolders)) return true;

    // The path in the pattern's spelling.
    tuva::string16_t spelled(path);
    for (Progress at = end; at != Progress(0, 0); at = reached[at]) {
        const auto [element, character] = reached[at];
        if (elements_[element].kind == Kind::Character) spelled[character] = elements_[element].character;
    }
    return IsSameFile(path, spelled);
}

}  // namespace bl::product
