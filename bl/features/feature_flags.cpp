// Reads flags from a snapshot, which is replaced when the host announces new flags.
#include "bl/features/feature_flags.h"

#include "bl/core/logic.h"
#include "tuva/host/feature_flags.h"

namespace bl::features {
namespace {

using namespace product_platform;
using tuva::result_t;

using Snapshot = tuva::InterfacePtr<tuva::IFeatureFlagsSnapshot>;
using Subscribers = tuva::EventSource<IFeatureFlagsEventsSubscription>;

class FeatureFlags final : public Logic<FeatureFlags, ManagedByHost, Serves<IFeatureFlags, Subscribers>,
                                        Listens<tuva::IHostFeatureFlagsEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x74F42295};
    static constexpr char kName[] = "FeatureFlags";

    explicit FeatureFlags(Context context) : Logic(std::move(context)) {
        std::ignore = Logic::Subscribe<tuva::IHostFeatureFlagsEvents>();
    }

    result_t IsFeatureEnabled(std::string_view name) override {
        TUVA_TRACE(tracer(), 700) << "Checking feature: " << name;
        const auto ask = [&] {
            const result_t result = GetSnapshot()->IsEnabled(name);
            TUVA_TRACE(tracer(), 700)
                << "Feature " << name << " result = " << tuva::trace::WriteHex32{Code(result)};
            return result;
        };
        return tuva::Guarded(tracer(), ask, "IsFeatureEnabled failed");
    }

    result_t GetFeatureValue(std::string_view name, tuva::string8_t& value) override {
        TUVA_TRACE(tracer(), 700) << "Checking feature: " << name;
        return Guarded([&] {
            const Snapshot snapshot = GetSnapshot();
            const auto found = snapshot->GetValue(name);
            TUVA_TRACE(tracer(), 700) << "Feature " << name << " value: " << found.value_or("(no value)");
            if (!found) return tuva::eNotFound;
            value = *found;
            return tuva::sOk;
        });
    }

    result_t FeatureFlagsUpdated() override {
        TUVA_TRACE(tracer(), 700) << "FeatureFlagsUpdated called";
        const auto update = [&] {
            UpdateSnapshot();
            Subscribers::Fire(&IFeatureFlagsEvents::OnFeatureFlagsChanged);
            TUVA_TRACE(tracer(), 700) << "FeatureFlagsUpdated done";
        };
        return tuva::Guarded(tracer(), update, "FeatureFlagsUpdated failed");
    }

private:
    Snapshot GetSnapshot() {
        if (std::scoped_lock lock(generalLock_); snapshot_) return snapshot_;
        return UpdateSnapshot();
    }

    // Fetches may finish in any order. The one that began last includes all announced changes.
    Snapshot UpdateSnapshot() {
        TUVA_TRACE(tracer(), 700) << "Update feature flags snapshot";
        const std::uint64_t fetch = ++fetches_;
        Snapshot fetched = Fetch();
        std::scoped_lock lock(generalLock_);
        if (fetch > keptFetch_) {
            keptFetch_ = fetch;
            std::swap(snapshot_, fetched);
        }
        return snapshot_;
    }

    Snapshot Fetch() {
        tuva::InterfacePtr<tuva::IHostFeatureFlags> flags;
        if (const result_t found = tuva::GetInterfaceNoThrow(*context().locator, flags); Failed(found))
            throw tuva::CheckResultFailedException(found) << "Failed to get feature flags";
        Snapshot snapshot;
        if (const result_t made = flags->GetSnapshot(snapshot); Failed(made))
            throw tuva::CheckResultFailedException(made) << "Failed to get feature flags snapshot";
        return snapshot;
    }

    std::atomic<std::uint64_t> fetches_ = 0;
    // Guarded by `generalLock_`:
    std::uint64_t keptFetch_ = 0;
    Snapshot snapshot_;
};

}  // namespace

extern const LogicRegistryRecord kFeatureFlags = LogicRegistryRecord::Of<FeatureFlags>();

}  // namespace bl::features
