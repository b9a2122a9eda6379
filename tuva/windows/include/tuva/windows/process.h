// Finds processes and their properties.
#pragma once

#include <functional>
#include <vector>

#include "tuva/datetime.h"
#include "tuva/string.h"
#include "tuva/windows/handle.h"
#include "winapi/processes.h"

namespace tuva::windows {

// Calls `visit` for each running process until it returns false. Returns eNotFound if it never does.
result_t EnumerateProcesses(const std::function<bool(const winapi::PROCESSENTRY32W& process)>& visit);

// Opens the first process, for waits and queries.
result_t FindProcessByImagePath(std::u16string_view program, Handle& process);
std::vector<std::uint32_t> ListProcessesByImagePath(std::u16string_view program);

result_t GetProcessImagePath(std::uint32_t id, string16_t& path);
result_t QueryProcessCreationTime(std::uint32_t id, DateTime& created);
result_t GetSessionIdByPid(std::uint32_t id, std::uint32_t& session);  // 0xFFFFFFFF on failure

// Returns true in a 32-bit process on 64-bit Windows.
bool IsWow64();

// Enables a privilege such as "SeDebugPrivilege". Also succeeds if this process doesn't hold it.
result_t EnableProcessPrivilege(std::u16string_view name);

}  // namespace tuva::windows
