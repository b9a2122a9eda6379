#include "host/vpn/vpn_setup.h"

#include <algorithm>
#include <charconv>
#include <iomanip>
#include <sstream>

#include "host/process/require.h"
#include "host/process/setup_file.h"
#include "tuva/host/json.h"

namespace host {

using namespace tuva;

namespace {

// The reader takes numbers and truth values from texts, too.
std::string ValueAsJson(const SerObjFieldInfo& field, std::string value) {
    if (field.flags & (kVectorField | kStructureField)) {
        Require(value.starts_with(field.flags & kVectorField ? '[' : '{'),
                "that is no value for " + std::string(field.name));
        std::ranges::replace(value, '\'', '"');
        return value;
    }
    if (value == "null" && (field.flags & kOptionalField)) return value;

    const auto type = static_cast<FieldType>(field.type);
    if (std::uint32_t number = 0; value.starts_with("0x") && type != FieldType::String8) {
        const char* const end = value.data() + value.size();
        if (const auto read = std::from_chars(value.data() + 2, end, number, 16);
            read.ec == std::errc() && read.ptr == end)
            return type == FieldType::Int32 ? std::to_string(static_cast<std::int32_t>(number))
                                            : std::to_string(number);
    }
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

void ReadVpnSetup(IServiceLocator& locator, const string16_t& path, VpnSetup& setup) {
    ReadSetupFile(locator, path, setup);
}

void SetVpnSetupMember(IServiceLocator& locator, std::string_view name, std::string_view value,
                       VpnSetup& setup) {
    const std::string json = MemberAsJson(DescriptorOf<VpnSetup>(), name, value);
    VpnSetup read = setup;
    Require(Succeeded(Guarded(nullptr, [&] { DeserializeJson(locator, json, read); })),
            "that is no value for " + std::string(name));
    // Reading has cleared the optional members that the text doesn't name.
    const auto takeIfNamed = [&](const auto& field) {
        if (field.name == name.substr(0, name.find('.'))) setup.*field.member = read.*field.member;
    };
    std::apply([&](const auto&... fields) { (takeIfNamed(fields), ...); }, VpnSetup::Fields());
}

}  // namespace host
