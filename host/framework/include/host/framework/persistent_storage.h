// Storages for data that outlives a restart of the service.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>

#include "tuva/host/storage.h"
#include "tuva/trace.h"

namespace host {

class Document;

// Stores each component's data in its own file. If a storage's `Flush` fails, the calling thread's unsaved
// changes are undone.
class PersistentStorages {
public:
    PersistentStorages(tuva::string16_t folder, tuva::InterfacePtr<tuva::ITracer> tracer);
    ~PersistentStorages();  // flushes

    tuva::result_t Open(tuva::ClassId component, tuva::InterfacePtr<tuva::IPersistentStorage>& storage);
    tuva::result_t Flush();  // writes all unsaved changes

private:
    const tuva::string16_t folder_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    std::mutex mutex_;
    std::map<tuva::ClassId, std::shared_ptr<Document>> open_;
};

// Small values with numbers as names. `Set` writes to the disk before it returns.
class NumberedValueStore final
    : public tuva::Implements<tuva::INumberedValueStore, tuva::ISecureStorageControl, tuva::IShutdown> {
public:
    explicit NumberedValueStore(const tuva::string16_t& path);

    tuva::result_t Get(std::uint32_t number, tuva::vector_t<std::uint8_t>& bytes) override;
    tuva::result_t Set(std::uint32_t number, std::span<const std::uint8_t> bytes) override;

    tuva::result_t RestoreItems(const tuva::vector_t<tuva::string16_t>& items, bool unifiedAppId) override;
    tuva::result_t PrepareToStop() override;
    tuva::result_t Shutdown() override;

    // The result of the next calls of RestoreItems, and the arguments of the last one.
    void SetRestoreResult(tuva::result_t result) { restoreResult_.store(result); }
    struct Restore {
        tuva::vector_t<tuva::string16_t> items;
        bool unifiedAppId = false;
    };
    Restore lastRestore() const;

private:
    tuva::InterfacePtr<tuva::IStorage> values() const;  // null after Shutdown

    mutable std::mutex mutex_;
    tuva::InterfacePtr<tuva::IStorage> values_;
    std::atomic<tuva::result_t> restoreResult_ = tuva::sOk;
    Restore lastRestore_;
};

}  // namespace host
