// Where logics keep what has to survive a restart: single values and whole structures, each under a section
// and a name. They reach them through PersistentParam.
#pragma once

#include "tuva/host/storage.h"

namespace product_platform {

// All values of a storage have one lock, which a thread may take again. std::scoped_lock takes it too.
struct IStorageLock : tuva::IObject {
    virtual void Lock() = 0;
    virtual bool TryLock() = 0;
    virtual void Unlock() = 0;

    void lock() { Lock(); }
    bool try_lock() { return TryLock(); }
    void unlock() { Unlock(); }
};

// Set stores a change at once and answers how that went, or 1 when there was nothing to change. What Get
// answers is good while the lock is held.
struct IPersistentValue : IStorageLock {
    virtual tuva::result_t Set(const tuva::variant_t& value) = 0;
    virtual const tuva::variant_t& Get() = 0;
};
struct IPersistentMember : IStorageLock {
    virtual tuva::result_t Set(tuva::anydescrptr_t structure) = 0;
    virtual tuva::anydescrptr_t Get() = 0;
};

// Whether traces show a value. Once somebody has opened it as hidden, it stays so.
enum class InTraces { Shown, Hidden };

// Without a section a value stands in the storage's root. Whoever opens the same value later gets the same
// object, whatever default he names. A structure can't be opened as a value, nor the reverse: that throws.
struct IBlPersistentStorage : IStorageLock {
    static constexpr tuva::InterfaceId kIid{0xF94230F8};
    virtual tuva::InterfacePtr<IPersistentValue> OpenValue(std::string_view section, std::string_view name,
                                                           const tuva::variant_t& byDefault,
                                                           InTraces inTraces = InTraces::Shown) = 0;
    virtual tuva::InterfacePtr<IPersistentMember> OpenMember(std::string_view section, std::string_view name,
                                                             tuva::anydescrptr_t byDefault,
                                                             InTraces inTraces = InTraces::Shown) = 0;
    virtual tuva::result_t Flush() = 0;
};

// The same over the host's storage, for other parts of the product.
struct IPersistentStorageService : IBlPersistentStorage {
    static constexpr tuva::InterfaceId kIid{0x00ED623B};
};

using BlPersistentStorage = tuva::InterfacePtr<IBlPersistentStorage>;

// In the registry, below the product's key.
BlPersistentStorage CreateRegistryPersistentStorage(tuva::IServiceLocator& locator);
BlPersistentStorage CreatePersistentStorage(tuva::IServiceLocator& locator,
                                            tuva::InterfacePtr<tuva::IStorage> root);
// In the child node "Data".
BlPersistentStorage CreatePersistentStorageOnDataNode(tuva::IServiceLocator& locator, tuva::IStorage& node);

}  // namespace product_platform
