// This product's rules for old settings, and the object through which the host applies them.
#include "bl/core/package.h"
#include "bl/migration/parental_control.h"
#include "bl/migration/version_rule.h"
#include "ostrel/services.h"
#include "settings_upgrader_base.h"

namespace bl::upgrade {
namespace {

using tuva::result_t;

// Versions whose profiles can be upgraded, in order. The last one is the version of the current settings.
constexpr std::uint32_t kVersionChain[] = {18,    19,    20,    21,    211,   212,   213,   214,   215,
                                           216,   217,   218,   219,   21013, 21014, 21015, 21016, 21017,
                                           21018, 21019, 21020, 21021, 21022, 21023, 21024, 21025, 21026};

class SettingsUpgrader final : public SettingsUpgraderBase {
public:
    using SettingsUpgraderBase::SettingsUpgraderBase;

private:
    // Upgrades the old tree in place, version by version. The step to the last one copies it to `current`.
    void UpgradeVersionDependent(const Tree& old, const Tree& current) override {
        // The code must match an entry of the chain exactly. For another code, such as 210, the
        // method returns without an error and copies nothing from the old tree, and the run goes
        // on with `current` as it is.
        std::uint32_t code = 0;
        ThrowIfFailed(old->GetVersionCode(code));
        const std::uint32_t* const first = std::ranges::find(kVersionChain, code);
        if (first == std::end(kVersionChain)) {
            TUVA_TRACE(tracer(), 300) << "Upgrade rules for " << code << " are not Implemented";
            return;
        }
        const std::uint32_t* const last = std::end(kVersionChain) - 1;
        // Each version first gets a rule onto itself, then the rule to its successor. From 21024
        // the calls are 21024 to 21024, 21024 to 21025 and 21025 to 21025 within `old`, then 21025
        // to 21026 from `old` into `current`.
        for (const std::uint32_t* version = first; version != last; ++version) {
            RunVersionRule(version[0], version[0], old, old);
            RunVersionRule(version[0], version[1], old, version + 1 == last ? current : old);
        }
        // If the settings already have the last version, the loop does not run and this call has
        // to bring `old` into `current`. Otherwise the loop has filled `current`, and the rule
        // works on it in place.
        RunVersionRule(*last, *last, first == last ? old : current, current);
    }

    void RunVersionRule(std::uint32_t from, std::uint32_t to, const Tree& source, const Tree& destination) {
        const ost::error_t error =
            VersionToVersionRule(from, to, source, destination, tuva::InterfacePtr(tracer())).Apply();
        if (Succeeded(error)) return;
        TUVA_TRACE(tracer(), 300) << "Upgrading from " << from << " to " << to
                                  << " failed, err = " << Signed(error);
        // Leaves the whole run: the base class catches this, removes the cloned profiles and
        // converts the error to a result.
        throw UpgradeException(error);
    }

    void UpgradeVersionIndependent(ost::cProfileEx& product, IProductConfig*, const Request& request,
                                   const OldSettings&) override {
        ClearParentRunFlags(product);
        RefreshSettingsFormatWord(product);
        ResetNonCustomLevels(*locator_, product, tasks_);
        // The result of the merge is not checked, so a failed merge does not stop the upgrade.
        // Application IDs are coordinated afterwards, so that this covers what the merge has
        // brought in.
        if (ost::Serializable* const hips = FindProfileSettings(*locator_, product, "hips"))
            MergeHipsSettings(*locator_, tracer(), *hips);
        CoordinateHipsAppIds(*locator_, product);
        ThrowIfFailed(RefreshProductSettings(product, tasks_, request.mode));
    }
};

class ProductSettingsUpgrader final : public tuva::Implements<IProductSettingsUpgrader> {
public:
    static constexpr tuva::ClassId kClassId = kProductSettingsUpgraderClass;

    explicit ProductSettingsUpgrader(tuva::IServiceLocator& locator)
        : locator_(&locator), tracer_(tuva::MakeComponentTracer(locator, "ProductSettingsUpgrader")) {}

    result_t Upgrade(std::u16string_view filename, ImportMode mode, std::uint32_t flags) override {
        if (filename.empty() || (mode != ProductUpgrade && mode != SettingsImport))
            return tuva::eInvalidArgument;
        // Check turns a failed result into an exception and Guarded turns it back into a result,
        // so that exceptions from the constructor take the same way out. Each call gets its own
        // upgrader.
        const auto run = [&] {
            tuva::Check(
                SettingsUpgrader(*locator_, ost::GetTaskManager(*locator_)).Upgrade(filename, mode, flags));
        };
        return tuva::Guarded(tracer_.get(), run, "Upgrade failed");
    }

private:
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace
}  // namespace bl::upgrade

namespace bl::migration {
// A const object at namespace scope has internal linkage by default. Without `extern` other source
// files could not link to it.
extern const product_platform::ServiceObject kProductSettingsUpgrader =
    product_platform::ServiceObject::Of<upgrade::ProductSettingsUpgrader>();
}
