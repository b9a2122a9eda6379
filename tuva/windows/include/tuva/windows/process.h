// Finding processes, and what they are.
#pragma once

#include <functional>
#include <vector>

#include "tuva/datetime.h"
#include "tuva/string.h"
#include "tuva/windows/handle.h"
#include "winapi/processes.h"

namespace tuva::windows {

// Visits the running processes until `visit` answers false. eNotFound when it never does.
result_t EnumerateProcesses(const std::function<bool(const winapi::PROCESSENTRY32W& process)>& visit);

// Opens the first process of the program, to wait for it and to ask about it.
result_t FindProcessByImagePath(std::u16string_view program, Handle& process);
std::vector<std::uint32_t> ListProcessesByImagePath(std::u16string_view program);

result_t GetProcessImagePath(std::uint32_t id, string16_t& path);
result_t QueryProcessCreationTime(std::uint32_t id, DateTime& created);
result_t GetSessionIdByPid(std::uint32_t id, std::uint32_t& session);  // 0xFFFFFFFF on failure

// The own process has 32 bits, and the system 64. Asked once.
bool IsWow64();

// Enables a privilege of the own process, such as "SeDebugPrivilege". One that it does not hold is no
// failure.
result_t EnableProcessPrivilege(std::u16string_view name);

}  // namespace tuva::windows
