// Stores values and structures that must survive a restart, each under a section and a name. For members of
// logics, use PersistentParam.
#pragma once

#include "tuva/host/storage.h"

namespace product_platform {

// All values of a storage share one recursive lock, which also works with std::scoped_lock.
struct IStorageLock : tuva::IObject {
    virtual void Lock() = 0;
    virtual bool TryLock() = 0;
    virtual void Unlock() = 0;

    void lock() { Lock(); }
    bool try_lock() { return TryLock(); }
    void unlock() { Unlock(); }
};

// Set stores a change immediately, and returns 1 if the value is unchanged. The result of Get is valid while
// the lock is held.
struct IPersistentValue : IStorageLock {
    virtual tuva::result_t Set(const tuva::variant_t& value) = 0;
    virtual const tuva::variant_t& Get() = 0;
};
struct IPersistentMember : IStorageLock {
    virtual tuva::result_t Set(tuva::anydescrptr_t structure) = 0;
    virtual tuva::anydescrptr_t Get() = 0;
};

// Whether traces show a value. Once opened as hidden, it stays hidden.
enum class InTraces { Shown, Hidden };

// Values without a section are stored in the root. Opening a value again returns the same object, whatever
// the default. Throws if it was opened as a structure, or vice versa.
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

// The same for values in the host's own storage. Changes reach the disk only by Flush, or when the product
// stops.
struct IPersistentStorageService : IBlPersistentStorage {
    static constexpr tuva::InterfaceId kIid{0x00ED623B};
};

using BlPersistentStorage = tuva::InterfacePtr<IBlPersistentStorage>;

// Uses the registry, below the product's key.
BlPersistentStorage CreateRegistryPersistentStorage(tuva::IServiceLocator& locator);
BlPersistentStorage CreatePersistentStorage(tuva::IServiceLocator& locator,
                                            tuva::InterfacePtr<tuva::IStorage> root);
// Uses the child node "Data".
BlPersistentStorage CreatePersistentStorageOnDataNode(tuva::IServiceLocator& locator, tuva::IStorage& node);

}  // namespace product_platform
