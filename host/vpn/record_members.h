// Reads and changes members of a record by name, such as "regionsRequests.error".
//
// A value is text, a decimal or hexadecimal number, true or false, "null" for an optional member, or a list
// or record in JSON with single quotes and without escapes.
#pragma once

#include <string>
#include <vector>

#include "bl/wifi/printable_name.h"
#include "tuva/service_locator.h"
#include "tuva/structure.h"
#include "tuva/text.h"

namespace host::vpn {
namespace detail {

// Also clears other optional members.
void ReadMember(tuva::IServiceLocator& locator, std::string_view name, std::string_view value,
                tuva::any_struct_t& record);

template <class Record>
void ForEachField(auto action) {
    std::apply([&](const auto&... fields) { (action(fields), ...); }, Record::Fields());
}

template <class T>
void CopyMember(const T& from, T& to, std::string_view name) {
    if constexpr (tuva::Serializable<T>) {
        const std::size_t dot = name.find('.');
        const std::string_view rest = dot == name.npos ? "" : name.substr(dot + 1);
        if (!name.empty())
            return ForEachField<T>([&](const auto& field) {
                if (field.name == name.substr(0, dot)) CopyMember(from.*field.member, to.*field.member, rest);
            });
    }
    to = from;
}

template <class T>
std::string ValueText(const T& value, const std::string& quote) {
    std::string items;
    const auto add = [&](const std::string& item) { items.append(items.empty() ? "" : ",").append(item); };
    if constexpr (std::is_same_v<T, bool>) {
        return value ? "true" : "false";
    } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
        return std::to_string(static_cast<std::uint64_t>(value));
    } else if constexpr (std::is_same_v<T, tuva::string8_t>) {
        return quote + std::string(value) + quote;
    } else if constexpr (std::is_same_v<T, tuva::string16_t>) {
        return quote + bl::wifi::PrintableName(value) + quote;  // others choose network names
    } else if constexpr (requires { value.has_value(); }) {
        return value ? ValueText(*value, quote) : "null";
    } else if constexpr (tuva::Serializable<T>) {
        ForEachField<T>([&](const auto& field) {
            add("'" + std::string(field.name) + "':" + ValueText(value.*field.member, "'"));
        });
        return "{" + items + "}";
    } else {
        for (const auto& item : value) add(ValueText(item, "'"));
        return "[" + items + "]";
    }
}

}  // namespace detail

// Returns a function that sets only this member of a record. If the value is a record, missing members come
// from `now`, but optional ones are cleared. Throws std::runtime_error if name or value is invalid.
template <tuva::Serializable Record>
auto ParseChange(tuva::IServiceLocator& locator, const std::string& name, std::string_view value,
                 const Record& now) {
    tuva::any_struct_t read(now);
    detail::ReadMember(locator, name, value, read);
    return [read, name](Record& record) { detail::CopyMember(tuva::Cast<Record>(read), record, name); };
}

// Adds a line "name = value" for each member.
template <class T>
void ListMembers(const T& value, std::vector<std::string>& lines, const std::string& name = {}) {
    if constexpr (tuva::Serializable<T>) {
        detail::ForEachField<T>([&](const auto& field) {
            ListMembers(value.*field.member, lines, name + (name.empty() ? "" : ".") + field.name);
        });
    } else {
        lines.push_back(name + " = " + detail::ValueText(value, "\""));
    }
}

}  // namespace host::vpn
