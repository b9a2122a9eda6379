// The part of the host's application control that the VPN uses.
#pragma once

#include <atomic>

#include "tuva/host/application_binding.h"

namespace host::vpn {

class ApplicationBinding final
    : public tuva::Implements<app_ctrl::IApplicationBindingProvider, app_ctrl::IApplicationBinding> {
public:
    tuva::result_t QueryInterface(tuva::InterfaceId iid, void** out) override {
        if (canBind || iid != IApplicationBinding::kIid) return Implements::QueryInterface(iid, out);
        *out = nullptr;
        return tuva::eInterfaceNotSupported;
    }

    std::atomic<bool> canBind = true;
};

}  // namespace host::vpn
