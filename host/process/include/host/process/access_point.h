// The only way from another process to the module. Windows says who calls, and only the product's own
// programs get anything: all others get 0x80000045.
#pragma once

#include <functional>

#include "bl/bridge/tm_facade.h"
#include "bl/migration/settings_control.h"
#include "bl/security/secure_desktop_sessions.h"
#include "host/process/host.h"
#include "tuva/host/authentication_services.h"

namespace support_tools {
struct ISupportToolsInfoCollector;
}

namespace host {

inline constexpr char16_t kUiProgram[] = u"%ProductFolder%\\%GuiController%";

// With this command line that program is no user interface, but shows the prompts of the secure desktop.
bool IsPromptHost(std::u16string_view commandLine);

// Calls of other processes are served on threads of the service.
void InService(const std::function<void()>& action);

// Its operations are for a thread that serves a remote call (winapi::ScopedRpcCall).
class AccessPoint {
public:
    explicit AccessPoint(Host& host) : host_(host) {}

    // The user interface gets the facade that asks its user before a protected change. Another program gets
    // the one that wants rights: those of the login, or without one those of its user in Windows.
    tuva::result_t OpenTasks(const tuva::PasswordAnswer* login,
                             tuva::InterfacePtr<ost::IOstrelTmFacade>& facade) const;

    // It checks its callers by itself.
    tuva::result_t OpenSettings(tuva::InterfacePtr<product_platform::ISecuredSettingsControl>& control) const;

    struct PromptServices {
        tuva::InterfacePtr<huxwend_common::secure_desktop::ISecureDesktopSessionRegistry> registry;
        tuva::InterfacePtr<huxwend_common::authentication::IAuthenticationManager> tokens;
        tuva::InterfacePtr<huxwend_common::authentication::IPermissionChecker> permissions;
        tuva::InterfacePtr<huxwend_common::authentication::IAdminCredentialsChecker> administrators;
    };
    // Only for a prompt host.
    tuva::result_t OpenPromptServices(PromptServices& services) const;

    // For the user interface and the troubleshooter.
    tuva::result_t OpenSupportTools(
        tuva::InterfacePtr<support_tools::ISupportToolsInfoCollector>& tools) const;

private:
    Host& host_;
};

}  // namespace host
