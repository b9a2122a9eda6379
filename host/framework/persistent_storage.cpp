#include "host/framework/persistent_storage.h"

#include <zlib.h>

#include <cstring>

#include "document.h"
#include "host/framework/files.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

namespace {

// Every file begins with this, then the checksum of the rest.
constexpr std::string_view kMark = "VSTORE1\n";

std::uint32_t Checksum(std::string_view content) {
    return static_cast<std::uint32_t>(
        crc32_z(0, reinterpret_cast<const Bytef*>(content.data()), content.size()));
}

string8_t ToFile(const Node& root) {
    const string8_t content = ToBytes(root);
    const std::uint32_t checksum = Checksum(content);
    string8_t file(kMark);
    file.append(reinterpret_cast<const char*>(&checksum), sizeof(checksum));
    return file + content;
}

Tree FromFile(std::string_view file) {
    constexpr std::size_t kHead = kMark.size() + sizeof(std::uint32_t);
    if (file.size() < kHead || !file.starts_with(kMark)) throw ResultCodeException(eInvalidSize);
    std::uint32_t checksum;
    std::memcpy(&checksum, file.data() + kMark.size(), sizeof(checksum));
    if (checksum != Checksum(file.substr(kHead))) throw ResultCodeException(eInvalidSize);
    return FromBytes(file.substr(kHead));
}

// A file that can't be understood is put aside. One that can't be read now is no reason to lose it: that
// throws.
Tree LoadTree(const string16_t& path, ITracer* tracer) {
    string8_t content;
    const result_t loaded = LoadFile(path, content);
    if (loaded == eFileNotFound || loaded == ePathNotFound) return std::make_shared<Node>();
    Check(loaded);
    Tree tree;
    if (Succeeded(Guarded(tracer, [&] { tree = FromFile(content); }))) return tree;
    const string16_t aside = path + u".damaged";
    TUVA_TRACE(tracer, 300) << "host\tStorage is damaged and starts empty, the file is kept as " << aside;
    Check(ReplaceFile(path, aside));
    return std::make_shared<Node>();
}

std::shared_ptr<Document> OpenDocument(const string16_t& path, ITracer* tracer) {
    return std::make_shared<Document>(LoadTree(path, tracer), Document::Kind::Exact, ToFile,
                                      [path](std::string_view content) { return SaveFile(path, content); });
}

}  // namespace

PersistentStorages::PersistentStorages(string16_t folder, InterfacePtr<ITracer> tracer)
    : folder_(std::move(folder)), tracer_(std::move(tracer)) {}

PersistentStorages::~PersistentStorages() {
    for (const auto& [component, document] : open_)
        if (document) std::ignore = TUVA_TRY(tracer_.get(), document->SaveChanges());
}

result_t PersistentStorages::Open(ClassId component, InterfacePtr<IPersistentStorage>& storage) {
    storage.reset();
    return Guarded(tracer_.get(), [&] {
        const std::scoped_lock lock(mutex_);
        std::shared_ptr<Document>& document = open_[component];
        if (!document) {
            const string16_t name =
                ToString16(static_cast<std::uint32_t>(component), {.width = 8, .base = 16, .fill = '0'});
            document = OpenDocument(folder_ + u"\\" + name + u".dat", tracer_.get());
        }
        storage = OpenStorage(document);
    });
}

NumberedValueStore::NumberedValueStore(const string16_t& path, ITracer* tracer)
    : values_(OpenStorage(OpenDocument(path, tracer))) {}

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
    const result_t result = values->SetValue(ToString(number), bytes);
    return Succeeded(result) ? values->Flush() : result;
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
