// Environment variables of the machine's processes and users.
#include <cstdlib>
#include <cstring>

#include "kernel.h"
#include "winapi/security.h"
#include "winapi/system.h"

namespace winapi {

Environment SystemVariables() {
    return {{u"SystemDrive", u"C:"},
            {u"SystemRoot", u"C:\\Windows"},
            {u"windir", u"C:\\Windows"},
            {u"ProgramFiles", u"C:\\Program Files"},
            {u"ProgramFiles(x86)", u"C:\\Program Files (x86)"},
            {u"ProgramData", u"C:\\ProgramData"},
            {u"PATH", u"C:\\Windows\\System32;C:\\Windows"},
            {u"TEMP", u"C:\\Windows\\Temp"}};
}

namespace {

// Adds a user's standard variables, then the user's own.
void AddVariablesOf(const std::string& sid, Environment& environment) {
    const auto account = Parts().accounts.FindSid(sid);
    if (!account || account->kind != Account::Kind::User) return;
    const std::u16string profile = u"C:\\Users\\" + account->name;
    environment[u"USERNAME"] = account->name;
    environment[u"USERPROFILE"] = profile;
    environment[u"APPDATA"] = profile + u"\\AppData\\Roaming";
    environment[u"LOCALAPPDATA"] = profile + u"\\AppData\\Local";
    environment[u"TEMP"] = profile + u"\\AppData\\Local\\Temp";
    const std::u16string key = u"HKU\\" + ToUtf16(sid) + u"\\Environment";
    for (const std::u16string& name : Parts().registry.ValueNames(key))
        environment[name] = Parts().registry.GetText(key, name).value_or(u"");
}

}  // namespace

BOOL CreateEnvironmentBlock(void** block, HANDLE token, BOOL inherit) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto user = UseToken(token, TOKEN_QUERY);
    if (!user) return FALSE;
    Environment environment = SystemVariables();
    if (inherit) {
        Process& caller = *CurrentThread().process;
        std::scoped_lock lock(caller.mutex);
        for (const auto& [name, value] : caller.environment) environment[name] = value;
    }
    AddVariablesOf(user->user, environment);

    std::u16string text;
    for (const auto& [name, value] : environment) text += name + u'=' + value + u'\0';
    const std::size_t bytes = (text.size() + 1) * sizeof(WCHAR);
    *block = std::malloc(bytes);
    std::memcpy(*block, text.c_str(), bytes);
    return TRUE;
}

BOOL DestroyEnvironmentBlock(void* block) {
    std::free(block);
    return TRUE;
}

Environment ReadEnvironmentBlock(const char16_t* block) {
    Environment environment;
    for (; *block; block += View(block).size() + 1) {
        const std::u16string_view line = block;
        const std::size_t border = line.find(u'=', 1);  // names such as "=C:" begin with "="
        environment[std::u16string(line.substr(0, border))] =
            border == line.npos ? std::u16string_view() : line.substr(border + 1);
    }
    return environment;
}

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
            // The closing percent sign may open the next name.
            expanded += rest.substr(begin, end - begin);
            rest.remove_prefix(end);
        }
    }
    expanded += rest;
    CopyText(expanded, buffer, size);
    return static_cast<DWORD>(expanded.size() + 1);
}

}  // namespace winapi
