// Error codes, apartments, and objects of COM and the Windows Runtime.
#pragma once

#include "winapi/com_base.h"

namespace winapi {

// Tests may also inject an HRESULT, which stays unchanged.
constexpr HRESULT ToHresult(DWORD error) {
    return static_cast<HRESULT>(error & 0x80000000 ? error : 0x80070000 | error);
}

// The calling thread's apartment, shared by COM and the Windows Runtime.
HRESULT EnterApartment(DWORD mode);
void LeaveApartment();
bool IsInApartment();

// Returns interface `iid` of a new object, and releases `made`.
HRESULT HandOver(IUnknown* made, const GUID& iid, void** object);

IUnknown* MakeNetworkInformation();
IUnknown* MakeNetworkListManager();
IUnknown* MakeShellLink();

}  // namespace winapi
