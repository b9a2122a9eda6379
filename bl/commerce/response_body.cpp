/*
 * Checks a JSON response against a record's descriptor and turns date texts into DateTime values
 * before the serializer reads it. PrepareBody opens the text as a storage tree, and PrepareObject,
 * PrepareList and PrepareValue walk it recursively along the descriptor's fields. The first misfit
 * throws, so no partly converted text is returned. Members that the descriptor doesn't name aren't
 * looked at.
 */
#include "response_body.h"

#include <charconv>

#include "tuva/host/storage.h"
#include "tuva/text.h"

namespace bl::commerce {
namespace {

using namespace tuva;

[[noreturn]] void ThrowBadDate() {
    throw ResultCodeException(eUnexpected, u"Unexpected date format");
}

// Reads UTC in whole seconds, and ignores fractions and time zones.
DateTime ParseDate(std::string_view text) {
    // Gives the empty date, which IsActive takes as no date.
    if (text == "null") return {};
    constexpr std::string_view kEnds("Z+-\0", 4);
    winapi::SYSTEMTIME time{};
    const std::pair<std::uint16_t*, std::string_view> parts[] = {{&time.wYear, "-"},   {&time.wMonth, "-"},
                                                                 {&time.wDay, "T "},   {&time.wHour, ":"},
                                                                 {&time.wMinute, ":"}, {&time.wSecond, "."}};
    const char *at = text.data(), *const end = at + text.size();
    for (const auto& [part, separators] : parts) {
        const auto [next, error] = std::from_chars(at, end, *part);
        // A number must be followed by something, so `*next` below never reads past the text:
        // "2024-03-01Z" stops after the day, while "2024-03-01" throws.
        if (error != std::errc() || next == end) ThrowBadDate();
        if (separators.find(*next) == separators.npos) {
            if (kEnds.find(*next) == kEnds.npos) ThrowBadDate();
            break;
        }
        at = next + 1;
    }
    return datetime::FromSystemTime(time);
}

enum class Shape { Value, Object, List };

Shape ShapeOf(const InterfacePtr<IStorage>& node) {
    if (node.As<IStorageList>()->IsList() == sOk) return Shape::List;
    variant_t own;
    return Succeeded(node->GetValue(std::string_view(), own)) ? Shape::Value : Shape::Object;
}

void Expect(bool fits, std::string_view name) {
    if (!fits) throw ResultCodeException(eInvalidType) << "Unexpected type of " << name;
}

void PrepareObject(const InterfacePtr<IStorage>& node, const SerObjDescriptor& record, DateForm dates);

void PrepareList(const InterfacePtr<IStorage>& list, const SerObjFieldInfo& field, DateForm dates) {
    Expect(ShapeOf(list) == Shape::List, field.name);
    std::uint32_t count = 0;
    Check(list->GetNodesCount(count));
    for (std::uint32_t i = 0; i < count; ++i) {
        InterfacePtr<IStorage> element;
        Check(list->GetNode(i, element));
        if (field.flags & kStructureField) {
            PrepareObject(element, field.structure(), dates);
        } else {
            Expect(ShapeOf(element) == Shape::Value, field.name);
        }
    }
}

void PrepareValue(IStorage& node, const SerObjFieldInfo& field, DateForm dates) {
    variant_t value;
    // A missing or null member passes without a check.
    if (Failed(node.GetValue(field.name, value)) || value.type() == VariantType::Null) return;
    Expect(!(field.flags & (kStructureField | kVectorField)), field.name);
    // The shape check above applies to both date forms, the conversion only to Text.
    if (dates == DateForm::Ticks || FieldType{field.type} != FieldType::DateTime) return;
    const auto* const date = value.Get<string16_t>();
    if (!date) ThrowBadDate();
    Check(node.SetValue(field.name, ParseDate(text::Utf16ToUtf8(*date))));
}

void PrepareObject(const InterfacePtr<IStorage>& node, const SerObjDescriptor& record, DateForm dates) {
    Expect(ShapeOf(node) == Shape::Object, record.name);
    for (const SerObjFieldInfo& field : record.fields) {
        // Each field is looked up as a plain value here and as a child node below, so a misfit is
        // found in both directions: a number for a list, and a list for a number.
        PrepareValue(*node, field, dates);
        InterfacePtr<IStorage> child;
        if (Failed(node->GetNode(field.name, child))) continue;
        if (field.flags & kVectorField) {
            PrepareList(child, field, dates);
        } else {
            Expect(field.flags & kStructureField, field.name);
            PrepareObject(child, field.structure(), dates);
        }
    }
}

}  // namespace

string8_t PrepareBody(IServiceLocator& locator, std::string_view body, const SerObjDescriptor& record,
                      DateForm dates) {
    // A copy, because the converted document is written back into it.
    string8_t text(body);
    InterfacePtr<IStorage> document;
    Check(
        Get<IJsonStorageFactory>(locator)->OpenJsonStorage(CreateIOFromBuffer(text).get(), false, document));
    PrepareObject(document, record, dates);
    // Writes the converted dates into `text`. With Ticks nothing was changed, and the body is
    // returned as it came.
    if (dates == DateForm::Text) Check(document->Flush());
    return text;
}

}  // namespace bl::commerce
