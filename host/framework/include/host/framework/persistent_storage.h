// What components keep over restarts of the service.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>

#include "tuva/host/storage.h"
#include "tuva/trace.h"

namespace host {

class Document;

// Every component has a storage of its own, in a file of its own. A Flush that fails takes back what its
// thread has changed since the last one.
class PersistentStorages {
public:
    PersistentStorages(tuva::string16_t folder, tuva::InterfacePtr<tuva::ITracer> tracer);
    ~PersistentStorages();  // flushes

    tuva::result_t Open(tuva::ClassId component, tuva::InterfacePtr<tuva::IPersistentStorage>& storage);
    tuva::result_t Flush();  // writes what nobody has flushed

private:
    const tuva::string16_t folder_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    std::mutex mutex_;
    std::map<tuva::ClassId, std::shared_ptr<Document>> open_;
};

// Small values under numbers. Every change is on the disk when Set returns.
class NumberedValueStore final
    : public tuva::Implements<tuva::INumberedValueStore, tuva::ISecureStorageControl, tuva::IShutdown> {
public:
    explicit NumberedValueStore(const tuva::string16_t& path);

    tuva::result_t Get(std::uint32_t number, tuva::vector_t<std::uint8_t>& bytes) override;
    tuva::result_t Set(std::uint32_t number, std::span<const std::uint8_t> bytes) override;

    tuva::result_t RestoreItems(const tuva::vector_t<tuva::string16_t>& items, bool unifiedAppId) override;
    tuva::result_t PrepareToStop() override;
    tuva::result_t Shutdown() override;

    // How the next calls of RestoreItems end, and what the last one asked for.
    void SetRestoreResult(tuva::result_t result) { restoreResult_.store(result); }
    struct Restore {
        tuva::vector_t<tuva::string16_t> items;
        bool unifiedAppId = false;
    };
    Restore lastRestore() const;

private:
    tuva::InterfacePtr<tuva::IStorage> values() const;  // null after the shutdown

    mutable std::mutex mutex_;
    tuva::InterfacePtr<tuva::IStorage> values_;
    std::atomic<tuva::result_t> restoreResult_ = tuva::sOk;
    Restore lastRestore_;
};

}  // namespace host
