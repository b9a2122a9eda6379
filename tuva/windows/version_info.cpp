#include "tuva/windows/version_info.h"

#include <charconv>
#include <limits>

#include "tuva/text.h"
#include "tuva/windows/library.h"
#include "winapi/base.h"
#include "winapi/machine.h"

namespace tuva {
namespace {

constexpr std::u16string_view kUsEnglish = u"040904b0";  // language and code page

result_t ReadResource(std::u16string_view path, std::vector<char>& resource) {
    const string16_t file(path);
    const winapi::DWORD size = winapi::GetFileVersionInfoSizeW(file.c_str(), nullptr);
    resource.resize(size);
    return size && winapi::GetFileVersionInfoW(file.c_str(), 0, size, resource.data())
               ? sOk
               : windows::ResultCodeFromLastError();
}

const void* Query(const std::vector<char>& resource, const char16_t* block, winapi::UINT& length) {
    void* value = nullptr;
    return winapi::VerQueryValueW(resource.data(), block, &value, &length) ? value : nullptr;
}

std::optional<std::u16string_view> ReadText(const std::vector<char>& resource, std::u16string_view name,
                                            std::u16string_view translation = kUsEnglish) {
    winapi::UINT length = 0;
    const std::u16string block =
        std::u16string(u"\\StringFileInfo\\").append(translation).append(u"\\").append(name);
    const auto* text = static_cast<const char16_t*>(Query(resource, block.c_str(), length));
    if (!text || length == 0) return std::nullopt;
    return std::u16string_view(text, text[length - 1] ? length : length - 1);
}

// Reads the first translation in the table.
bool ReadTranslation(const std::vector<char>& resource, string16_t& translation) {
    winapi::UINT length = 0;
    const auto* words =
        static_cast<const winapi::WORD*>(Query(resource, u"\\VarFileInfo\\Translation", length));
    if (!words || length < 2 * sizeof(*words)) return false;
    constexpr FormatSpec kFourDigits{.width = 4, .base = 16, .fill = '0'};
    translation = ToString16(words[0], kFourDigits) + ToString16(words[1], kFourDigits);
    return true;
}

// Windows doesn't report an error for an empty block.
result_t QueryFailure() {
    return winapi::GetLastError() ? windows::ResultCodeFromLastError() : eNotFound;
}

const winapi::VS_FIXEDFILEINFO* FindFixed(const std::vector<char>& resource) {
    winapi::UINT length = 0;
    const auto* fixed = static_cast<const winapi::VS_FIXEDFILEINFO*>(Query(resource, u"\\", length));
    return length == sizeof(*fixed) ? fixed : nullptr;
}

Version FromWords(winapi::DWORD high, winapi::DWORD low) {
    return {high >> 16, high & 0xFFFF, low >> 16, low & 0xFFFF};
}

bool ReadFixed(const std::vector<char>& resource, Version& version) {
    const auto* const fixed = FindFixed(resource);
    if (fixed) version = FromWords(fixed->dwFileVersionMS, fixed->dwFileVersionLS);
    return fixed != nullptr;
}

}  // namespace

int ParseFourPartVersion(std::string_view text, Version& version) {
    const char* at = text.data();
    const char* const end = at + text.size();
    int count = 0;
    for (std::uint32_t Version::* part :
         {&Version::Major, &Version::Minor, &Version::Build, &Version::Compilation}) {
        if (count > 0 && (at == end || *at++ != '.')) break;
        at = std::find_if_not(at, end, [](char c) { return c == ' ' || (c >= '\t' && c <= '\r'); });
        const bool negative = at != end && *at == '-';
        if (negative || (at != end && *at == '+')) ++at;
        const auto [next, error] = std::from_chars(at, end, version.*part);
        if (error == std::errc::invalid_argument) break;
        if (negative) version.*part = 0 - version.*part;  // like scanf: -1 is the largest number
        if (error == std::errc::result_out_of_range)
            version.*part = std::numeric_limits<std::uint32_t>::max();
        at = next;
        ++count;
    }
    return count;
}

int ParseFourPartVersion(std::u16string_view text, Version& version) {
    return ParseFourPartVersion(text::Utf16ToUtf8(text), version);
}

Version ParseVersion(std::string_view text) {
    Version version{.Compilation = 0xFFFFFFFF};
    ParseFourPartVersion(text, version);
    return version;
}

result_t GetFileVersion(std::u16string_view path, Version& version) {
    std::vector<char> resource;
    const result_t result = ReadResource(path, resource);
    if (Failed(result)) return result;
    return ReadFixed(resource, version) ? sOk : QueryFailure();
}

result_t GetFixedProductVersion(std::u16string_view path, Version& version) {
    std::vector<char> resource;
    const result_t result = ReadResource(path, resource);
    if (Failed(result)) return result;
    const auto* const fixed = FindFixed(resource);
    if (!fixed) return QueryFailure();
    version = FromWords(fixed->dwProductVersionMS, fixed->dwProductVersionLS);
    return sOk;
}

result_t GetProductVersion(std::u16string_view path, string8_t& version) {
    std::vector<char> resource;
    const result_t result = ReadResource(path, resource);
    if (Failed(result)) return result;

    version.clear();
    if (const auto text = ReadText(resource, u"ProductVersion")) {
        version = text::Utf16ToUtf8(*text);
    } else if (Version fixed; ReadFixed(resource, fixed)) {
        for (const std::uint32_t number : {fixed.Major, fixed.Minor, fixed.Build, fixed.Compilation})
            version += (version.empty() ? "" : ".") + ToString(number);
    }
    return sOk;
}

string16_t GetVersionResourceText(std::u16string_view path, std::u16string_view name) {
    std::vector<char> resource;
    return string16_t(Succeeded(ReadResource(path, resource)) ? ReadText(resource, name).value_or(u"") : u"");
}

result_t GetFileVersionInfoString(std::u16string_view path, VersionInfoField field, bool useTranslation,
                                  string16_t& text) {
    constexpr std::u16string_view kNames[] = {u"ProductName", u"InternalName", u"ProductVersion",
                                              u"FileVersion", u"CompanyName",  u"FileDescription"};
    const auto index = static_cast<std::size_t>(field);
    if (index >= std::size(kNames)) return eInvalidArgument;
    std::vector<char> resource;
    if (const result_t result = ReadResource(path, resource); Failed(result)) return result;
    string16_t translation(kUsEnglish);
    if (useTranslation && !ReadTranslation(resource, translation)) return QueryFailure();
    const auto found = ReadText(resource, kNames[index], translation);
    if (!found) return QueryFailure();
    text = *found;
    return sOk;
}

result_t GetModuleProductVersion(const void* address, string8_t& version) {
    winapi::HMODULE module;
    string16_t path;
    result_t result = windows::GetModuleHandleFromAddress(address, module);
    if (Succeeded(result)) result = windows::GetModuleFileName(module, path);
    return Succeeded(result) ? GetProductVersion(path, version) : result;
}

void TruncateAtDash(string8_t& version) {
    version.resize(std::min(version.find('-'), version.size()));
}

string8_t ModuleVersionText() {
    static winapi::PerProcess<string8_t> text;
    return text.Get([] {
        string8_t version;
        const auto* here = reinterpret_cast<const void*>(&ModuleVersionText);
        if (Failed(GetModuleProductVersion(here, version)) || version.empty()) return string8_t("0.0.0.0");
        TruncateAtDash(version);
        return version;
    });
}

}  // namespace tuva
