// Owners of the handles of Windows cryptography.
#pragma once

#include "checked_operation.h"
#include "winapi/base.h"
#include "winapi/crypto.h"

namespace huxwend_common::crypto_provider {

// ScopedHandle picks the overload by the handle's type, so a new kind of handle needs its own.
inline winapi::BOOL Release(winapi::HCRYPTPROV provider) {
    return winapi::CryptReleaseContext(provider, 0);
}
inline winapi::BOOL Release(winapi::HCRYPTKEY key) {
    return winapi::CryptDestroyKey(key);
}
inline winapi::BOOL Release(winapi::HCRYPTHASH hash) {
    return winapi::CryptDestroyHash(hash);
}

// Owns one handle and releases it on destruction. Copying is disabled because two owners would
// release the same handle twice.
template <class Handle>
class ScopedHandle {
public:
    // Only the pointer is kept, so the tracer must outlive this object.
    explicit ScopedHandle(tuva::ITracer* tracer) : tracer_(tracer) {}
    ScopedHandle(const ScopedHandle&) = delete;
    ScopedHandle& operator=(const ScopedHandle&) = delete;
    ~ScopedHandle() {
        // An empty handle was never filled and isn't released. A failed release is only traced, as
        // a destructor shouldn't throw.
        if (handle_ == Handle{} || Release(handle_)) return;
        TUVA_TRACE(tracer_, 300) << OperationName("crypto_provider::ScopedHandle", __func__).text
                                 << "Failed to delete handle=0x" << tuva::trace::hex
                                 << static_cast<std::uintptr_t>(handle_) << " " << winapi::GetLastError();
    }

    Handle get() const { return handle_; }
    // A second handle stored through this pointer would overwrite the first, which would then
    // never be released.
    Handle* Put() { return &handle_; }  // call only once

private:
    tuva::ITracer* tracer_;
    Handle handle_{};
};

}  // namespace huxwend_common::crypto_provider
