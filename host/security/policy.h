// Decides what the product's password protects, and when the user is asked.
#pragma once

#include <string>

#include "bl/security/secure_desktop.h"
#include "host/process/host.h"
#include "prompt_hosts.h"
#include "tuva/host/authentication_services.h"

namespace host::security {

using Reason = huxwend_common::secure_desktop_request_reason;

std::string Describe(Reason reason);  // such as "change settings"

// Answers from the stored settings, the arguments of the call and the state of PromptHosts. It
// caches nothing, so each answer reflects the current state.
class Policy final : public tuva::Implements<tuva::IProductExtensions> {
public:
    explicit Policy(Host& host)
        : tracer_(host.tracer), locator_(host.locator), hosts_(&host.Get<PromptHosts>()) {}

    // The mode has no influence here; it counts only in IsApprovedWithoutPrompt.
    tuva::result_t GetRequestOptions(Reason reason, Mode mode, bool& passwordRequired,
                                     bool& promptOption) override;
    tuva::result_t IsApprovedWithoutPrompt(Reason reason, Mode mode, bool passwordRequired,
                                           bool& approved) override;
    tuva::result_t GetAskPasswordMode(Reason reason, std::uint32_t& askedArea) override;

    // Registration lets the host end the process later. If the process can't be opened, the
    // failure goes back to the caller.
    tuva::result_t OnPromptHostStarted(std::uint32_t processId) override { return hosts_->Add(processId); }
    tuva::result_t OnPromptHostTimeout() override { return hosts_->EndSilent(); }
    // Becomes true with PromptHosts::Stop or when the host no longer runs, so no new prompt starts
    // during the shutdown.
    tuva::result_t IsPromptDenied(bool& denied) override { return denied = hosts_->isStopped(), tuva::sOk; }

    // This answer and the next two are constant: both options are off, and no object replaces the
    // prompt.
    tuva::result_t GetPromptDisplayOption(bool& option) override { return option = false, tuva::sOk; }
    tuva::result_t UseCallContextSessionId(bool& use) override { return use = false, tuva::sOk; }
    tuva::result_t GetPromptOverride(tuva::InterfacePtr<tuva::IObject>& object) override {
        return object.reset(), tuva::sOk;
    }

private:
    // Throws if the protection state or the settings can't be read, so interface methods must call
    // it inside Guarded.
    bool IsProtected(Reason reason) const;

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    // The same object that the package stops before the product ends.
    const tuva::InterfacePtr<PromptHosts> hosts_;
};

}  // namespace host::security
