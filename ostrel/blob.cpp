// Serialized records contain their type ID, the length of the rest, and their members in order: little-endian
// numbers, strings and vectors after their counts, embedded records without ID and length, and held records,
// with the type ID 0 for none.
#include "ostrel/blob.h"

#include <bit>
#include <cstring>

#include "ostrel/record_info.h"
#include "ostrel/string.h"
#include "tuva/trace.h"

namespace ost {
namespace {

static_assert(std::endian::native == std::endian::little);

constexpr TypeId kNoRecord{0};

// Thrown to stop reading or writing. Callers of the framework receive only the code.
struct Failure {
    error_t error;
};

class Depth {
public:
    explicit Depth(int& levelsLeft) : levelsLeft_(levelsLeft) {
        if (levelsLeft_ == 0) throw Failure{eInvalidSize};
        --levelsLeft_;
    }
    ~Depth() { ++levelsLeft_; }

private:
    int& levelsLeft_;
};

class Writer {
public:
    Writer(Blob& out, int levels) : out_(out), levelsLeft_(levels) {}

    void Record(const Serializable* record) {
        if (!record) return Put(kNoRecord);
        Put(record->GetTypeId());
        const std::size_t length = out_.size();
        Put(std::uint32_t{0});
        Fields(record->GetInfo(), *record);
        const std::uint32_t size = Count(out_.size() - length - sizeof(std::uint32_t));
        std::memcpy(out_.data() + length, &size, sizeof(size));
    }

private:
    void Fields(const RecordInfo& info, const Serializable& record) {
        const Depth deeper(levelsLeft_);
        for (const FieldInfo& field : info.fields) {
            const void* const value = field.In(record);
            if (!field.elements) {
                Value(field, value);
                continue;
            }
            const std::size_t count = field.CountOf(value);
            Put(Count(count));
            for (std::size_t i = 0; i < count; ++i) Value(field, field.ElementOf(value, i));
        }
    }

    void Value(const FieldInfo& field, const void* value) {
        if (field.flags & kHeldField) return Record(static_cast<const SerializablePtr*>(value)->get());
        if (field.IsRecord()) return Fields(field.record(), *static_cast<const Serializable*>(value));
        switch (field.type) {
            case ValueType::Bytes:
                return Sequence(*static_cast<const Blob*>(value));
            case ValueType::String:
                return Sequence(*static_cast<const String*>(value));
            case ValueType::String16:
                return Sequence(*static_cast<const tuva::string16_t*>(value));
            case ValueType::String8:
                return Sequence(*static_cast<const tuva::string8_t*>(value));
            default:
                return Bytes(value, SizeOf(field.type));
        }
    }

    template <class Container>
    void Sequence(const Container& items) {
        Put(Count(items.size()));
        Bytes(items.data(), items.size() * sizeof(items[0]));
    }
    template <class Number>
    void Put(Number number) {
        Bytes(&number, sizeof(number));
    }
    void Bytes(const void* bytes, std::size_t size) {
        const auto* const first = static_cast<const std::uint8_t*>(bytes);
        out_.append(first, first + size);
    }
    static std::uint32_t Count(std::size_t count) {
        if (count > 0xFFFFFFFF) throw Failure{eInvalidSize};
        return static_cast<std::uint32_t>(count);
    }

    Blob& out_;
    int levelsLeft_;
};

class Reader {
public:
    Reader(std::span<const std::uint8_t> bytes, int levels) : rest_(bytes), levelsLeft_(levels) {}

    bool AtEnd() const { return rest_.empty(); }

    std::unique_ptr<Serializable> Record() {
        const auto id = Get<TypeId>();
        if (id == kNoRecord) return nullptr;
        const auto size = Get<std::uint32_t>();
        if (size > rest_.size()) throw Failure{eInvalidSize};
        std::unique_ptr<Serializable> record = CreateRecord(id);
        if (!record) throw Failure{eInvalidType};
        const std::size_t left = rest_.size() - size;
        Fields(record->GetInfo(), *record);
        if (rest_.size() != left) throw Failure{eInvalidSize};
        return record;
    }

private:
    void Fields(const RecordInfo& info, Serializable& record) {
        const Depth deeper(levelsLeft_);
        for (const FieldInfo& field : info.fields) {
            void* const value = field.In(record);
            if (!field.elements) {
                Value(field, value);
                continue;
            }
            const auto count = Get<std::uint32_t>();
            Check(field.elements->Resize(value, 0));
            // Adds elements one by one, so that a false count can't use more memory than the bytes justify.
            for (std::uint32_t i = 0; i < count; ++i) {
                Check(field.elements->Resize(value, i + 1));
                void* const element = field.ElementOf(value, i);
                Value(field, element);
                if ((field.flags & kHeldField) && !*static_cast<SerializablePtr*>(element))
                    throw Failure{eInvalidType};
            }
        }
    }

    void Value(const FieldInfo& field, void* value) {
        if (field.flags & kHeldField) {
            *static_cast<SerializablePtr*>(value) = Record();
            return;
        }
        if (field.IsRecord()) return Fields(field.record(), *static_cast<Serializable*>(value));
        switch (field.type) {
            case ValueType::Bytes:
                return Sequence(*static_cast<Blob*>(value));
            case ValueType::String:
                return Sequence(*static_cast<String*>(value));
            case ValueType::String16:
                return Sequence(*static_cast<tuva::string16_t*>(value));
            case ValueType::String8:
                return Sequence(*static_cast<tuva::string8_t*>(value));
            case ValueType::Bool:
                *static_cast<bool*>(value) = Get<std::uint8_t>() != 0;
                return;
            default:
                return Bytes(value, SizeOf(field.type));
        }
    }

    template <class Container>
    void Sequence(Container& items) {
        const auto count = Get<std::uint32_t>();
        if (count > rest_.size() / sizeof(items[0])) throw Failure{eInvalidSize};
        items.resize(count);
        Bytes(items.data(), count * sizeof(items[0]));
    }
    template <class Number>
    Number Get() {
        Number number;
        Bytes(&number, sizeof(number));
        return number;
    }
    void Bytes(void* bytes, std::size_t size) {
        if (size > rest_.size()) throw Failure{eInvalidSize};
        if (size) std::memcpy(bytes, rest_.data(), size);
        rest_ = rest_.subspan(size);
    }

    std::span<const std::uint8_t> rest_;
    int levelsLeft_;
};

template <class Action>
error_t Guarded(Action action) {
    try {
        return action();
    } catch (const Failure& failure) {
        return failure.error;
    } catch (const std::exception&) {
        return eOutOfMemory;
    }
}

}  // namespace

error_t Serialize(const Serializable& record, Blob& blob, int levels) {
    return Guarded([&] {
        Blob image;
        Writer(image, levels).Record(&record);
        blob.swap(image);
        return sOk;
    });
}

error_t Deserialize(SerializablePtr& record, std::span<const std::uint8_t> bytes, int levels) {
    return Guarded([&] {
        Reader reader(bytes, levels);
        std::unique_ptr<Serializable> read = reader.Record();
        if (!read || !reader.AtEnd()) return eInvalidSize;
        if (record && record->GetTypeId() == read->GetTypeId()) return record->Assign(*read, true);
        record = std::move(read);
        return sOk;
    });
}

void PutToBlob(const Serializable& record, Blob& blob) {
    constexpr char kChannel[] = "SerToBlob\t";
    const auto type = static_cast<std::uint32_t>(record.GetTypeId());
    const error_t error = Serialize(record, blob);
    TUVA_TRACE(tuva::ModuleTracer(), 800) << kChannel << "PutToBlob: get size " << type
                                          << ", rc = " << tuva::trace::WriteHex32{Code(error), ""};
    if (Failed(error)) return;
    TUVA_TRACE(tuva::ModuleTracer(), 800)
        << kChannel << "PutToBlob: serialize " << type << ", size " << blob.size()
        << ", rc = " << tuva::trace::WriteHex32{Code(error), ""};
}

void GetFromBlob(std::span<const std::uint8_t> bytes, SerializablePtr& record) {
    const error_t error = Deserialize(record, bytes);
    const TypeId type = record ? record->GetTypeId() : kAnyType;
    TUVA_TRACE(tuva::ModuleTracer(), 800) << "SerToBlob\tGetFromBlob: " << static_cast<std::uint32_t>(type)
                                          << ", rc = " << tuva::trace::WriteHex32{Code(error), ""};
}

}  // namespace ost
