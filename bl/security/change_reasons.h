// Finds out why a change to the stored settings needs approval. Both classes throw on failure.
#pragma once

#include <vector>

#include "bl/security/security_controller.h"
#include "ostrel/records/profile.h"
#include "tuva/host/compatibility_settings.h"

namespace huxwend_common::secure_desktop {

using Reason = secure_desktop_request_reason;
using Reasons = std::vector<Reason>;

bool IsProtectionProfile(std::string_view name);

class SecurityControllerBySettings {
public:
    explicit SecurityControllerBySettings(tuva::IServiceLocator& locator);

    Reason GetActualReason(SettingsReference settings) const;

private:
    bool IsPasswordProtectionChange(SettingsReference settings) const;
    bool IsDisablingChange(SettingsReference settings) const;
    tuva::any_struct_t GetSettings(tuva::SerId id) const;
    template <class T>
    T GetSettings() const;
    std::vector<tuva::string8_t> GetProfileNamesForSettings(tuva::SerId id) const;

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    tuva::InterfacePtr<tuva::ICompatibilitySettingsStore> store_;
};

class SecurityControllerByProfile {
public:
    explicit SecurityControllerByProfile(tuva::IServiceLocator& locator);

    // Returns an empty list if no approval is needed. `record` may be null.
    Reasons GetActualReasons(std::string_view name, const ost::Serializable* record) const;
    void GetActualReasonsOfProfiles(std::span<const ProfileChange> profiles, Reasons& reasons) const;

private:
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace huxwend_common::secure_desktop
