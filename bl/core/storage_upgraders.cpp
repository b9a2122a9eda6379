// What the product stored survives its upgrade.
#include "bl/core/package.h"
#include "tuva/host/storage_tree.h"
#include "tuva/host/upgrade.h"

namespace product_platform {
namespace {

using namespace tuva;

// Adds the old values of logics to the new ones.
class PersistentStorageUpgrader final : public Implements<IPersistentStorageUpgrader> {
public:
    static constexpr ClassId kClassId{0x3E891A71};

    explicit PersistentStorageUpgrader(IServiceLocator& locator) : tracer_(Get<ITracer>(locator)) {}

    result_t Upgrade(IPersistentDataSet* before, IPersistentDataSet* now) override {
        return Guarded(tracer_.get(), [&] {
            constexpr ClassId kPersistentStorage{0x84F1C407};
            TUVA_TRACE(tracer_.get(), 700) << "Start upgrade - persistent data storage";
            InterfacePtr<IStorage> oldStorage, newStorage;
            if (Failed(now->OpenComponentStorage(kPersistentStorage, newStorage))) {
                TUVA_TRACE(tracer_.get(), 300) << "Can't find new bl storage";
                return;
            }
            if (Failed(before->OpenComponentStorage(kPersistentStorage, oldStorage))) return;
            TUVA_TRACE(tracer_.get(), 700) << "Old bl storage found";
            Check(storage::CopyStorageTree(*oldStorage, *newStorage));
            TUVA_TRACE(tracer_.get(), 700) << "Old storage propagated";
        });
    }

private:
    const InterfacePtr<ITracer> tracer_;
};

// How the old version was installed replaces what the new one says.
class VpnBundleInfoUpgrader final : public Implements<IPersistentStorageUpgrader> {
public:
    static constexpr ClassId kClassId{0x29E954BF};

    explicit VpnBundleInfoUpgrader(IServiceLocator& locator)
        : tracer_(MakeComponentTracer(locator, "VpnBundleInfoUpgrader")) {}

    result_t Upgrade(IPersistentDataSet* before, IPersistentDataSet* now) override {
        return Guarded(tracer_.get(), [&] {
            TUVA_TRACE(tracer_.get(), 700) << "Start storage upgrade: " << kStorage;
            InterfacePtr<IStorage> oldStorage, newStorage;
            if (!Find(*before, "old", oldStorage) || !Find(*now, "new", newStorage)) return;
            TUVA_TRACE(tracer_.get(), 700) << "Found in both old and new storage: " << kStorage;
            Check(storage::ClearChildNodes(*newStorage));
            Check(storage::CopyStorageTree(*oldStorage, *newStorage));
            TUVA_TRACE(tracer_.get(), 700) << "Storage upgraded: " << kStorage;
        });
    }

private:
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

extern const ServiceObject kPersistentStorageUpgrader = ServiceObject::Of<PersistentStorageUpgrader>();
extern const ServiceObject kVpnBundleInfoUpgrader = ServiceObject::Of<VpnBundleInfoUpgrader>();

}  // namespace product_platform
