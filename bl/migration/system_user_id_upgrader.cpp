// Carries over the numbers of the machine's users during an upgrade.
#include "bl/core/package.h"
#include "bl/product/system_user_id.h"
#include "tuva/host/storage_tree.h"
#include "tuva/host/upgrade.h"

namespace bl::migration {
namespace {

using namespace product_platform;
using namespace tuva;

// The name is used for both sides: it opens the target in the new data set and is the first choice
// for the source.
constexpr std::u16string_view kSection = u"bl.SystemUserIdProvider";
// Older versions stored the same values here.
constexpr std::u16string_view kFormerSection = u"bl.product_facts.ProductFactsProviderLogic";

class SystemUserIdStorageUpgrader final : public Implements<IPersistentStorageUpgrader> {
public:
    static constexpr ClassId kClassId = kSystemUserIdUpgraderClass;

    explicit SystemUserIdStorageUpgrader(IServiceLocator& locator) : tracer_(Get<ITracer>(locator)) {}

    // Null data sets are refused. If either side lacks its section, the method leaves without an
    // error and the new storage stays untouched.
    result_t Upgrade(IPersistentDataSet* before, IPersistentDataSet* now) override {
        if (!before || !now) return eInvalidArgument;
        return Guarded(tracer_.get(), [&] {
            TUVA_TRACE(tracer_.get(), 700) << "Start product facts provider storage upgrade";
            InterfacePtr<IStorage> source, target;
            if (Failed(now->OpenStorage(kSection, target)) || !FindSource(*before, source)) return;
            // The source has been found by now, so the target is not emptied for nothing. Clearing
            // it first keeps values of the new storage from surviving among the copied ones.
            Check(storage::ClearChildNodes(*target));
            Check(storage::CopyStorageTree(*source, *target));
            TUVA_TRACE(tracer_.get(), 700) << "Storage upgraded";
        });
    }

private:
    bool FindSource(IPersistentDataSet& before, InterfacePtr<IStorage>& source) const {
        // The current name wins. If the old data set has both sections, the former one is not
        // read.
        if (Succeeded(before.OpenStorage(kSection, source))) {
            TUVA_TRACE(tracer_.get(), 700) << "Found " << kSection << " in both old and new storage";
            return true;
        }
        if (Failed(before.OpenStorage(kFormerSection, source))) return false;
        TUVA_TRACE(tracer_.get(), 700)
            << "Found " << kFormerSection << " in old storage and " << kSection << " in new storage";
        return true;
    }

    const InterfacePtr<ITracer> tracer_;
};

}  // namespace

// `extern` gives the constant external linkage, which a const object at namespace scope lacks by
// default.
extern const ServiceObject kSystemUserIdUpgrader = ServiceObject::Of<SystemUserIdStorageUpgrader>();

}  // namespace bl::migration
