#include "winapi/sessions.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "kernel.h"
#include "winapi/security.h"

namespace winapi {
namespace {

std::optional<Session> FindSession(DWORD id) {
    const auto sessions = Parts().accounts.Sessions();
    const auto entry = sessions.find(id);
    return entry == sessions.end() ? std::nullopt : std::optional(entry->second);
}

template <class Answer>
void HandOut(const Answer& answer, WCHAR** buffer, DWORD* bytes) {
    auto* const copy = std::malloc(sizeof(answer));
    std::memcpy(copy, &answer, sizeof(answer));
    *buffer = static_cast<WCHAR*>(copy);
    *bytes = sizeof(answer);
}

}  // namespace

std::shared_ptr<Token> TokenOfSession(DWORD id) {
    if (const auto session = FindSession(id)) return Parts().accounts.MakeToken(session->user, id);
    auto token = std::make_shared<Token>(*Parts().processes.store().service->token);
    token->session = id;
    return token;
}

DWORD WTSGetActiveConsoleSessionId() {
    Enter(__func__);
    return Parts().accounts.Console();
}

BOOL WTSQueryUserToken(ULONG id, HANDLE* token) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (CurrentThread().EffectiveToken().user != kLocalSystem) return Fail(ERROR_PRIVILEGE_NOT_HELD);
    const auto session = FindSession(id);
    if (!session) return Fail(ERROR_NO_TOKEN);
    *token = AddToken(Parts().accounts.MakeToken(session->user, id), TOKEN_ALL_ACCESS, __func__);
    return TRUE;
}

BOOL WTSQuerySessionInformationW(HANDLE, DWORD id, WTS_INFO_CLASS what, WCHAR** buffer, DWORD* bytes) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto session = FindSession(id);
    if (!session) return Fail(ERROR_FILE_NOT_FOUND);
    const auto state = session->connected ? WTSActive : WTSDisconnected;
    if (what == WTSConnectState) return HandOut(state, buffer, bytes), TRUE;
    if (what != WTSSessionInfo) return Fail(ERROR_INVALID_PARAMETER);

    WTSINFOW info{.State = state, .SessionId = id};
    const auto logon = static_cast<LONGLONG>(session->logonTime);
    info.ConnectTime = info.LogonTime = logon;
    info.CurrentTime = static_cast<LONGLONG>(Parts().clock.Now());
    CopyText(id == Parts().accounts.Console() ? u"Console" : u"RDP-Tcp", info.WinStationName,
             std::size(info.WinStationName));
    CopyText(Parts().facts->computerName, info.Domain, std::size(info.Domain));
    CopyText(session->user, info.UserName, std::size(info.UserName));
    HandOut(info, buffer, bytes);
    return TRUE;
}

BOOL WTSEnumerateProcessesW(HANDLE, DWORD, DWORD, WTS_PROCESS_INFOW** result, DWORD* count) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    std::vector<std::shared_ptr<Process>> processes;
    {
        ProcessStore& store = Parts().processes.store();
        std::scoped_lock lock(store.mutex);
        std::ranges::copy_if(store.processes, std::back_inserter(processes),
                             [](const auto& process) { return !process->ended; });
    }
    // One block: the records, then each process's SID and name.
    const std::size_t records = processes.size() * sizeof(WTS_PROCESS_INFOW);
    constexpr std::size_t kMostUnits = 260, kPerProcess = SECURITY_MAX_SID_SIZE + kMostUnits * sizeof(WCHAR);
    auto* const block = static_cast<BYTE*>(std::calloc(1, records + processes.size() * kPerProcess));
    auto* const infos = reinterpret_cast<WTS_PROCESS_INFOW*>(block);
    for (std::size_t i = 0; i < processes.size(); ++i) {
        const Process& process = *processes[i];
        BYTE* const sidAt = block + records + i * kPerProcess;
        auto* const nameAt = reinterpret_cast<WCHAR*>(sidAt + SECURITY_MAX_SID_SIZE);
        std::ranges::copy(SidBytes(process.token->user), sidAt);
        CopyText(std::u16string_view(process.path).substr(process.path.rfind(u'\\') + 1), nameAt, kMostUnits);
        infos[i] = {process.token->session, process.id, nameAt, sidAt};
    }
    *result = infos;
    *count = static_cast<DWORD>(processes.size());
    return TRUE;
}

void WTSFreeMemory(void* memory) {
    std::free(memory);
}

LONG I_RpcBindingInqLocalClientPID(void*, ULONG* id) {
    if (const DWORD error = Enter(__func__)) return static_cast<LONG>(error);
    const DWORD client = CurrentThread().rpcClient;
    if (client == 0) return RPC_S_NO_CALL_ACTIVE;
    *id = client;
    return 0;
}

ScopedRpcCall::ScopedRpcCall(DWORD client)
    : clientBefore_(CurrentThread().rpcClient), tokenBefore_(CurrentThread().impersonation) {
    ThreadState& thread = CurrentThread();
    thread.rpcClient = client;
    const auto process = FindProcess(client);
    if (!process) return;
    thread.impersonation = std::make_shared<Token>(*process->token);
    thread.impersonation->primary = false;
}

ScopedRpcCall::~ScopedRpcCall() {
    CurrentThread().rpcClient = clientBefore_;
    CurrentThread().impersonation = tokenBefore_;
}

}  // namespace winapi
