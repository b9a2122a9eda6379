// COM apartments, and creating objects by class ID.
#pragma once

#include <compare>

#include "winapi/types.h"

namespace winapi {

struct GUID {
    DWORD Data1;
    WORD Data2, Data3;
    BYTE Data4[8];

    auto operator<=>(const GUID&) const = default;
};

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;
inline constexpr auto E_NOINTERFACE = static_cast<HRESULT>(0x80004002);
inline constexpr auto E_FAIL = static_cast<HRESULT>(0x80004005);
inline constexpr auto CO_E_NOTINITIALIZED = static_cast<HRESULT>(0x800401F0);
inline constexpr auto REGDB_E_CLASSNOTREG = static_cast<HRESULT>(0x80040154);
inline constexpr auto RPC_E_CHANGED_MODE = static_cast<HRESULT>(0x80010106);

struct IUnknown {
    static constexpr GUID kIid{0, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
    virtual ~IUnknown() = default;
    virtual HRESULT QueryInterface(const GUID& iid, void** object) = 0;
    virtual ULONG AddRef() = 0;
    virtual ULONG Release() = 0;
};

inline constexpr DWORD COINIT_MULTITHREADED = 0;
inline constexpr DWORD COINIT_APARTMENTTHREADED = 2;
HRESULT CoInitializeEx(void* reserved, DWORD mode);
void CoUninitialize();

inline constexpr DWORD CLSCTX_INPROC_SERVER = 1;
HRESULT CoCreateInstance(const GUID& classId, IUnknown* outer, DWORD context, const GUID& iid, void** object);

HRESULT CoCreateGuid(GUID* guid);

void CoTaskMemFree(void* memory);

}  // namespace winapi
