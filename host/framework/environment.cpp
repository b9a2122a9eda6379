#include "host/framework/environment.h"

#include "tuva/letter_case.h"
#include "tuva/windows/registry.h"
#include "winapi/system.h"

namespace host {
namespace {

std::u16string Upper(std::u16string_view name) {
    std::u16string upper(name);
    for (char16_t& unit : upper) unit = tuva::text::ToUpper(unit);
    return upper;
}

bool ReadRegistry(std::u16string_view path, std::u16string_view name, std::u16string& value) {
    tuva::windows::RegKey key;
    if (tuva::Failed(key.OpenForRead(winapi::HKEY_LOCAL_MACHINE, path))) return false;
    tuva::string16_t stored;
    if (tuva::windows::QueryRegistryValue(key.get(), name, stored) != 0) return false;
    while (stored.ends_with(u'\0')) stored.pop_back();
    value = stored;
    return true;
}

bool ReadVariable(const std::u16string& name, std::u16string& value) {
    winapi::DWORD size = winapi::GetEnvironmentVariableW(name.c_str(), nullptr, 0);
    if (size == 0) return false;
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
    return ReadRegistry(productKey_, name, value) || ReadVariable(std::u16string(name), value);
}

tuva::result_t Environment::ExpandEnvironmentVars(std::u16string_view text, tuva::string16_t& expanded) {
    tuva::string16_t result;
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
    expanded = result.append(text);
    return tuva::sOk;
}

}  // namespace host
