#include <algorithm>

#include "bl/crypto/operation.h"
#include "change_reasons.h"
#include "field_lookup.h"

namespace huxwend_common::secure_desktop {
namespace {

constexpr std::uint32_t kScope = tuva::ICompatibilitySettingsStore::kStoredSettings;

}  // namespace

SecurityControllerBySettings::SecurityControllerBySettings(tuva::IServiceLocator& locator)
    : locator_(&locator), tracer_(tuva::Get<tuva::ITracer>(locator)) {
    tuva::Check(tuva::GetInterfaceNoThrow(locator, store_));
}

tuva::any_struct_t SecurityControllerBySettings::GetSettings(tuva::SerId id) const {
    tuva::any_struct_t stored;
    tuva::Check(store_->GetSettings(id, stored, kScope));
    return stored;
}

template <class T>
T SecurityControllerBySettings::GetSettings() const {
    return As<T>(SettingsReference(GetSettings(T::kSerId)));
}

std::vector<tuva::string8_t> SecurityControllerBySettings::GetProfileNamesForSettings(tuva::SerId id) const {
    tuva::vector_t<tuva::SettingsUsageRecord> records;
    tuva::Check(store_->GetSettingsUsage(records, kScope));
    std::vector<tuva::string8_t> names;
    if (const auto usage = std::ranges::find(records, id, &tuva::SettingsUsageRecord::id);
        usage != records.end())
        for (const auto& entry : usage->entries) names.push_back(entry.profileName);
    return names;
}

Reason SecurityControllerBySettings::GetActualReason(SettingsReference settings) const {
    const Operation operation(tracer_.get(),
                              "secure_desktop::SecurityController::SecurityControllerBySettings", __func__);
    const auto because = [&](Reason reason, const char* what) {
        operation.Trace("request to ", what);
        return reason;
    };
    if (IsPasswordProtectionChange(settings))
        return because(Reason::ChangePasswordProtection, "change password protection");
    const auto names = GetProfileNamesForSettings(settings.id);
    if (std::ranges::any_of(names, [](const auto& name) { return name.empty(); }) &&
        IsDisablingChange(settings))
        return because(Reason::DisableControlProfile, "disable control profile");
    if (std::ranges::any_of(names, IsProtectionProfile) && IsDisablingChange(settings))
        return because(Reason::DisableProtectionProfile, "disable protection profile");
    return because(Reason::ChangeSettings, "change settings");
}

bool SecurityControllerBySettings::IsPasswordProtectionChange(SettingsReference settings) const {
    const auto differs = [&]<class T>(const T& wanted) {
        return wanted.passwordProtection != GetSettings<T>().passwordProtection;
    };
    switch (settings.id) {
        case tuva::GeneralSettings15::kSerId:
            return differs(As<tuva::GeneralSettings15>(settings));
        case tuva::GeneralSettings18::kSerId:
            return differs(As<tuva::GeneralSettings18>(settings));
        default:
            return false;
    }
}

bool SecurityControllerBySettings::IsDisablingChange(SettingsReference settings) const {
    const auto single = [&]<class T>(const T& wanted) { return !wanted.on && GetSettings<T>().on; };
    const auto either = [&]<class T>(const T& wanted) {
        const T stored = GetSettings<T>();
        return (stored.secondOn && !wanted.secondOn) || (stored.firstOn && !wanted.firstOn);
    };
    switch (settings.id) {
        case tuva::SingleSwitchSettings1::kSerId:
            return single(As<tuva::SingleSwitchSettings1>(settings));
        case tuva::SingleSwitchSettings2::kSerId:
            return single(As<tuva::SingleSwitchSettings2>(settings));
        case tuva::DoubleSwitchSettings1::kSerId:
            return either(As<tuva::DoubleSwitchSettings1>(settings));
        case tuva::DoubleSwitchSettings2::kSerId:
            return either(As<tuva::DoubleSwitchSettings2>(settings));
        default:
            return !GetBoolField(*locator_, "enabled", settings) &&
                   GetBoolField(*locator_, "enabled", SettingsReference(GetSettings(settings.id)));
    }
}

}  // namespace huxwend_common::secure_desktop
