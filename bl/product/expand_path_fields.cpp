// Expands the %placeholders% in the paths of a task's settings before the task uses them.
#include "bl/core/logic.h"
#include "bl/core/tm_events.h"
#include "ostrel/record_info.h"
#include "ostrel/root.h"
#include "tuva/text.h"

namespace bl::product {
namespace {

using namespace product_platform;

// Leaves texts unchanged that can't be expanded, such as very long ones.
template <class Text>
void ExpandText(ost::Root& root, Text& field) {
    std::u16string text(field);
    if (Succeeded(root.ExpandPath(text))) field.assign(text.data(), text.size());
}

void ExpandText(ost::Root& root, tuva::string8_t& field) {
    tuva::string16_t text;
    if (Failed(tuva::text::Utf8ToUtf16(field, text))) return;
    ExpandText(root, text);
    field = tuva::text::Utf16ToUtf8(text);
}

void Expand(ost::Root& root, ost::Serializable& record, const ost::RecordInfo& info) {
    for (const ost::FieldInfo& field : info.fields) {
        void* const value = field.In(record);
        if (field.flags & ost::kVectorField) continue;
        if (field.flags & ost::kHeldField) {
            if (const auto& held = *static_cast<ost::SerializablePtr*>(value))
                Expand(root, *held, held->GetInfo());
        } else if (field.IsRecord()) {
            Expand(root, *static_cast<ost::Serializable*>(value), field.record());
        } else if (!(field.flags & ost::kPathField)) {
            return;  // later paths aren't expanded
        } else if (field.type == ost::ValueType::String) {
            ExpandText(root, *static_cast<ost::String*>(value));
        } else if (field.type == ost::ValueType::String16) {
            ExpandText(root, *static_cast<tuva::string16_t*>(value));
        } else if (field.type == ost::ValueType::String8) {
            ExpandText(root, *static_cast<tuva::string8_t*>(value));
        }
    }
}

class ExpandPathFieldsInSettings final
    : public Logic<ExpandPathFieldsInSettings, CreatedBy<ICustomizeSettingsEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x62386EBE};
    static constexpr char kName[] = "ExpandPathFieldsInSettings";
    using Logic::Logic;

    tuva::result_t OnCustomizeSettings(std::string_view, ost::Serializable& settings, std::int32_t,
                                       ost::CustomizeReason reason, void*) override {
        ost::Root* const root = ost::GetRoot();
        if (reason != ost::CustomizeReason::Run || !root) return tuva::sOk;
        return Guarded([&] { Expand(*root, settings, settings.GetInfo()); });
    }
};

}  // namespace

extern const LogicRegistryRecord kExpandPathFieldsInSettings =
    LogicRegistryRecord::Of<ExpandPathFieldsInSettings>();

}  // namespace bl::product
