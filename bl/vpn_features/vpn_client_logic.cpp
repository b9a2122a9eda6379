// Keeps the user's settings for the host's service manager.
#include "bl/core/logic.h"
#include "bl/vpn_features/product_settings.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/task_manager.h"
#include "tuva/expect.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using ost_tuva::OstrelErrorToTuvaResult;
using tuva::result_t;
using vesp::ProductSettings;

class VpnClientLogic final : public Logic<VpnClientLogic, ManagedByHost,
                                          Answers<vesp::IComponentSettingsInit, vesp::IComponentSettings>> {
public:
    static constexpr tuva::ClassId kClassId = vesp::ProductSettingsClsid;
    static constexpr char kName[] = "VpnClientLogic";
    using Logic::Logic;

    // Only stores the settings. Unlike `SetSettings`, it doesn't touch the older framework's
    // profile.
    result_t InitSettings(const ProductSettings* settings) override { return Keep(settings); }

    result_t SetSettings(const ProductSettings* settings) override {
        const result_t result = Keep(settings);
        // Runs only after `Keep` has succeeded, which also proves that the pointer isn't null. A
        // failure to update the profile doesn't change the result, since the settings are already
        // stored.
        if (Succeeded(result)) std::ignore = Guarded([&] { MirrorAutoRun(settings->autoRun); });
        return result;
    }

    result_t GetSettings(ProductSettings& settings) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            // Copies under the lock, so that a caller can't get a mixture of old and new settings.
            settings = settings_;
        });
    }

private:
    result_t Keep(const ProductSettings* settings) {
        // Must come before the guarded part, which dereferences the pointer. On null the previous
        // settings stay in force.
        if (!TUVA_EXPECT(tracer(), !!settings)) return tuva::eInvalidArgument;
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            settings_ = *settings;
        });
    }

    // The older framework's profile controls whether the product starts with Windows.
    void MirrorAutoRun(bool autoRun) {
        TUVA_TRACE(tracer(), 700) << "Sync settings tuva->Ostrel";
        ost::ITaskManager& taskManager = *context().container->GetTaskManager();
        ost::cBLSettings product;
        // A failure leaves this method by an exception, which `Guarded` in `SetSettings` catches.
        // Nothing is written unless the profile could be read.
        tuva::Check(OstrelErrorToTuvaResult(taskManager.GetProfileInfo("Product", product)));
        // The profile holds a number, so it is turned into a yes or no before the comparison.
        // Equal values need no write to the store.
        if ((product.autoStart != 0) == autoRun) return;

        TUVA_TRACE(tracer(), 700) << "SetProfileInfo, auto startup = " << (autoRun ? "true" : "false");
        // Changes one field of the record just read, because the whole record is written back and
        // the other fields must keep their values.
        product.autoStart = autoRun;
        tuva::Check(OstrelErrorToTuvaResult(
            taskManager.SetProfileInfo("Product", product, nullptr, ost::ITaskManager::kStoreNow)));
    }

    ProductSettings settings_;
};

}  // namespace

extern const LogicRegistryRecord kVpnClientLogic = LogicRegistryRecord::Of<VpnClientLogic>();

}  // namespace bl::vpn_features
