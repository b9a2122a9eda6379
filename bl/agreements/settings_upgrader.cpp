// A new version has its own agreements and rules, so upgrades copy its defaults, not the old settings.
#include "bl/agreements/manager_settings.h"
#include "bl/core/package.h"
#include "diagnostics.h"
#include "tuva/host/upgrade.h"

namespace licensing::agreements {
namespace {

using tuva::ISettingsStore;
using tuva::result_t;

// Copies one record, the one named kAgreementsManagerName, between two settings stores, without
// looking into it.
class SettingsUpgrader final : public tuva::Implements<tuva::ISettingsUpgrader> {
public:
    static constexpr tuva::ClassId kClassId = kAgreementsSettingsUpgraderClass;

    explicit SettingsUpgrader(tuva::IServiceLocator& locator) : own_(locator) {}

    // The two unnamed stores are ignored, so callers may pass null for them.
    result_t Upgrade(ISettingsStore*, ISettingsStore*, ISettingsStore* source,
                     ISettingsStore* target) override {
        return Guard(own_.tracer.get(), "SettingsUpgrader::Upgrade", [&] {
            AGREEMENTS_TRACE(own_.tracer.get(), 700) << "licensing::agreements::SettingsUpgrader::Upgrade";
            if (!source || !target) return tuva::eInvalidArgument;
            // Untyped, so the copy doesn't depend on the record's fields. The view handed to the
            // target refers to this object.
            tuva::any_struct_t settings;
            const result_t read = source->GetServiceSettingsByName(kAgreementsManagerName, settings);
            // Returns before the target is touched, so its settings stay as they were.
            if (Failed(read)) return Refusal("get", read);
            const result_t written =
                target->SetServiceSettingsByName(kAgreementsManagerName, settings.view());
            // Any success code of the store becomes sOk.
            return Failed(written) ? Refusal("set", written) : tuva::sOk;
        });
    }

private:
    // Hands back its argument, so a caller can trace and return in one statement. For "get" and
    // 0x8000004c, the trace begins with "Failed to get settings for AgreementsManager".
    result_t Refusal(const char* step, result_t result) const {
        AGREEMENTS_TRACE(own_.tracer.get(), 300)
            << "Failed to " << step << " settings for " << kAgreementsManagerName << " (" << result << ")";
        return result;
    }

    const tuva::ObjectEnvironment own_;
};

}  // namespace

extern const product_platform::ServiceObject kSettingsUpgrader =
    product_platform::ServiceObject::Of<SettingsUpgrader>();

}  // namespace licensing::agreements
