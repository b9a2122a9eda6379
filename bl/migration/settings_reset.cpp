#include "settings_reset.h"

#include <optional>

#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "ostrel/services.h"
#include "tuva/expect.h"
#include "tuva/host/service_settings.h"

namespace bl::migration {
namespace {

using namespace tuva;
using ost_tuva::OstrelErrorToTuvaResult;

constexpr std::int32_t kDefaultLevel = -2;

result_t ResetServices(IServiceLocator& locator, ITracer* tracer) {
    InterfacePtr<IServiceManager> services;
    vector_t<string16_t> names;
    result_t result = TUVA_TRY(tracer, GetInterfaceNoThrow(locator, services));
    if (Succeeded(result)) result = TUVA_TRY(tracer, services->GetServiceList(names));
    if (Failed(result)) return result;
    for (const string16_t& name : names) {
        if (name == u"localization_manager.LocalizationManager" ||
            name == u"plugins.light_plugins.LightPluginFacade")
            continue;
        any_struct_t defaults;
        result = services->GetServiceConfig(name, defaults);
        if (result == eServiceHasNoSettings) continue;
        if (result != sOk) return TraceFailure(tracer, result, "services->GetServiceConfig(name, defaults)");
        result = services->SetServiceSettings(name, defaults);
        if (result != sOk && result != eServiceIsConstant)
            return TraceFailure(tracer, result, "services->SetServiceSettings(name, defaults)");
    }
    return sOk;
}

ost::PasswordProtectionSettings* ProtectionOf(const ost::cCfg& config) {
    auto* const settings = config.settings.As<ost::cBLSettingsBase>();
    return settings ? &settings->passwordProtection : nullptr;
}

result_t ResetProfileToDefault(ITracer* tracer, ost::ITaskManager& tasks, ost::cProfileEx& profile) {
    const std::string profileName = ToUtf8(profile.name);
    if (!TUVA_EXPECT(tracer, !profileName.empty())) return eInvalidArgument;
    TUVA_TRACE(tracer, 700) << "Resetting settings to default for profile " << profileName << ", sType "
                            << profile.type << ", enabled " << (profile.cfg.enabled ? "yes" : "no");
    if (profile.type == u"backup") {
        TUVA_TRACE(tracer, 700) << "Profile skipped";
        return sOk;
    }

    std::optional<ost::PasswordProtectionSettings> kept;
    if (const auto* const protection = ProtectionOf(profile.cfg)) kept = *protection;
    // Without the defaults, the old settings would be written back as if they had been reset.
    result_t result = TUVA_TRY(tracer, OstrelErrorToTuvaResult(tasks.ExchangeProfileObject(
                                           profileName, kDefaultLevel, false, profile.cfg)));
    if (Failed(result)) return result;
    if (auto* const protection = ProtectionOf(profile.cfg); protection && kept)
        *protection = std::move(*kept);
    const ost::error_t stored =
        tasks.SetProfileInfo(profileName, profile.cfg, nullptr, ost::ITaskManager::kStoreNow);
    if (Failed(result = TUVA_TRY(tracer, OstrelErrorToTuvaResult(stored)))) return result;
    TUVA_TRACE(tracer, 700) << "Settings reseted to default for profile " << profileName;

    for (ost::cProfileEx& child : profile.children)
        if ((result = ResetProfileToDefault(tracer, tasks, child)) != sOk) return result;
    return sOk;
}

}  // namespace

result_t ResetSettings(IServiceLocator& locator, ITracer* tracer) {
    if (const result_t result = ResetServices(locator, tracer); result != sOk) return result;
    ost::ITaskManager& tasks = ost::GetTaskManager(locator);
    ost::cProfileEx product;
    const result_t read = TUVA_TRY(tracer, OstrelErrorToTuvaResult(tasks.GetProfileInfo("Product", product)));
    return Failed(read) ? read : ResetProfileToDefault(tracer, tasks, product);
}

}  // namespace bl::migration
