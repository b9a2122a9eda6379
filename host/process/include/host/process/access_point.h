// The only way from another process to the module. Windows says who calls, and only the product's own
// programs get anything: all others get 0x80000045. What they get stands for a proxy, which offers that one
// interface.
#pragma once

#include <functional>
#include <mutex>
#include <set>

#include "bl/migration/settings_control.h"
#include "bl/security/secure_desktop_sessions.h"
#include "bl/shell/report_facades.h"
#include "bl/shell/shell_service_facade.h"
#include "host/process/host.h"
#include "ostrel/tm_facade.h"
#include "tuva/host/authentication_services.h"

namespace support_tools {
struct ISupportToolsInfoCollector;
}

namespace host {

inline constexpr char16_t kUiProgram[] = u"%ProductFolder%\\%GuiController%";

// With this command line that program is no user interface, but shows the prompts of the secure desktop.
bool IsPromptHost(std::u16string_view commandLine);

// The processes that the service has started for that. host.Get<PromptProcesses>(); any thread.
class PromptProcesses {
public:
    void Add(std::uint32_t process) {
        std::scoped_lock lock(mutex_);
        ids_.insert(process);
    }
    void Remove(std::uint32_t process) {
        std::scoped_lock lock(mutex_);
        ids_.erase(process);
    }
    bool Contains(std::uint32_t process) {
        std::scoped_lock lock(mutex_);
        return ids_.contains(process);
    }

private:
    std::mutex mutex_;
    std::set<std::uint32_t> ids_;
};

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

    // The token is that of the login, or without one that of the caller's user in Windows. It says as slowly
    // as everybody else whether a password is right.
    struct Shell {
        tuva::InterfacePtr<product_platform::IShellServiceFacade> facade;
        tuva::InterfacePtr<huxwend_common::authentication::IAuthenticationToken> token;
    };
    tuva::result_t OpenShell(const tuva::PasswordAnswer* login, Shell& shell) const;
    // It asks for no token. So only while the product has no password, or for the system and an administrator
    // who has his rights.
    tuva::result_t OpenShellExt(tuva::InterfacePtr<product_platform::IShellServiceFacadeExt>& facade) const;

    // Only for the user interface.
    tuva::result_t OpenReports(
        tuva::InterfacePtr<huxwend_common::ui::facade::IReportCleanerFacade>& reports) const;

    // For the user interface and the troubleshooter.
    tuva::result_t OpenSupportTools(
        tuva::InterfacePtr<support_tools::ISupportToolsInfoCollector>& tools) const;

private:
    Host& host_;
};

}  // namespace host
