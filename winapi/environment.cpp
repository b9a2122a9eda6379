// The environment of the emulated process that the calling thread belongs to.
#include "kernel.h"
#include "winapi/system.h"

namespace winapi {

DWORD GetEnvironmentVariableW(const WCHAR* name, WCHAR* buffer, DWORD size) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<DWORD>(error);
    Process& process = *CurrentThread().process;
    std::scoped_lock lock(process.mutex);
    const auto variable = process.environment.find(View(name));
    if (variable == process.environment.end()) return Fail<DWORD>(ERROR_ENVVAR_NOT_FOUND);
    return CopyText(variable->second, buffer, size);
}

BOOL SetEnvironmentVariableW(const WCHAR* name, const WCHAR* value) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error);
    const std::u16string_view key = View(name);
    if (key.empty() || key.find(u'=') != std::u16string_view::npos) return Fail(ERROR_INVALID_PARAMETER);
    Process& process = *CurrentThread().process;
    std::scoped_lock lock(process.mutex);
    if (value) {
        process.environment[std::u16string(key)] = value;
    } else {
        process.environment.erase(std::u16string(key));
    }
    return TRUE;
}

DWORD ExpandEnvironmentStringsW(const WCHAR* source, WCHAR* buffer, DWORD size) {
    if (const DWORD error = Enter(__func__, View(source))) return Fail<DWORD>(error);
    Process& process = *CurrentThread().process;
    std::scoped_lock lock(process.mutex);
    std::u16string expanded;
    std::u16string_view rest = View(source);
    while (!rest.empty()) {
        const std::size_t begin = rest.find(u'%');
        const std::size_t end = begin == rest.npos ? rest.npos : rest.find(u'%', begin + 1);
        if (end == rest.npos) break;
        expanded += rest.substr(0, begin);
        const auto variable = process.environment.find(rest.substr(begin + 1, end - begin - 1));
        if (variable != process.environment.end()) {
            expanded += variable->second;
            rest.remove_prefix(end + 1);
        } else {
            // Its closing sign may open the next name.
            expanded += rest.substr(begin, end - begin);
            rest.remove_prefix(end);
        }
    }
    expanded += rest;
    CopyText(expanded, buffer, size);
    return static_cast<DWORD>(expanded.size() + 1);
}

}  // namespace winapi
