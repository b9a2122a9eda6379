// Base class for COM objects with one interface.
#pragma once

#include <atomic>

#include "winapi/com.h"

namespace winapi {

template <class Interface>
class ComObject : public Interface {
public:
    HRESULT QueryInterface(const GUID& iid, void** object) override {
        if (iid != Interface::kIid && iid != IUnknown::kIid) return *object = nullptr, E_NOINTERFACE;
        AddRef();
        *object = static_cast<Interface*>(this);
        return S_OK;
    }
    ULONG AddRef() override { return ++references_; }
    ULONG Release() override {
        const ULONG left = --references_;
        if (left == 0) delete this;
        return left;
    }

private:
    std::atomic<ULONG> references_ = 1;
};

}  // namespace winapi
