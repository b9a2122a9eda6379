#pragma once

#include <condition_variable>

#include "bl/partner/product_detector.h"
#include "host/framework/registry_storage.h"
#include "host/framework/system_services.h"
#include "testing/fake_feature_usage.h"
#include "testing/schedule_test.h"
#include "winapi/machine/registry.h"

namespace bl::partner {

extern const product_platform::LogicRegistryRecord kVxProductDetector;

struct ProductDetectorFixture : vesp::ScheduleTest {
    using Change = std::pair<vx_product::id, vx_product::InstallState>;

    class Listener final : public tuva::Implements<product_platform::IVxProductDetectorEvents> {
    public:
        tuva::result_t OnProductStateChanged(vx_product::id product,
                                             vx_product::InstallState state) override {
            const std::scoped_lock lock(mutex_);
            changes_.emplace_back(product, state);
            changed_.notify_all();
            return tuva::sOk;
        }
        // Waits for at least `count` changes, and returns all since the last call.
        std::vector<Change> Take(std::size_t count = 0) {
            std::unique_lock lock(mutex_);
            changed_.wait(lock, [&] { return changes_.size() >= count; });
            return std::exchange(changes_, {});
        }

    private:
        std::mutex mutex_;
        std::condition_variable changed_;
        std::vector<Change> changes_;
    };

    ProductDetectorFixture() {
        machine.registry().Create(u"HKLM\\" + std::u16string(vx_product::kUpgradeCodesKey));
        Put<tuva::IRegistryPathAccess>(tuva::Make<host::RegistryStorageFactory>());
        Put<product_platform::IFeatureUsageControlFactory>(usage);
        Register(kVxProductDetector);
    }

    static std::u16string KeyOf(vx_product::id product) { return u"HKLM\\" + vx_product::KeyOf(product); }
    tuva::InterfacePtr<product_platform::IVxProductDetector> Detector() {
        return Get<product_platform::IVxProductDetector>();
    }

    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
    const tuva::InterfacePtr<vesp::FakeFeatureUsage> usage = tuva::Make<vesp::FakeFeatureUsage>();
};

}  // namespace bl::partner
