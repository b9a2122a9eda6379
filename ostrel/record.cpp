#include "ostrel/record.h"

#include <map>

#include "ostrel/blob.h"
#include "ostrel/record_info.h"
#include "tuva/exception.h"

namespace ost {

std::size_t SizeOf(ValueType type) {
    switch (type) {
        case ValueType::UInt8:
        case ValueType::Bool:
            return 1;
        case ValueType::UInt16:
            return 2;
        case ValueType::UInt32:
        case ValueType::Int32:
        case ValueType::Bool32:
            return 4;
        case ValueType::UInt64:
        case ValueType::Int64:
            return 8;
        default:
            return 0;
    }
}

std::size_t FieldInfo::CountOf(const void* vector) const {
    std::size_t count;
    tuva::Check(elements->GetSize(vector, &count));
    return count;
}

void* FieldInfo::ElementOf(const void* vector, std::size_t index) const {
    void* element;
    tuva::Check(elements->GetItem(const_cast<void*>(vector), index, &element));
    return element;
}

void FieldInfo::Refill(void* vector, std::size_t count) const {
    tuva::Check(elements->Resize(vector, 0));
    tuva::Check(elements->Resize(vector, count));
}

const RecordInfo* FindRecordInfo(TypeId id) {
    static const auto infos = [] {
        std::map<TypeId, const RecordInfo*> known;
        for (const auto& info : kSharedRecords) known.emplace(info().id, &info());
        return known;
    }();
    const auto found = infos.find(id);
    return found == infos.end() ? nullptr : found->second;
}

std::unique_ptr<Serializable> CreateRecord(TypeId id) {
    const RecordInfo* const info = FindRecordInfo(id);
    return info ? info->create() : nullptr;
}

error_t Compare(const Serializable& a, const Serializable& b) {
    Blob left, right;
    if (Failed(Serialize(a, left)) || Failed(Serialize(b, right))) return eNotMatched;
    return left == right ? sOk : eNotMatched;
}

error_t SerializablePtr::Create(TypeId id) {
    record_.reset();
    if (id == kAnyType) return eUnexpected;
    record_ = CreateRecord(id);
    return record_ ? sOk : eNothingFound;
}

}  // namespace ost
