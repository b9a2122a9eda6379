#include "bl/security/outside_calls.h"

#include "winapi/processes.h"
#include "winapi/sessions.h"

namespace product_platform {

tuva::result_t GetCallerProcessId(std::uint32_t& processId) {
    winapi::ULONG caller = 0;
    const auto status = static_cast<winapi::DWORD>(winapi::I_RpcBindingInqLocalClientPID(nullptr, &caller));
    if (status == winapi::RPC_S_NO_CALL_ACTIVE) {
        caller = winapi::GetCurrentProcessId();
    } else if (status != 0) {
        return tuva::Result(0x80070000 | (status & 0xFFFF));
    }
    processId = caller;
    return tuva::sOk;
}

CallerDelay::CallerDelay(const LogicBase& logic) : container_(logic.context().container) {
    tuva::Check(ended_.Create(false));
}

bool CallerDelay::Wait(std::uint32_t milliseconds) const {
    return !container_->IsStopping() && ended_.Wait(milliseconds) == tuva::sFalse;
}

}  // namespace product_platform
