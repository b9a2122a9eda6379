// A persistent storage that is available through the host, and keeps its values there.
#include "bl/core/logic.h"
#include "bl/core/persistent_storage.h"
#include "bl/core/storage_classes.h"

namespace product_platform {
namespace {

class PersistentStorage final
    : public Logic<PersistentStorage, Serves<IPersistentStorageService>, ManagedByHost> {
public:
    static constexpr tuva::ClassId kClassId = kPersistentStorageClass;
    static constexpr char kName[] = "";

    explicit PersistentStorage(Context context)
        : Logic(std::move(context)),
          storage_(CreatePersistentStorage(*this->context().locator,
                                           tuva::Get<tuva::IPersistentStorage>(*this->context().locator))) {}

    void Lock() override { storage_->Lock(); }
    bool TryLock() override { return storage_->TryLock(); }
    void Unlock() override { storage_->Unlock(); }
    tuva::InterfacePtr<IPersistentValue> OpenValue(std::string_view section, std::string_view name,
                                                   const tuva::variant_t& byDefault,
                                                   InTraces inTraces) override {
        return storage_->OpenValue(section, name, byDefault, inTraces);
    }
    tuva::InterfacePtr<IPersistentMember> OpenMember(std::string_view section, std::string_view name,
                                                     tuva::anydescrptr_t byDefault,
                                                     InTraces inTraces) override {
        return storage_->OpenMember(section, name, byDefault, inTraces);
    }
    tuva::result_t Flush() override { return storage_->Flush(); }

private:
    const BlPersistentStorage storage_;
};

}  // namespace

extern const LogicRegistryRecord kPersistentStorage = LogicRegistryRecord::Of<PersistentStorage>();

}  // namespace product_platform
