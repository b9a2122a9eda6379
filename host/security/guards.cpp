/*
 * Gives the product two kinds of answers: which settings the services use, looked up by type, and
 * whether an exit is approved. Settings come from the service definitions, and the approval from
 * the secure desktop.
 */
#include "guards.h"

#include <algorithm>

#include "bl/security/secure_desktop.h"

namespace host::security {

using tuva::result_t;

result_t SettingsByType::GetSettingsUsage(tuva::vector_t<tuva::SettingsUsageRecord>& records, std::uint32_t) {
    return tuva::Guarded(tracer_.get(), [&] {
        records.clear();
        for (const ServiceDefinition* service : services_->GetDefinitions()) {
            const tuva::SerId id = service->defaults.GetSerId();
            for (const std::string& profile : service->profiles) {
                // Services that share a settings type share one record: two of them with one
                // profile each give one record with two entries.
                const auto known = std::ranges::find(records, id, &tuva::SettingsUsageRecord::id);
                auto& usage =
                    known != records.end() ? *known : records.emplace_back(tuva::SettingsUsageRecord{id});
                usage.entries.push_back({tuva::string8_t(profile)});
            }
        }
    });
}

result_t SettingsByType::GetSettings(tuva::SerId id, tuva::any_struct_t& settings, std::uint32_t) {
    return tuva::Guarded(tracer_.get(), [&] {
        for (const ServiceDefinition* service : services_->GetDefinitions())
            if (service->defaults && service->defaults.GetSerId() == id)
                return services_->GetServiceSettings(service->name, settings);
        return tuva::eNotFound;
    });
}

result_t ProcessGuard::IsExitApproved() {
    using namespace huxwend_common;
    return tuva::Guarded(tracer_.get(), [&] {
        std::int32_t verdict = 0;
        tuva::Check(tuva::Get<secure_desktop::ISecureDesktopController>(*locator_)->RequestSecureDesktop(
            secure_desktop_request_reason::Exit, secure_desktop_request_mode::Default, nullptr, verdict));
        // A refusal is `sFalse`, which is a success code, so callers must compare with `sOk`.
        return verdict == 1 ? tuva::sOk : tuva::sFalse;
    });
}

}  // namespace host::security
