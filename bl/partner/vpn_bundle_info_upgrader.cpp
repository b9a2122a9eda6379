/*
 * Carries the bundle information over to a new version by replacing the content of its storage
 * with the old version's. Both storages are opened under the same name first, and if either can't
 * be opened, the new one keeps what it has.
 */
#include "bl/core/package.h"
#include "bl/partner/bundle_storage.h"
#include "tuva/host/storage_tree.h"
#include "tuva/host/upgrade.h"

namespace bl::partner {
namespace {

using namespace product_platform;
using namespace tuva;

// Replaces the new version's bundle information with the old version's.
class VpnBundleInfoUpgrader final : public Implements<IPersistentStorageUpgrader> {
public:
    static constexpr ClassId kClassId = kBundleInfoUpgraderClass;

    explicit VpnBundleInfoUpgrader(IServiceLocator& locator)
        : tracer_(MakeComponentTracer(locator, "VpnBundleInfoUpgrader")) {}

    result_t Upgrade(IPersistentDataSet* before, IPersistentDataSet* now) override {
        return Guarded(tracer_.get(), [&] {
            TUVA_TRACE(tracer_.get(), 700) << "Start storage upgrade: " << kStorage;
            InterfacePtr<IStorage> oldStorage, newStorage;
            // A missing storage ends the upgrade without an error.
            if (!Find(*before, "old", oldStorage) || !Find(*now, "new", newStorage)) return;
            TUVA_TRACE(tracer_.get(), 700) << "Found in both old and new storage: " << kStorage;
            // Clearing must come after both lookups, because it discards the new data. Without it,
            // nodes that exist only in the new storage would remain among the copied ones.
            Check(storage::ClearChildNodes(*newStorage));
            Check(storage::CopyStorageTree(*oldStorage, *newStorage));
            TUVA_TRACE(tracer_.get(), 700) << "Storage upgraded: " << kStorage;
        });
    }

private:
    // Must match the name under which the data was stored, otherwise Find fails and nothing is
    // carried over.
    static constexpr std::u16string_view kStorage = u"bl.BundleStandaloneStorage";

    bool Find(IPersistentDataSet& data, const char* which, InterfacePtr<IStorage>& storage) const {
        const result_t result = data.OpenStorage(kStorage, storage);
        if (Succeeded(result)) return true;
        TUVA_TRACE(tracer_.get(), 500)
            << "Didn't find in " << which << " storage: " << kStorage << ", result: " << result;
        return false;
    }

    const InterfacePtr<ITracer> tracer_;
};

}  // namespace

extern const ServiceObject kVpnBundleInfoUpgrader = ServiceObject::Of<VpnBundleInfoUpgrader>();

}  // namespace bl::partner
