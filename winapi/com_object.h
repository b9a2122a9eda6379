// The objects that the layer makes by class id.
#pragma once

#include "winapi/com_base.h"

namespace winapi {

constexpr HRESULT ToHresult(DWORD error) {
    return static_cast<HRESULT>(error & 0x80000000 ? error : 0x80070000 | error);
}

IUnknown* MakeNetworkListManager();
IUnknown* MakeShellLink();

}  // namespace winapi
