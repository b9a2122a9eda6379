#include "bl/security/secure_desktop.h"

namespace huxwend_common {

bool ConfirmSettingsOperation(tuva::IServiceLocator& locator, secure_desktop_request_reason reason,
                              secure_desktop_request_mode mode) {
    tuva::InterfacePtr<secure_desktop::ISecureDesktopController> controller;
    const tuva::result_t found = tuva::GetInterfaceNoThrow(locator, controller);
    if (Failed(found)) return found == tuva::eInterfaceNotSupported;
    std::int32_t verdict = 1;
    return controller->RequestSecureDesktop(reason, mode, nullptr, verdict) == tuva::sOk && verdict == 1;
}

}  // namespace huxwend_common
