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

}  // namespace

extern const ServiceObject kPersistentStorageUpgrader = ServiceObject::Of<PersistentStorageUpgrader>();

}  // namespace product_platform
