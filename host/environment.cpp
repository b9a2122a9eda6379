/*
 * Looks up named values and expands them in text. Find tries the values given to Set first, then
 * the product's registry key, then the environment of the process, so an earlier source hides a
 * later one. Names given to Set are compared in upper case.
 */
#include "host/environment.h"

#include "tuva/letter_case.h"
#include "winapi/registry.h"
#include "winapi/system.h"

namespace host {
namespace {

std::u16string Upper(std::u16string_view name) {
    std::u16string upper(name);
    for (char16_t& unit : upper) unit = tuva::text::ToUpper(unit);
    return upper;
}

bool ReadRegistry(const std::u16string& path, const std::u16string& name, std::u16string& value) {
    using namespace winapi;
    HKEY key;
    if (RegOpenKeyExW(HKEY_LOCAL_MACHINE, path.c_str(), 0, KEY_READ, &key) != 0) return false;
    DWORD type = 0, size = 0;
    bool found = RegQueryValueExW(key, name.c_str(), nullptr, &type, nullptr, &size) == 0 && type == REG_SZ;
    if (found) {
        // The size is in bytes and may count a final zero, which the loop below strips; registry
        // strings don't have to end in one.
        value.resize(size / sizeof(char16_t));
        found = RegQueryValueExW(key, name.c_str(), nullptr, &type, value.data(), &size) == 0;
        while (!value.empty() && value.back() == 0) value.pop_back();
    }
    RegCloseKey(key);
    return found;
}

bool ReadVariable(const std::u16string& name, std::u16string& value) {
    winapi::DWORD size = winapi::GetEnvironmentVariableW(name.c_str(), nullptr, 0);
    if (size == 0) return false;
    // The first call counts the final zero and the second doesn't, so the second resize drops it.
    // For the value "abc" the sizes are 4 and 3.
    value.resize(size);
    size = winapi::GetEnvironmentVariableW(name.c_str(), value.data(), size);
    value.resize(size);
    return true;
}

}  // namespace

void Environment::Set(std::u16string_view name, std::u16string_view value) {
    std::scoped_lock lock(mutex_);
    values_[Upper(name)] = value;
}

bool Environment::Find(std::u16string_view name, std::u16string& value) {
    {
        std::scoped_lock lock(mutex_);
        if (const auto own = values_.find(Upper(name)); own != values_.end()) {
            value = own->second;
            return true;
        }
    }
    const std::u16string text(name);
    return ReadRegistry(productKey_, text, value) || ReadVariable(text, value);
}

tuva::result_t Environment::ExpandEnvironmentVars(std::u16string_view text, tuva::string16_t& expanded) {
    tuva::string16_t result;
    // Each round handles one pair of signs. In "5% of %TEMP%", if " of " is no variable, "5% of "
    // is copied and the search resumes at "%TEMP%". Values are copied without being expanded
    // again.
    while (!text.empty()) {
        const std::size_t first = text.find(u'%');
        const std::size_t last = first == text.npos ? text.npos : text.find(u'%', first + 1);
        if (last == text.npos) break;
        result += text.substr(0, first);
        std::u16string value;
        if (Find(text.substr(first + 1, last - first - 1), value)) {
            result += value;
            text.remove_prefix(last + 1);
        } else {
            // The second sign may begin a name.
            result += text.substr(first, last - first);
            text.remove_prefix(last);
        }
    }
    // Written only at the end, so the text may be a view of the same string.
    expanded = result.append(text);
    return tuva::sOk;
}

}  // namespace host
