/*
 * Sets a member of a record from console text by wrapping the text in JSON and giving it to the
 * JSON reader. The record's descriptor decides which names exist, how a value is quoted, and what
 * an error message asks for. MemberAsJson goes down the dotted name and hands back the innermost
 * field, from which ReadMember words the error if the reader rejects the value.
 */
#include "record_members.h"

#include <algorithm>
#include <iomanip>
#include <sstream>

#include "host/process/require.h"
#include "tuva/host/json.h"

namespace host::vpn {
namespace {

using namespace tuva;

std::string Expected(const SerObjFieldInfo& field) {
    // The flags are tested before the type, so a list of numbers asks for a list and not for a
    // number.
    if (field.flags & kVectorField) return "expected a list, such as []";
    if (field.flags & kStructureField) return "expected a record, such as {'enabled':true}";
    const char* const orNothing = field.flags & kOptionalField ? ", or null" : "";
    const auto type = static_cast<FieldType>(field.type);
    if (type == FieldType::Bool) return std::string("expected true or false") + orNothing;
    const bool isText = type == FieldType::String8 || type == FieldType::String16;
    return std::string(isText ? "expected text" : "expected a number in the valid range") + orNothing;
}

// The JSON reader also accepts numbers and bools as text.
std::string ValueAsJson(const SerObjFieldInfo& field, std::string value) {
    if (field.flags & (kVectorField | kStructureField)) {
        Require(value.starts_with(field.flags & kVectorField ? '[' : '{'), Expected(field));
        std::string json;
        // Turns single quotes into double ones and doubles each backslash, so
        // {'application':'C:\a.exe'} becomes {"application":"C:\\a.exe"}. This is why the input
        // can't contain escapes.
        for (const char c : value) json.append(c == '\\' ? 2 : 1, c == '\'' ? '"' : c);
        return json;
    }
    // Stays unquoted so that it clears the member. For a member that isn't optional, null is
    // quoted like other text.
    if (value == "null" && (field.flags & kOptionalField)) return value;

    std::ostringstream text;
    text << std::quoted(value);
    return text.str();
}

// Writes {"a": {"b": "1"}} for "a.b" and 1. Returns the innermost field.
const SerObjFieldInfo& MemberAsJson(const SerObjDescriptor& record, std::string_view name,
                                    std::string_view value, std::string& json) {
    const std::string first(name.substr(0, name.find('.')));
    const auto field = std::ranges::find(record.fields, first, &SerObjFieldInfo::name);
    const bool isLast = first == name;
    // An inner name needs a field whose only flag is the one for a record, so names can't lead
    // into lists or optional records.
    Require(field != record.fields.end() && (isLast || field->flags == kStructureField),
            "unknown setting \"" + std::string(name) + "\"");
    json += "{\"" + first + "\": ";
    const SerObjFieldInfo* innermost = &*field;
    if (isLast) {
        json += ValueAsJson(*field, std::string(value));
    } else {
        // For "regionsRequests.error", the recursion gets "error" and the descriptor of
        // regionsRequests, and the braces close on the way back.
        innermost = &MemberAsJson(field->structure(), name.substr(first.size() + 1), value, json);
    }
    json += "}";
    return *innermost;
}

}  // namespace

void detail::ReadMember(IServiceLocator& locator, std::string_view name, std::string_view value,
                        any_struct_t& record) {
    std::string json;
    const SerObjFieldInfo& field = MemberAsJson(*record.descriptor(), name, value, json);
    Require(Succeeded(Guarded(nullptr, [&] { DeserializeJson(locator, json, record); })), Expected(field));
}

}  // namespace host::vpn
