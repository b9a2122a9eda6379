#include "record_members.h"

#include <algorithm>
#include <iomanip>
#include <sstream>

#include "host/process/require.h"
#include "tuva/host/json.h"

namespace host::vpn {
namespace {

using namespace tuva;

// The reader takes numbers and truth values from texts, too.
std::string ValueAsJson(const SerObjFieldInfo& field, std::string value) {
    if (field.flags & (kVectorField | kStructureField)) {
        Require(value.starts_with(field.flags & kVectorField ? '[' : '{'),
                "that is no value for " + std::string(field.name));
        std::string json;
        for (const char c : value) json.append(c == '\\' ? 2 : 1, c == '\'' ? '"' : c);
        return json;
    }
    if (value == "null" && (field.flags & kOptionalField)) return value;

    std::ostringstream text;
    text << std::quoted(value);
    return text.str();
}

// {"a": {"b": 1}} for "a.b".
std::string MemberAsJson(const SerObjDescriptor& record, std::string_view name, std::string_view value) {
    const std::string first(name.substr(0, name.find('.')));
    const auto field = std::ranges::find(record.fields, first, &SerObjFieldInfo::name);
    const bool isLast = first == name;
    Require(field != record.fields.end() && (isLast || field->flags == kStructureField),
            "there is no member \"" + std::string(name) + "\"");
    return "{\"" + first + "\": " +
           (isLast ? ValueAsJson(*field, std::string(value))
                   : MemberAsJson(field->structure(), name.substr(first.size() + 1), value)) +
           "}";
}

}  // namespace

void detail::ReadMember(IServiceLocator& locator, std::string_view name, std::string_view value,
                        any_struct_t& record) {
    const std::string json = MemberAsJson(*record.descriptor(), name, value);
    Require(Succeeded(Guarded(nullptr, [&] { DeserializeJson(locator, json, record); })),
            "that is no value for " + std::string(name));
}

}  // namespace host::vpn
