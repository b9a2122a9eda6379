#include "host/framework/persistent_storage.h"

#include "document.h"
#include "host/framework/store.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

namespace {

std::shared_ptr<Document> OpenDocument(const string16_t& path) {
    Tree tree = std::make_shared<Node>();
    const result_t loaded =
        LoadStore(path, [&](std::string_view content) { return tree = FromBytes(content), true; });
    if (Failed(loaded)) throw ResultCodeException(loaded, path + u" can't be read");
    return std::make_shared<Document>(tree, Document::Kind::Exact, ToBytes,
                                      [path](std::string_view content) { return SaveStore(path, content); });
}

}  // namespace

PersistentStorages::PersistentStorages(string16_t folder, InterfacePtr<ITracer> tracer)
    : folder_(std::move(folder)), tracer_(std::move(tracer)) {}

PersistentStorages::~PersistentStorages() {
    std::ignore = TUVA_TRY(tracer_.get(), Flush());
}

result_t PersistentStorages::Flush() {
    std::unique_lock lock(mutex_);
    const auto open = open_;  // copied, because a thread that changes one storage may open another
    lock.unlock();
    result_t first = sOk;
    for (const auto& [component, document] : open) {
        const result_t result = document ? document->Commit([] {}) : sOk;  // undoes no changes on failure
        if (Succeeded(first)) first = result;
    }
    return first;
}

result_t PersistentStorages::Open(ClassId component, InterfacePtr<IPersistentStorage>& storage) {
    storage.reset();
    return Guarded(tracer_.get(), [&] {
        const std::scoped_lock lock(mutex_);
        std::shared_ptr<Document>& document = open_[component];
        if (!document) {
            const string16_t name =
                ToString16(static_cast<std::uint32_t>(component), {.width = 8, .base = 16, .fill = '0'});
            document = OpenDocument(folder_ + u"\\" + name + u".dat");
        }
        storage = OpenStorage(document);
    });
}

NumberedValueStore::NumberedValueStore(const string16_t& path) : values_(OpenStorage(OpenDocument(path))) {}

InterfacePtr<IStorage> NumberedValueStore::values() const {
    const std::scoped_lock lock(mutex_);
    return values_;
}

result_t NumberedValueStore::Get(std::uint32_t number, vector_t<std::uint8_t>& bytes) {
    const auto values = this->values();
    if (!values) return eInvalidState;
    variant_t value = variant_t::Ref(bytes);
    const result_t result = values->GetValue(ToString(number), value);
    return result == eFileNotFound ? eNotFound : result;
}

result_t NumberedValueStore::Set(std::uint32_t number, std::span<const std::uint8_t> bytes) {
    const auto values = this->values();
    if (!values) return eInvalidState;
    return Commit(*values, [&] { Check(values->SetValue(ToString(number), bytes)); });
}

result_t NumberedValueStore::RestoreItems(const vector_t<string16_t>& items, bool unifiedAppId) {
    const std::scoped_lock lock(mutex_);
    return Guarded(nullptr, [&] {
        lastRestore_ = {items, unifiedAppId};
        return restoreResult_.load();
    });
}

NumberedValueStore::Restore NumberedValueStore::lastRestore() const {
    const std::scoped_lock lock(mutex_);
    return lastRestore_;
}

result_t NumberedValueStore::PrepareToStop() {
    const auto values = this->values();
    return values ? values->Flush() : eInvalidState;
}

result_t NumberedValueStore::Shutdown() {
    const result_t result = PrepareToStop();
    const std::scoped_lock lock(mutex_);
    values_.reset();
    return result;
}

}  // namespace host
