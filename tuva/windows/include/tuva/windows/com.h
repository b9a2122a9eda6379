// COM on the calling thread, and references to COM objects.
#pragma once

#include <memory>

#include "tuva/exception.h"
#include "winapi/com.h"

namespace tuva::windows {

struct ComRelease {
    void operator()(winapi::IUnknown* object) const { object->Release(); }
};
template <class T>
using ComPtr = std::unique_ptr<T, ComRelease>;

class ComInitializeGuard {
public:
    // If the thread is already in an apartment, it stays there. Throws SystemException.
    ComInitializeGuard();
    ~ComInitializeGuard() {
        if (result_ >= 0) winapi::CoUninitialize();
    }
    ComInitializeGuard(const ComInitializeGuard&) = delete;
    ComInitializeGuard& operator=(const ComInitializeGuard&) = delete;

private:
    const winapi::HRESULT result_;
};

inline ComInitializeGuard::ComInitializeGuard()
    : result_(winapi::CoInitializeEx(nullptr, winapi::COINIT_APARTMENTTHREADED)) {
    if (result_ < 0 && result_ != winapi::RPC_E_CHANGED_MODE)
        throw SystemException(ResultCodeFromSystemError(static_cast<std::uint32_t>(result_)),
                              u"CoInitialize return error code");
}

}  // namespace tuva::windows
