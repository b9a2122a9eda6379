// Adds the old values of IPersistentStorageService to the new ones when the product is upgraded.
#include "bl/core/package.h"
#include "bl/core/storage_classes.h"
#include "tuva/host/storage_tree.h"
#include "tuva/host/upgrade.h"

namespace product_platform {
namespace {

using namespace tuva;

class PersistentStorageUpgrader final : public Implements<IPersistentStorageUpgrader> {
public:
    static constexpr ClassId kClassId = kPersistentStorageUpgraderClass;

    explicit PersistentStorageUpgrader(IServiceLocator& locator) : tracer_(Get<ITracer>(locator)) {}

    result_t Upgrade(IPersistentDataSet* before, IPersistentDataSet* now) override {
        return Guarded(tracer_.get(), [&] {
            TUVA_TRACE(tracer_.get(), 700) << "Start upgrade - persistent data storage";
            InterfacePtr<IStorage> oldStorage, newStorage;
            if (Failed(now->OpenComponentStorage(kPersistentStorageClass, newStorage))) {
                TUVA_TRACE(tracer_.get(), 300) << "Can't find new bl storage";
                return;
            }
            if (Failed(before->OpenComponentStorage(kPersistentStorageClass, oldStorage))) return;
            TUVA_TRACE(tracer_.get(), 700) << "Old bl storage found";
            Check(storage::CopyStorageTree(*oldStorage, *newStorage));
            TUVA_TRACE(tracer_.get(), 700) << "Old storage propagated";
        });
    }

private:
    const InterfacePtr<ITracer> tracer_;
};

}  // namespace

extern const ServiceObject kPersistentStorageUpgrader = ServiceObject::Of<PersistentStorageUpgrader>();

}  // namespace product_platform
