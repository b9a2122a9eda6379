// Why a change needs approval, compared with what is stored now. Both judges throw when they can't tell.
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

    // Empty for a change that needs no approval. The record may be null.
    Reasons GetActualReasons(std::string_view name, const ost::Serializable* record) const;
    void GetActualReasonsOfProfiles(std::span<const ProfileChange> profiles, Reasons& reasons) const;

private:
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace huxwend_common::secure_desktop
