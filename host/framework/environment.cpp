#include "host/framework/environment.h"

#include "tuva/exception.h"
#include "tuva/letter_case.h"
#include "tuva/windows/registry.h"
#include "winapi/base.h"
#include "winapi/system.h"

namespace host {
namespace {

std::u16string Upper(std::u16string_view name) {
    std::u16string upper(name);
    for (char16_t& unit : upper) unit = tuva::text::ToUpper(unit);
    return upper;
}

// These throw if they can't determine whether the variable exists.
bool IsThere(tuva::result_t read) {
    if (read == tuva::eFileNotFound) return false;
    tuva::Check(read);
    return true;
}

bool ReadRegistry(std::u16string_view path, std::u16string_view name, std::u16string& value) {
    tuva::windows::RegKey key;
    if (!IsThere(key.OpenForRead(winapi::HKEY_LOCAL_MACHINE, path))) return false;
    tuva::windows::RegValue read;
    const auto error = tuva::windows::ReadRegistryValue(key.get(), name, read);
    if (!IsThere(tuva::windows::ResultCodeFromSystemError(error)) || read.type != winapi::REG_SZ)
        return false;
    tuva::string16_t stored = read.Text();
    while (stored.ends_with(u'\0')) stored.pop_back();
    value = stored;
    return true;
}

bool ReadVariable(const std::u16string& name, std::u16string& value) {
    for (value.clear();;) {
        winapi::SetLastError(0);
        const auto room = static_cast<winapi::DWORD>(value.size());
        const winapi::DWORD size = winapi::GetEnvironmentVariableW(name.c_str(), value.data(), room);
        if (size == 0 && winapi::GetLastError() == winapi::ERROR_ENVVAR_NOT_FOUND) return false;
        if (size == 0 && winapi::GetLastError()) tuva::Check(tuva::windows::ResultCodeFromLastError());
        value.resize(size);
        if (size <= room) return true;
    }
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
        bool found = false;
        const tuva::result_t read =
            tuva::Guarded(nullptr, [&] { found = Find(text.substr(first + 1, last - first - 1), value); });
        if (Failed(read)) return read;
        if (found) {
            result += value;
            text.remove_prefix(last + 1);
        } else {
            // The second % may begin another name.
            result += text.substr(first, last - first);
            text.remove_prefix(last);
        }
    }
    expanded = result.append(text);
    return tuva::sOk;
}

}  // namespace host
