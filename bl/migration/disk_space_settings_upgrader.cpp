// Upgrades the settings of disk space notifications. If `second` had its old default, it gets the new one.
#include "bl/core/package.h"
#include "bl/migration/disk_space_settings.h"
#include "tuva/host/upgrade.h"

namespace bl::migration {
namespace {

using namespace product_platform;
using namespace tuva;
using Settings = DiskSpaceNotificationSettings;

// Upgrade passes the four stores to CarryOver, which loads each struct through Read. Worked traces
// a failed store call and reports it as false, so CarryOver can stop at once.
class DiskSpaceNotificationSettingsUpgrader final : public Implements<ISettingsUpgrader> {
public:
    static constexpr ClassId kClassId = kDiskSpaceSettingsUpgraderClass;

    explicit DiskSpaceNotificationSettingsUpgrader(IServiceLocator& locator)
        : tracer_(MakeComponentTracer(locator, "DiskSpaceNotificationSettingsUpgrader")) {}

    // These settings aren't worth a failed upgrade, so failures leave the new ones unchanged.
    result_t Upgrade(ISettingsStore* oldDefaults, ISettingsStore* old, ISettingsStore* newDefaults,
                     ISettingsStore* now) override {
        // A null store fails the Check inside the guard. The outcome is dropped on purpose, so the
        // host gets sOk in this case, too.
        std::ignore = Guarded(tracer_.get(), [&] {
            TUVA_TRACE(tracer_.get(), 700) << "Upgrade diskspacenotificationsettings from previous version";
            Check(oldDefaults && old && newDefaults && now);
            CarryOver(*oldDefaults, *old, *newDefaults, *now);
        });
        return sOk;
    }

private:
    void CarryOver(ISettingsStore& oldDefaults, ISettingsStore& old, ISettingsStore& newDefaults,
                   ISettingsStore& now) const {
        any_struct_t settings, oldDefault, newDefault;
        // Empty settings mean there is nothing to carry over. All reads come before the only
        // write, so an early return leaves `now` as it was.
        if (!Read(old, "oldActualSettingsStore", "oldSettings", settings) || !settings) return;
        if (!Read(oldDefaults, "oldDefaultSettingsStore", "oldDefaultSettings", oldDefault)) return;
        // This is a reference into `settings`, so the assignment below changes what is written at
        // the end.
        std::uint8_t& second = Cast<Settings>(settings).second;
        // With an old default of 5 and a new one of 10, a stored 5 becomes 10, while a stored 7
        // stays 7. A user who chose 5 on purpose can't be told apart and gets 10, too.
        if (second == Cast<Settings>(oldDefault).second) {
            if (!Read(newDefaults, "newDefaultSettingsStore", "newDefaultSettings", newDefault)) return;
            second = Cast<Settings>(newDefault).second;
        }
        // The whole old struct is written, so its other fields reach the new store unchanged.
        Worked(now.SetServiceSettings(kDiskSpaceNotificationLogic, settings.view()),
               "newActualSettingsStore->SetServiceSettings",
               "tuva::any_struct_t(tuva::make_anydescrptr(GetServiceLocator(), settings, GetAllocator()))");
    }

    bool Read(ISettingsStore& store, const std::string& storeName, const char* settingsName,
              any_struct_t& settings) const {
        return Worked(store.GetServiceSettings(kDiskSpaceNotificationLogic, settings),
                      storeName + "->GetServiceSettings", settingsName);
    }

    // `call` and `argument` only build the text for the trace. The result alone decides what is
    // returned.
    bool Worked(result_t result, const std::string& call, const char* argument) const {
        const std::string expression =
            call + "((static_cast<clsid_t>(DiskSpaceNotificationLogic::uuid)), " + argument + ")";
        return Succeeded(TraceFailure(tracer_.get(), result, expression.c_str()));
    }

    const InterfacePtr<ITracer> tracer_;
};

}  // namespace

extern const ServiceObject kDiskSpaceSettingsUpgrader =
    ServiceObject::Of<DiskSpaceNotificationSettingsUpgrader>();

}  // namespace bl::migration
