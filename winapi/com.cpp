/*
 * Keeps a per-thread count of COM initialisations and creates objects from a small fixed table of
 * classes. CoCreateInstance works only while the calling thread has entered an apartment that it
 * has not yet left. The count belongs to one machine generation and starts afresh when the
 * generation changes.
 */
#include "winapi/com.h"

#include <openssl/rand.h>

#include <cstdlib>

#include "com_object.h"
#include "kernel.h"
#include "winapi/network.h"
#include "winapi/shell.h"

namespace winapi {
namespace {

struct Apartment {
    std::uint64_t machine = 0;
    int entered = 0;
    DWORD mode = COINIT_MULTITHREADED;
};
thread_local Apartment apartment;

Apartment& CurrentApartment() {
    // A thread may outlive a machine, so a stale count and mode are dropped here on the next use.
    if (apartment.machine != Machine::Generation()) apartment = {.machine = Machine::Generation()};
    return apartment;
}

struct Class {
    GUID id;
    IUnknown* (*make)();  // returns one reference
};
constexpr Class kClasses[] = {{CLSID_CNetCfg, &MakeNetCfg},
                              {CLSID_NetworkListManager, &MakeNetworkListManager},
                              {CLSID_ShellLink, &MakeShellLink}};

}  // namespace

HRESULT EnterApartment(DWORD mode) {
    Apartment& current = CurrentApartment();
    // A refused entry is not counted, so it needs no matching leave.
    if (current.entered > 0 && current.mode != mode) return RPC_E_CHANGED_MODE;
    current.mode = mode;
    // A repeated entry returns S_FALSE but still counts.
    return current.entered++ > 0 ? S_FALSE : S_OK;
}

void LeaveApartment() {
    if (IsInApartment()) --CurrentApartment().entered;
}

bool IsInApartment() {
    return CurrentApartment().entered > 0;
}

HRESULT HandOver(IUnknown* made, const GUID& iid, void** object) {
    // On success the caller's interface holds its own reference; on failure the Release below
    // drops the creator's.
    const HRESULT result = made->QueryInterface(iid, object);
    made->Release();
    return result;
}

HRESULT CoInitializeEx(void*, DWORD mode) {
    if (const DWORD error = Enter(__func__)) return ToHresult(error);
    return EnterApartment(mode);
}

void CoUninitialize() {
    EnterClosing(__func__);
    LeaveApartment();
}

HRESULT CoCreateGuid(GUID* guid) {
    if (const DWORD error = Enter(__func__)) return ToHresult(error);
    if (RAND_bytes(reinterpret_cast<BYTE*>(guid), sizeof(*guid)) != 1) return E_FAIL;
    guid->Data3 = (guid->Data3 & 0x0FFF) | 0x4000;  // version 4 (random)
    // The top two bits become binary 10, so 0xFF turns into 0xBF.
    guid->Data4[0] = (guid->Data4[0] & 0x3F) | 0x80;
    return S_OK;
}

void CoTaskMemFree(void* memory) {
    std::free(memory);
}

HRESULT CoCreateInstance(const GUID& classId, IUnknown*, DWORD, const GUID& iid, void** object) {
    if (const DWORD error = Enter(__func__)) return ToHresult(error);
    if (!IsInApartment()) return CO_E_NOTINITIALIZED;
    for (const Class& entry : kClasses)
        if (entry.id == classId) return HandOver(entry.make(), iid, object);
    return REGDB_E_CLASSNOTREG;
}

}  // namespace winapi
