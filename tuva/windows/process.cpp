#include "tuva/windows/process.h"

#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/windows/system.h"
#include "winapi/machine.h"
#include "winapi/modules.h"
#include "winapi/security.h"

namespace tuva::windows {
namespace {

using namespace winapi;

result_t Open(std::uint32_t id, DWORD access, Handle& process) {
    process = Handle(OpenProcess(access, FALSE, id));
    return process ? sOk : ResultCodeFromLastError();
}

bool ReadImagePath(HANDLE process, string16_t& buffer, DWORD& length) {
    length = static_cast<DWORD>(buffer.size());
    if (const auto query =
            GetExport<BOOL(HANDLE, DWORD, WCHAR*, DWORD*)>(u"kernel32.dll", "QueryFullProcessImageNameW"))
        return query(process, 0, buffer.data(), &length);
    length = GetModuleFileNameExW(process, {}, buffer.data(), length);
    return length > 0 && length < buffer.size();
}

}  // namespace

result_t EnumerateProcesses(const std::function<bool(const PROCESSENTRY32W&)>& visit) {
    const Handle snapshot(CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0));
    if (!snapshot) return TUVA_TRY(ModuleTracer(), ResultCodeFromLastError());
    PROCESSENTRY32W entry{.dwSize = sizeof(entry)};
    for (BOOL more = Process32FirstW(snapshot.get(), &entry); more;
         more = Process32NextW(snapshot.get(), &entry))
        if (!visit(entry)) return sOk;
    if (GetLastError() == ERROR_NO_MORE_FILES) return eNotFound;
    const result_t result = ResultCodeFromLastError();
    TUVA_TRACE(ModuleTracer(), 300) << "EnumerateEntries failed, winErr: " << result;
    return result;
}

result_t FindProcessByImagePath(std::u16string_view program, Handle& process) {
    DWORD id = 0;
    const result_t result = EnumerateProcesses([&](const PROCESSENTRY32W& entry) {
        string16_t path;
        const bool found = Succeeded(GetProcessImagePath(entry.th32ProcessID, path)) &&
                           filesystem::EqualPaths(path, program);
        if (found) id = entry.th32ProcessID;
        return !found;
    });
    if (Succeeded(result)) return Open(id, SYNCHRONIZE | PROCESS_QUERY_LIMITED_INFORMATION, process);
    TUVA_TRACE(ModuleTracer(), 300) << "Failed to get full image name, error - " << result;
    return result;
}

std::vector<std::uint32_t> ListProcessesByImagePath(std::u16string_view program) {
    std::vector<std::uint32_t> ids;
    const result_t result = EnumerateProcesses([&](const PROCESSENTRY32W& entry) {
        string16_t path;
        const result_t read = GetProcessImagePath(entry.th32ProcessID, path);
        if (Failed(read)) {
            TUVA_TRACE(ModuleTracer(), 300)
                << "Failed to get full image name for pid " << entry.th32ProcessID << ", error - " << read;
        } else if (filesystem::EqualPaths(path, program)) {
            ids.push_back(entry.th32ProcessID);
        }
        return true;
    });
    if (result != eNotFound) {
        TUVA_TRACE(ModuleTracer(), 300) << "Failed to iterate processes, error - " << result;
    }
    return ids;
}

result_t GetProcessImagePath(std::uint32_t id, string16_t& path) {
    constexpr std::uint32_t kWindows10 = 0x0A00;
    const DWORD access = system::GetOsVersionCode() < kWindows10 ? PROCESS_QUERY_INFORMATION | PROCESS_VM_READ
                                                                 : PROCESS_QUERY_LIMITED_INFORMATION;
    Handle process;
    if (const result_t opened = Open(id, access, process); Failed(opened)) return opened;
    string16_t buffer(260, u'\0');
    DWORD length = 0;
    for (int attempts = 5; !ReadImagePath(process.get(), buffer, length);) {
        if (GetLastError() != ERROR_INSUFFICIENT_BUFFER || --attempts == 0) return ResultCodeFromLastError();
        buffer.resize(2 * buffer.size());
    }
    buffer.resize(length);
    path = std::move(buffer);
    return sOk;
}

result_t QueryProcessCreationTime(std::uint32_t id, DateTime& created) {
    Handle process;
    if (const result_t opened = Open(id, PROCESS_QUERY_INFORMATION, process); Failed(opened)) return opened;
    FILETIME start, end, kernel, user;
    if (!GetProcessTimes(process.get(), &start, &end, &kernel, &user)) return ResultCodeFromLastError();
    created = DateTime(Ticks(start));
    return sOk;
}

result_t GetSessionIdByPid(std::uint32_t id, std::uint32_t& session) {
    if (ProcessIdToSessionId(id, &session)) return sOk;
    session = 0xFFFFFFFF;
    return ResultCodeFromLastError();
}

bool IsWow64() {
    static PerProcess<bool> known;
    return known.Get([] {
        const auto ask = GetExport<decltype(IsWow64Process)>(u"kernel32.dll", "IsWow64Process");
        BOOL wow64 = FALSE;
        return ask && ask(GetCurrentProcess(), &wow64) && wow64;
    });
}

result_t EnableProcessPrivilege(std::u16string_view name) {
    Handle token;
    if (!OpenProcessToken(GetCurrentProcess(), TOKEN_ADJUST_PRIVILEGES | TOKEN_QUERY, token.Put()))
        return ResultCodeFromLastError();
    TOKEN_PRIVILEGES wanted{.PrivilegeCount = 1};
    wanted.Privileges[0].Attributes = SE_PRIVILEGE_ENABLED;
    const bool enabled =
        LookupPrivilegeValueW(nullptr, string16_t(name).c_str(), &wanted.Privileges[0].Luid) &&
        AdjustTokenPrivileges(token.get(), FALSE, &wanted, sizeof(wanted), nullptr, nullptr);
    return enabled ? sOk : ResultCodeFromLastError();
}

}  // namespace tuva::windows
