// Shows a profile record as a tree of its configuration, records, and child profiles, with plain fields as
// values. Old settings are read into existing records, so a file can't change the type of a profile's
// settings.
#include <cstring>
#include <map>

#include "bl/migration/upgrade_exception.h"
#include "ostrel/members.h"
#include "ostrel/records/profile.h"
#include "tree_context.h"
#include "tuva/text.h"

namespace bl::upgrade {
namespace {

using ost::FieldInfo;
using ost::RegistryKey;
using ost::Serializable;
using ost::SerializablePtr;
using ost::ValueType;

// Flags that don't prevent a field from being set.
constexpr std::uint32_t kHarmlessFlags = 0x200 | 0x800 | ost::kPathField | 0x20000000;

struct FieldValue {
    const FieldInfo* field;
    void* storage;
};

// A record, a vector of records, or just a name for its children.
struct FieldNode {
    bool Has(std::uint32_t flags) const { return field && (field->flags & flags); }

    ost::String name;
    const FieldInfo* field = nullptr;
    ost::TypeId serId{};             // type of the record, or of the elements
    Serializable* record = nullptr;  // also null if the field holds none
    void* vector = nullptr;
    std::vector<FieldValue> values;
    std::vector<FieldNode> children;
};

FieldNode NodeOfRecord(ost::String name, Serializable& record, const FieldInfo* field = nullptr);

FieldNode NodeOfField(const FieldInfo& field, void* storage) {
    ost::String name{std::string_view(field.name)};
    const ost::TypeId serId{static_cast<std::uint32_t>(field.type)};
    if (field.type == ValueType::NamedRecord && field.elements && (field.flags & ost::kHeldField)) {
        FieldNode list{.name = std::move(name), .field = &field};
        for (const SerializablePtr& held : *static_cast<ost::NamedRecords*>(storage))
            if (auto* const named = held.As<ost::NamedRecord>())
                list.children.push_back(NodeOfRecord(named->name, *named));
        return list;
    }
    if (field.elements) return {.name = std::move(name), .field = &field, .serId = serId, .vector = storage};
    Serializable* const record = field.flags & ost::kHeldField ? static_cast<SerializablePtr*>(storage)->get()
                                                               : static_cast<Serializable*>(storage);
    if (!record) return {.name = std::move(name), .field = &field, .serId = serId};
    return NodeOfRecord(std::move(name), *record, &field);
}

void AddFields(FieldNode& node, const ost::RecordInfo& info) {
    for (const FieldInfo& field : info.fields) {
        if (field.flags & ost::kBaseField) {
            AddFields(node, field.record());
        } else if (field.IsRecord()) {
            node.children.push_back(NodeOfField(field, field.In(*node.record)));
        } else {
            node.values.push_back({&field, field.In(*node.record)});
        }
    }
}

FieldNode NodeOfRecord(ost::String name, Serializable& record, const FieldInfo* field) {
    FieldNode node{.name = std::move(name), .field = field, .serId = record.GetTypeId(), .record = &record};
    AddFields(node, record.GetInfo());
    return node;
}

FieldNode NodeOfProfile(ost::cProfileEx& profile) {
    FieldNode node = NodeOfRecord(profile.name, profile.cfg);
    if (profile.children.empty()) return node;
    FieldNode profiles{.name = u"profiles"};
    for (ost::cProfileEx& child : profile.children) profiles.children.push_back(NodeOfProfile(child));
    node.children.push_back(std::move(profiles));
    return node;
}

std::uint32_t SizeOfValue(ValueType type) {
    switch (type) {
        case ValueType::String:
            return sizeof(ost::String);
        case ValueType::String16:
            return sizeof(tuva::string16_t);
        case ValueType::String8:
            return sizeof(tuva::string8_t);
        default:
            return static_cast<std::uint32_t>(SizeOf(type));
    }
}

ost::error_t SetNumber(const FieldValue& target, const ValueRecord& value) {
    const std::size_t size = SizeOf(target.field->type);
    if (!SizeOf(value.type) && value.type != ValueType::Bytes) return ost::eInvalidType;
    if (value.size < size) return ost::eInvalidSize;
    if (target.field->type == ValueType::Bool) {
        *static_cast<bool*>(target.storage) = *static_cast<const std::uint8_t*>(value.data) != 0;
    } else {
        std::memmove(target.storage, value.data, size);
    }
    return ost::sOk;
}

ost::error_t SetText(const FieldValue& target, const ValueRecord& value) {
    const ValueType type = target.field->type;
    if (type == ValueType::String8 && value.type == type) {
        *static_cast<tuva::string8_t*>(target.storage) = *static_cast<const tuva::string8_t*>(value.data);
        return ost::sOk;
    }
    ost::String text;
    if (const ost::error_t error = ValueToText(value, text); Failed(error)) return error;
    if (type == ValueType::String) *static_cast<ost::String*>(target.storage) = text;
    if (type == ValueType::String16) static_cast<tuva::string16_t*>(target.storage)->assign(text);
    if (type == ValueType::String8)
        *static_cast<tuva::string8_t*>(target.storage) = tuva::text::Utf16ToUtf8(text);
    return ost::sOk;
}

class TProfileContext final : public TreeContext<FieldNode, &FieldNode::children> {
public:
    TProfileContext(tuva::InterfacePtr<tuva::ITracer> tracer, ost::cProfileEx& profile)
        : tracer_(std::move(tracer)), tree_(NodeOfProfile(profile)) {
        root_ = &tree_;
    }

    const char* GetTypeName() const override { return "TProfileContext"; }
    error_t ApplyFilter(const CopyRuleList&) override { return ost::sOk; }

    error_t GetValue(ValueRecord& value, std::u16string_view name) override {
        const FieldValue* const found = FindValue(name);
        if (!found) return ost::eNothingFound;
        if (found->field->elements) return ost::eNotSupported;  // callers would mistake it for one element
        const ValueType type = found->field->type;
        if (type == ValueType::Bytes) {
            const auto& bytes = *static_cast<const ost::Blob*>(found->storage);
            value = {bytes.data(), type, static_cast<std::uint32_t>(bytes.size())};
        } else {
            value = {found->storage, type, SizeOfValue(type)};
        }
        return ost::sOk;
    }

    error_t SetValue(const ValueRecord& given, std::u16string_view name) override {
        const FieldValue* const found = FindValue(name);
        if (!found) return ost::eNothingFound;
        if ((found->field->flags & ~kHarmlessFlags) || found->field->type == ValueType::Bytes)
            return ost::sOk;
        ValueRecord value = given;
        if (value.type == ValueType::None && value.data) value.type = ValueType::Wide;
        const bool isEmptyText =
            !value.size && (value.type == ValueType::Wide || value.type == ValueType::Narrow);
        if (!value.data && !isEmptyText) return ost::eInvalidArgument;
        return SizeOf(found->field->type) ? SetNumber(*found, value) : SetText(*found, value);
    }

    error_t DeserializeObject(SerializablePtr& out, ost::TypeId id) override {
        if (!selected_) return ost::eInvalidObject;
        if (id != selected_->serId) return ost::eInvalidType;
        if (!selected_->record) return ost::eUnexpected;
        out = selected_->record->Clone();
        return ost::sOk;
    }

    error_t DeserializeChildren(Records& out, ost::TypeId id, bool pointerElements) override {
        if (!selected_ || id != selected_->serId) return ost::eNothingFound;
        if (!selected_->vector) return ost::eNotSupported;
        if (pointerElements != selected_->Has(ost::kHeldField))
            return ost::error_t{Code(tuva::eInvalidSignature)};
        Records copies;
        const FieldInfo& field = *selected_->field;
        for (std::size_t i = 0, count = field.CountOf(selected_->vector); i < count; ++i) {
            const void* const element = field.ElementOf(selected_->vector, i);
            copies.push_back(pointerElements ? *static_cast<const SerializablePtr*>(element)
                                             : static_cast<const Serializable*>(element)->Clone());
        }
        out = std::move(copies);
        return ost::sOk;
    }

    error_t CopyFrom(UpgradeContext& source) override {
        if (!selected_) return ost::eNothingFound;
        if (selected_->vector)
            return selected_->Has(ost::kHeldField | ost::kUnreadField) ? ost::eNotSupported
                                                                       : CopyElements(source, *selected_);
        RegistryKey exported;
        if (const error_t error = source.ExportSelected(exported); Failed(error)) return error;
        ost::String path;
        return DeserObjectFrom(exported, path, *selected_);
    }

private:
    const FieldValue* FindValue(std::u16string_view name) const {
        if (!selected_) return nullptr;
        for (const FieldValue& value : selected_->values)
            if (SameName(ost::String(std::string_view(value.field->name)), name)) return &value;
        return nullptr;
    }

    static error_t CopyElements(UpgradeContext& source, const FieldNode& node) {
        Records records;
        if (const error_t error = source.DeserializeChildren(records, node.serId, false); Failed(error))
            return error;
        node.field->Refill(node.vector, records.size());
        for (std::size_t i = 0; i < records.size(); ++i) {
            auto& element = *static_cast<Serializable*>(node.field->ElementOf(node.vector, i));
            if (const error_t error = element.Assign(*records[i], true); Failed(error)) return error;
        }
        return ost::sOk;
    }

    // Fields that the key lacks stay unchanged. Fields that were read before a failure aren't restored.
    error_t DeserObjectFrom(const RegistryKey& key, ost::String& path, const FieldNode& node) const {
        if (node.vector) return ReadElements(*node.field, node.vector, key);
        if (node.record) {
            using namespace tuva::trace;
            TUVA_TRACE(tracer_.get(), 700)
                << "deserObjectFrom, parent ser iid: 0x" << hex << setw(8) << setfill('0')
                << static_cast<std::uint32_t>(node.serId) << ", name: '" << node.record->GetInfo().name
                << "', path: '" << path << "'";
            if (const error_t error = ReadRecord(*node.record, key, ost::ReadFields::Plain); Failed(error))
                return error;
        }
        // Indexed, because both sides can have many profiles and named records.
        std::map<std::u16string_view, const RegistryKey*, NameOrder> keys;
        for (const RegistryKey& child : key.keys) keys.emplace(child.name, &child);
        for (const FieldNode& child : node.children) {
            const auto found = keys.find(ost::KeyNameOf(child.name));
            if (found == keys.end() || child.Has(ost::kUnreadField)) continue;
            const PathStep step(path, found->first);
            if (const error_t error = DeserObjectFrom(*found->second, path, child); Failed(error))
                return error;
        }
        return ost::sOk;
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    FieldNode tree_;
};

}  // namespace

ost::error_t CreateProfileContext(tuva::IServiceLocator& locator, std::shared_ptr<UpgradeContext>& out,
                                  ost::cProfileEx* profile) {
    auto tracer = tuva::TryGet<tuva::ITracer>(locator);
    if (!profile) {
        TUVA_TRACE(tracer.get(), 300) << "LoadFromProfile failed, err: " << Signed(ost::eInvalidArgument);
        return ost::eInvalidArgument;
    }
    out = std::make_shared<TProfileContext>(std::move(tracer), *profile);
    return ost::sOk;
}

}  // namespace bl::upgrade
