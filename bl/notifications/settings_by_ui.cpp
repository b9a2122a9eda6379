#include "bl/notifications/settings_by_ui.h"

#include "bl/core/logic.h"

namespace bl::notifications {
namespace {

using namespace product_platform;

class SettingsChangedByUiDispatcher final
    : public Logic<SettingsChangedByUiDispatcher, Serves<ISettingsChangedByUiEmulator>,
                   Fires<ISettingsChangedByUIAsyncEvent>, WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId{0x34C350DB};
    static constexpr char kName[] = "SettingsChangedByUiDispatcher";
    using Logic::Logic;

    tuva::result_t OnSettingsChangedByUi(const char* profile, const ost::Serializable& oldConfiguration,
                                         const ost::Serializable& settings, std::int32_t level) override {
        if (!profile) return tuva::eInvalidArgument;
        return Guarded([&] {
            ost::cCfg before;
            tuva::Check(ost_tuva::OstrelErrorToTuvaResult(before.Assign(oldConfiguration, true)));
            ost::SerializablePtr now = settings.Clone();
            if (!now.As<ost::cCfg>()) {
                auto configuration = std::make_unique<ost::cCfg>(before);
                configuration->settings = std::move(now);
                configuration->level = level;
                now = std::move(configuration);
            }
            return PushSequentialTask(
                [this, profile = std::string(profile), before = std::move(before), now = std::move(now)] {
                    Fire(&ISettingsChangedByUIAsyncEvent::OnSettingsChangedByUIAsync, profile, before,
                         *now.As<ost::cCfg>());
                });
        });
    }
};

}  // namespace

extern const LogicRegistryRecord kSettingsChangedByUiDispatcher =
    LogicRegistryRecord::Of<SettingsChangedByUiDispatcher>();

}  // namespace bl::notifications
