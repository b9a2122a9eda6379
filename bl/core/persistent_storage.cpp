#include "bl/core/persistent_storage.h"

#include <map>
#include <mutex>

#include "bl/core/package.h"
#include "bl/core/product_info.h"
#include "bl/core/serialization.h"
#include "tuva/hex.h"
#include "tuva/host/storage_tree.h"
#include "tuva/text.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/token.h"

namespace product_platform {
namespace {

using namespace tuva;

struct ErrorText {
    const IBufferSerializer::Error& error;
    std::string_view byDefault;
    friend trace::TraceStream& operator<<(trace::TraceStream& out, const ErrorText& text) {
        if (!text.error) return out << text.byDefault;
        string16_t message;
        std::ignore = text.error->GetMessage(message);
        message.empty() ? out << text.byDefault : out << message;
        return out << ", errorCode " << static_cast<std::int32_t>(text.error->GetCode());
    }
};

template <class Value>
struct Traced {
    const Value& value;
    InTraces inTraces;
    friend trace::TraceStream& operator<<(trace::TraceStream& out, const Traced& traced) {
        return traced.inTraces == InTraces::Hidden ? out << "{hidden}" : out << traced.value;
    }
};

// Shared by a storage and its values, which may outlive it.
struct Shared {
    const InterfacePtr<IStorage> root;
    const InterfacePtr<ITracer> tracer;
    const InterfacePtr<IBufferSerializer> serializer;
    std::recursive_mutex mutex = {};
};

template <class Interface>
class Lockable : public Implements<Interface> {
public:
    void Lock() final { shared_->mutex.lock(); }
    bool TryLock() final { return shared_->mutex.try_lock(); }
    void Unlock() final { shared_->mutex.unlock(); }

protected:
    explicit Lockable(std::shared_ptr<Shared> shared) : shared_(std::move(shared)) {}

    ITracer* tracer() const { return shared_->tracer.get(); }

    const std::shared_ptr<Shared> shared_;
};

class Place {
public:
    Place(std::string_view section, std::string_view name, InTraces inTraces)
        : section_(section), name_(name), inTraces_(inTraces) {}

    void Hide() { inTraces_ = InTraces::Hidden; }
    template <class Value>
    Traced<Value> Show(const Value& value) const {
        return {value, inTraces_};
    }

    result_t Read(IStorage& root, variant_t& value) const {
        if (section_.empty()) return root.GetValue(name_, value);
        InterfacePtr<IStorage> section;
        const result_t found = root.GetNode(section_, section);
        return Succeeded(found) ? section->GetValue(name_, value) : found;
    }
    result_t Write(IStorage& root, const variant_t& value) const {
        const windows::RevertToSelfScope asService;  // the caller may have no write access
        if (section_.empty()) return root.SetValue(name_, value);
        InterfacePtr<IStorage> section;
        const result_t opened = storage::GetOrAppendNode(root, section_, section);
        return Succeeded(opened) ? section->SetValue(name_, value) : opened;
    }

    friend trace::TraceStream& operator<<(trace::TraceStream& out, const Place& place) {
        return out << "\"" << place.section_ << "\\" << place.name_ << "\"";
    }

private:
    const string8_t section_, name_;
    InTraces inTraces_;
};

class PersistentValue final : public Lockable<IPersistentValue> {
public:
    PersistentValue(std::shared_ptr<Shared> shared, Place place, const variant_t& byDefault)
        : Lockable(std::move(shared)), place_(std::move(place)), value_(byDefault) {
        Load();
    }

    void Hide() { place_.Hide(); }
    const variant_t& Get() override { return value_; }
    result_t Set(const variant_t& value) override {
        const std::scoped_lock lock(*this);
        return Guarded(tracer(), [&] {
            if (isStored_ && value_ == value) return sFalse;
            isStored_ = false;
            value_ = value;
            const result_t result = place_.Write(*shared_->root, value_);
            isStored_ = Succeeded(result);
            TUVA_TRACE(tracer(), 700)
                << "bl\tSet persistent value " << place_ << " value \"" << place_.Show(value_)
                << "\", result " << trace::WriteHex32{Code(result)};
            return result;
        });
    }

private:
    void Load() {
        const result_t result = place_.Read(*shared_->root, value_);
        if (Succeeded(result)) {
            TUVA_TRACE(tracer(), 700)
                << "bl\tGet persistent value " << place_ << " -> \"" << place_.Show(value_) << "\"";
        } else if (filesystem::IsMissing(result)) {
            TUVA_TRACE(tracer(), 700) << "bl\tGet persistent member " << place_ << " -> \""
                                      << place_.Show(value_) << "\" (default)";
        } else {
            isStored_ = false;
            TUVA_TRACE(tracer(), 300)
                << "bl\tFailed to get persistent member " << place_ << " -> \"" << place_.Show(value_)
                << "\" , result " << trace::WriteHex32{Code(result)};
        }
    }

    Place place_;
    variant_t value_;
    bool isStored_ = true;  // false after a failed read or write, when the stored value is unknown
};

class PersistentMember final : public Lockable<IPersistentMember> {
public:
    PersistentMember(std::shared_ptr<Shared> shared, Place place, anydescrptr_t byDefault)
        : Lockable(std::move(shared)), place_(std::move(place)), structure_(byDefault) {
        Load();
    }

    void Hide() { place_.Hide(); }
    anydescrptr_t Get() override { return structure_.view(); }
    result_t Set(anydescrptr_t structure) override {
        const std::scoped_lock lock(*this);
        return Guarded(tracer(), [&] {
            if (isStored_ && Equal(structure_.view(), structure)) return sFalse;
            isStored_ = false;
            structure_ = any_struct_t(structure);
            const result_t result = Store();
            isStored_ = Succeeded(result);
            return result;
        });
    }

private:
    result_t Store() {
        variant_t::Bytes bytes;
        IBufferSerializer::Error error;
        result_t result = TUVA_TRY(tracer(), shared_->serializer->Serialize(structure_.view(), bytes, error));
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "bl\tFailed to set persistent value " << place_ << " value \""
                                      << place_.Show(Formatted{structure_.view()}) << "\", "
                                      << ErrorText{error, "unknown serialization error (Serialize)"};
            return result;
        }
        result = place_.Write(*shared_->root, std::move(bytes));
        TUVA_TRACE(tracer(), 700) << "bl\tSet persistent value " << place_ << " value \""
                                  << place_.Show(Formatted{structure_.view()}) << "\", result "
                                  << trace::WriteHex32{Code(result)};
        return result;
    }

    void Load() {
        variant_t stored;
        const result_t result = place_.Read(*shared_->root, stored);
        if (filesystem::IsMissing(result)) {
            TUVA_TRACE(tracer(), 700) << "bl\tGet persistent member " << place_ << " -> \""
                                      << place_.Show(Formatted{structure_.view()}) << "\" (default)";
        } else if (Failed(result)) {
            isStored_ = false;
            TraceFailedLoad([&](auto& out) { out << ", result " << trace::WriteHex32{Code(result)}; });
        } else if (isStored_ = Take(std::move(stored), result); isStored_) {
            TUVA_TRACE(tracer(), 700) << "bl\tGet persistent value " << place_ << " -> \""
                                      << place_.Show(Formatted{structure_.view()}) << "\"";
        }
    }

    // Keeps the default if the stored value is invalid.
    bool Take(variant_t stored, result_t readResult) {
        // The registry may contain the bytes as hexadecimal text.
        if (const auto* text = stored.Get<string16_t>()) {
            try {
                stored = DecodeHexText(*text);
            } catch (const std::invalid_argument& error) {
                TraceFailedLoad([&](auto& out) { out << ", " << error.what(); });
            }
        }
        const auto* const bytes = stored.Get<variant_t::Bytes>();
        if (!bytes) {
            TraceFailedLoad([&](auto& out) {
                out << ", unexpected variant type (" << static_cast<std::uint32_t>(stored.type())
                    << "), result " << trace::WriteHex32{Code(readResult)};
            });
            return false;
        }
        any_struct_t read(*structure_.descriptor());
        IBufferSerializer::Error error;
        const result_t result = shared_->serializer->Deserialize(read, *bytes, error);
        if (Failed(result)) {
            TraceFailedLoad([&](auto& out) {
                out << ", " << ErrorText{error, "unknown serialization error"} << ", result "
                    << trace::WriteHex32{Code(result)};
            });
            return false;
        }
        structure_.swap(read);
        return true;
    }

    template <class WriteReason>
    void TraceFailedLoad(WriteReason writeReason) const {
        trace::TraceRecord record;
        if (!record.Begin(tracer(), 300)) return;
        trace::TraceStream out(record);
        out << "bl\tFailed to get persistent member " << place_ << " -> \""
            << place_.Show(Formatted{structure_.view()}) << "\"";
        writeReason(out);
    }

    Place place_;
    any_struct_t structure_;
    bool isStored_ = true;  // as in PersistentValue
};

class PersistentStorageImpl final : public Lockable<IBlPersistentStorage> {
public:
    explicit PersistentStorageImpl(std::shared_ptr<Shared> shared) : Lockable(std::move(shared)) {}

    InterfacePtr<IPersistentValue> OpenValue(std::string_view section, std::string_view name,
                                             const variant_t& byDefault, InTraces inTraces) override {
        return Open<PersistentValue>(section, name, byDefault, inTraces);
    }
    InterfacePtr<IPersistentMember> OpenMember(std::string_view section, std::string_view name,
                                               anydescrptr_t byDefault, InTraces inTraces) override {
        return Open<PersistentMember>(section, name, byDefault, inTraces);
    }
    result_t Flush() override {
        const std::scoped_lock lock(*this);
        const result_t result = shared_->root->Flush();
        TUVA_TRACE(tracer(), 700) << "bl\tFlush persistent storage, result "
                                  << trace::WriteHex32{Code(result)};
        return result;
    }

private:
    template <class Value, class Default>
    InterfacePtr<Value> Open(std::string_view section, std::string_view name, const Default& byDefault,
                             InTraces inTraces) {
        const std::scoped_lock lock(*this);
        auto& entry = values_[{std::string(section), std::string(name)}];
        if (entry.index() == 0) entry = Make<Value>(shared_, Place(section, name, inTraces), byDefault);
        if (const auto* value = std::get_if<InterfacePtr<Value>>(&entry)) {
            if (inTraces == InTraces::Hidden) (*value)->Hide();
            return *value;
        }
        throw CheckFailedException() << "Persistent value \"" << section << "\\" << name
                                     << "\" is open as another kind of value";
    }

    using Entry = std::variant<std::monostate, InterfacePtr<PersistentValue>, InterfacePtr<PersistentMember>>;
    std::map<std::pair<std::string, std::string>, Entry> values_;
};

}  // namespace

BlPersistentStorage CreatePersistentStorage(IServiceLocator& locator, InterfacePtr<IStorage> root) {
    InterfacePtr<IBufferSerializer> serializer;
    Check(Get<ISerializerFactory>(locator)->CreateSerializer(serializer));
    return Make<PersistentStorageImpl>(
        std::make_shared<Shared>(std::move(root), Get<ITracer>(locator), std::move(serializer)));
}

BlPersistentStorage CreatePersistentStorageOnDataNode(IServiceLocator& locator, IStorage& node) {
    return CreatePersistentStorage(locator, storage::OpenNode(node, "Data"));
}

BlPersistentStorage CreateRegistryPersistentStorage(IServiceLocator& locator) {
    const auto tracer = Get<ITracer>(locator);
    const auto registry = Get<IRegistryStorageFactory>(locator);
    const string8_t path =
        "hklm\\" + text::Utf16ToUtf8(product_info::GetProductInfo().GetProductDataKeyPath());
    InterfacePtr<IStorage> root;
    const result_t opened = registry->CreateRegistryStorage(path, root, false);
    if (Failed(opened)) {
        if (filesystem::IsMissing(opened)) {
            TUVA_TRACE(tracer.get(), 500) << path << " not found! Try to create...";
        } else {
            TUVA_TRACE(tracer.get(), 300)
                << "Failed to open persistent storage " << path << ": " << trace::WriteHex32{Code(opened)};
        }
        Check(TUVA_TRY(tracer.get(), registry->CreateRegistryStorage(path, root, true)));
    }
    return CreatePersistentStorage(locator, std::move(root));
}

extern const ServiceObject kRegistryStorage =
    ServiceObject::MadeBy<&CreateRegistryPersistentStorage>(ClassId{0xAE855A6D});

}  // namespace product_platform
