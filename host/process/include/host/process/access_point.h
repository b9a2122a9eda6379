// The only way for other processes to request objects of the module. Windows identifies the caller. All
// except the product's own programs get 0x80000045. Treat each returned pointer as a proxy that offers only
// its declared interface.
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

// Returns whether the program shows prompts on the secure desktop, instead of being the user interface.
bool IsPromptHost(std::u16string_view commandLine);

// Processes that the service started for these prompts: host.Get<PromptProcesses>(). Thread-safe.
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

// Runs a call from another process on a thread of the service.
void InService(const std::function<void()>& action);

// Call its functions only on a thread that serves a remote call (winapi::ScopedRpcCall).
class AccessPoint {
public:
    explicit AccessPoint(Host& host) : host_(host) {}

    // The user interface gets a facade that asks the user before protected changes. Other programs get one
    // that checks the permissions of the login, or without a login, of their Windows user.
    tuva::result_t OpenTasks(const tuva::PasswordAnswer* login,
                             tuva::InterfacePtr<ost::IOstrelTmFacade>& facade) const;

    // The control checks its callers itself.
    tuva::result_t OpenSettings(tuva::InterfacePtr<product_platform::ISecuredSettingsControl>& control) const;

    struct PromptServices {
        tuva::InterfacePtr<huxwend_common::secure_desktop::ISecureDesktopSessionRegistry> registry;
        tuva::InterfacePtr<huxwend_common::authentication::IAuthenticationManager> tokens;
        tuva::InterfacePtr<huxwend_common::authentication::IPermissionChecker> permissions;
        tuva::InterfacePtr<huxwend_common::authentication::IAdminCredentialsChecker> administrators;
    };
    // Only for prompt hosts.
    tuva::result_t OpenPromptServices(PromptServices& services) const;

    // The token represents the login, or without a login, the caller's Windows user. It delays the result of
    // a wrong password.
    struct Shell {
        tuva::InterfacePtr<product_platform::IShellServiceFacade> facade;
        tuva::InterfacePtr<huxwend_common::authentication::IAuthenticationToken> token;
    };
    tuva::result_t OpenShell(const tuva::PasswordAnswer* login, Shell& shell) const;
    // Only GenerateFastFail requires a token. So while the product has a password, only the system and
    // elevated administrators get this facade.
    tuva::result_t OpenShellExt(tuva::InterfacePtr<product_platform::IShellServiceFacadeExt>& facade) const;

    // Only for the user interface.
    tuva::result_t OpenReports(
        tuva::InterfacePtr<huxwend_common::ui::facade::IReportCleanerFacade>& reports) const;

    // For all of the product's programs.
    tuva::result_t OpenSupportTools(
        tuva::InterfacePtr<support_tools::ISupportToolsInfoCollector>& tools) const;

private:
    Host& host_;
};

}  // namespace host
