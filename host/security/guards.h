// Services of the host for the module's guards.
#pragma once

#include "host/process/host.h"
#include "ostrel/tm_facade.h"
#include "tuva/host/authentication_services.h"
#include "tuva/host/compatibility_settings.h"

namespace host::security {

// Finds the settings of the service manager by their types.
class SettingsByType final : public tuva::Implements<tuva::ICompatibilitySettingsStore> {
public:
    explicit SettingsByType(Host& host) : tracer_(host.tracer), services_(host.services) {}

    tuva::result_t GetSettingsUsage(tuva::vector_t<tuva::SettingsUsageRecord>& records,
                                    std::uint32_t) override;
    tuva::result_t GetSettings(tuva::SerId id, tuva::any_struct_t& settings, std::uint32_t) override;

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<ServiceManager> services_;
};

// Guards calls from programs other than the user interface, but asks only before the exit. Their own facade
// has already checked the rights for the other calls, except for SetProfileStateAsync.
class ProcessGuard final : public tuva::Implements<ost::IOstrelTmProcessSecurityController> {
public:
    explicit ProcessGuard(Host& host) : tracer_(host.tracer), locator_(host.locator) {}

    tuva::result_t IsExitApproved() override;

    tuva::result_t IsSetProfileInfoApproved(std::string_view, const ost::Serializable&) override {
        return tuva::sOk;
    }
    tuva::result_t IsGetProfileInfoApproved(std::string_view, const ost::Serializable&) override {
        return tuva::sOk;
    }
    tuva::result_t IsCloneProfileApproved(std::string_view) override { return tuva::sOk; }
    tuva::result_t IsDeleteProfileApproved(std::string_view) override { return tuva::sOk; }
    tuva::result_t IsSetProfileStateApproved(std::string_view, ost::TaskRequest) override {
        return tuva::sOk;
    }

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
};

struct SecureDesktopSupport final : tuva::Implements<tuva::ISecureDesktopSupport> {};

}  // namespace host::security
