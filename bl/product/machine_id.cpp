#include "bl/product/machine_id.h"

#include "bl/core/package.h"
#include "bl/core/persistent_param.h"
#include "bl/machine/machine_identity.h"
#include "constants.h"
#include "tuva/text.h"
#include "tuva/windows/token.h"

namespace bl::product {
namespace {

using namespace product_platform;
using namespace tuva;

class MachineId final : public Implements<IMachineId, IBinaryMachineId> {
public:
    static constexpr ClassId kClassId{0x3C73E443};

    explicit MachineId(IServiceLocator& locator) : environment_(locator) {}

    result_t GetMachineId(string16_t& id) override {
        return Guarded(tracer(), [&] { id = Id(); });
    }
    result_t GetMachineId(Guid& id) override {
        return Guarded(tracer(), [&] { id = ParseGuidHexText(Id()); });
    }

private:
    ITracer* tracer() const { return environment_.tracer.get(); }

    string16_t Id() {
        std::scoped_lock lock(mutex_);
        if (id_.empty()) id_ = text::Cast<string16_t>(Settle());
        return id_;
    }

    // IDs that don't come from hardware may differ each time, so only the ID of new hardware replaces the
    // stored one.
    string8_t Settle() const {
        const windows::RevertToSelfScope asService;  // users can't write to the storage
        const auto storage = TryGet<IBlPersistentStorage>(*environment_.locator);
        if (!storage) return ComputeMachineId(tracer());

        PersistentParam<string8_t> kept(*storage, {kMachineIdSection, kMachineIdName});
        const string8_t stored = kept;
        if (Guid bytes; Failed(GuidFromString(stored, bytes))) return kept = ComputeMachineId(tracer());

        string8_t computed;
        std::ignore = Guarded(tracer(), [&] { computed = ComputeMachineId(tracer()); });
        if (computed != stored && IsHardwareDerivedMachineId(computed) && IsHardwareDerivedMachineId(stored))
            kept = computed;
        return kept;
    }

    const ObjectEnvironment environment_;
    std::mutex mutex_;
    string16_t id_;
};

}  // namespace

extern const ServiceObject kMachineId = ServiceObject::Of<MachineId>();

}  // namespace bl::product
