// The objects that the layer makes by class id.
#pragma once

#include "winapi/com_base.h"

namespace winapi {

constexpr HRESULT ToHresult(DWORD error) {
    return static_cast<HRESULT>(error & 0x80000000 ? error : 0x80070000 | error);
}

// The calling thread's; COM and the Windows Runtime share it.
HRESULT EnterApartment(DWORD mode);
void LeaveApartment();
bool IsInApartment();

// Takes the one reference of a new object.
HRESULT HandOver(IUnknown* made, const GUID& iid, void** object);

IUnknown* MakeNetworkInformation();
IUnknown* MakeNetworkListManager();
IUnknown* MakeShellLink();

}  // namespace winapi
