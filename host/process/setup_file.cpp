#include "host/process/setup_file.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <regex>

#include "host/process/require.h"

namespace host {
namespace {

void CheckRecord(const nlohmann::json& value, const tuva::SerObjDescriptor& record) {
    Require(value.is_object(),
            "expected a record, such as {\"" + std::string(record.fields[0].name) + "\": ...}");
    for (const auto& [name, member] : value.items()) {
        const auto field = std::ranges::find(record.fields, name, &tuva::SerObjFieldInfo::name);
        if (field == record.fields.end()) {
            std::string known;
            for (const tuva::SerObjFieldInfo& each : record.fields)
                known.append(known.empty() ? "" : ", ").append(each.name);
            throw std::runtime_error("unknown name \"" + name + "\"; the choices are " + known);
        }
        const bool isList = field->flags & tuva::kVectorField;
        Require(!isList || member.is_array(), "\"" + name + "\" must be a list, such as []");
        if (!(field->flags & tuva::kStructureField) || member.is_null()) continue;
        for (const nlohmann::json& each : isList ? member : nlohmann::json::array({member}))
            CheckRecord(each, field->structure());
    }
}

}  // namespace

tuva::string8_t QuoteCodes(const tuva::string8_t& json) {
    static const std::regex kCode(R"re(("\s*:\s*)(0x[0-9A-Fa-f]+))re");
    tuva::string8_t quoted;
    std::regex_replace(std::back_inserter(quoted), json.begin(), json.end(), kCode, "$1\"$2\"");
    return quoted;
}

void CheckSetup(std::string_view json, const tuva::SerObjDescriptor& record) {
    try {
        CheckRecord(nlohmann::json::parse(json), record);
    } catch (const nlohmann::json::parse_error& error) {
        // From "[...] parse error at line 2, column 5: ...; last read: ...", omit what was read: it may be a
        // password.
        const std::string_view words = error.what(), before = " at ";
        const std::size_t place = words.find(before) + before.size();
        throw std::runtime_error(std::string(words.substr(place, words.find("; ", place) - place)));
    }
}

}  // namespace host
