#include "winapi/winrt.h"

#include "com_object.h"
#include "kernel.h"

namespace winapi {

HRESULT RoInitialize(RO_INIT_TYPE type) {
    if (const DWORD error = Enter(__func__)) return ToHresult(error);
    return EnterApartment(type == RO_INIT_MULTITHREADED ? COINIT_MULTITHREADED : COINIT_APARTMENTTHREADED);
}

void RoUninitialize() {
    EnterClosing(__func__);
    LeaveApartment();
}

HRESULT WindowsCreateStringReference(const WCHAR* text, UINT length, HSTRING_HEADER* header,
                                     HSTRING* string) {
    if (const DWORD error = Enter(__func__)) return ToHresult(error);
    if (text[length] != 0) return ToHresult(ERROR_INVALID_PARAMETER);
    *header = {text, length};
    *string = header;
    return S_OK;
}

// A string reference owns nothing.
HRESULT WindowsDeleteString(HSTRING) {
    EnterClosing(__func__);
    return S_OK;
}

HRESULT RoGetActivationFactory(HSTRING classId, const GUID& iid, void** factory) {
    *factory = nullptr;
    const std::u16string_view name(classId->text, classId->length);
    if (const DWORD error = Enter(__func__, name)) return ToHresult(error);
    if (!IsInApartment()) return CO_E_NOTINITIALIZED;
    if (name != kNetworkInformationClass) return REGDB_E_CLASSNOTREG;
    return HandOver(MakeNetworkInformation(), iid, factory);
}

}  // namespace winapi
