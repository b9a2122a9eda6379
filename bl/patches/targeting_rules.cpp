#include <algorithm>
#include <cstdio>

#include "manifest.h"
#include "tuva/text.h"

namespace patch_metadata {
namespace {

using tuva::CheckFailedException;

constexpr char kFunction[] = "`anonymous-namespace'::ReadTargetingRules_1_0";

// Visits the items of a list, or traces `missing` if there is no list.
void ForEachItem(const Element& rules, const char* list, const char* item, const char* missing,
                 const std::function<void(const Element&)>& visit) {
    if (const auto found = rules.Find(list)) return found->ForEach(item, kFunction, UnknownNode::Both, visit);
    MANIFEST_TRACE(rules.tracer(), 700, kFunction) << missing;
}

Texts ReadList(const Element& rules, const char* list, const char* item, const char* missing,
               std::string_view found) {
    Texts texts;
    ForEachItem(rules, list, item, missing, [&](const Element& child) {
        MANIFEST_TRACE(rules.tracer(), 700, kFunction) << found << child.text();
        texts.push_back(child.GetValue());
    });
    return texts;
}

void ReadOsVersions(const Element& rules, TargetingRules& out) {
    constexpr char kNoOsVersions[] = "There is no OS versions for this patch";
    MANIFEST_TRACE(rules.tracer(), 700, kFunction) << "Parsing os_version_list filter";
    out.os_version_min = rules.GetString("os_version_list.<xmlattr>.min");
    out.os_version_max = rules.GetString("os_version_list.<xmlattr>.max");
    out.os_versions =
        ReadList(rules, "os_version_list", "os_version", kNoOsVersions, "Patch restricted by OS version: ");
    MANIFEST_TRACE(rules.tracer(), 700, kFunction) << "Parsing os_version_list2 filter";
    out.os_versions2_supported = rules.GetBool("os_version_list2.<xmlattr>.supported", true);
    out.os_versions2 = ReadList(
        rules, "os_version_list2", "os_version", kNoOsVersions,
        out.os_versions2_supported ? "Patch supports OS version: " : "Patch doesn't support OS version: ");
}

// Parses "+03:00". Only an hour with one digit may omit the sign: "3:00".
std::int32_t ParseTimeZone(const std::string& text) {
    char sign = '+';
    int hours, minutes;
    if (std::sscanf(text.c_str(), " %c%2d:%2d", &sign, &hours, &minutes) != 3) {
        sign = '+';
        if (std::sscanf(text.c_str(), " %2d:%2d", &hours, &minutes) != 2)
            throw CheckFailedException() << "Can't parse timezone: " << text;
    }
    if (sign != '+' && sign != '-') throw CheckFailedException() << "Unknown timezone prefix: " << text;
    const int bias = hours * 60 + minutes;
    return sign == '+' ? bias : -bias;
}

void ReadTimeZones(const Element& rules, TargetingRules& out) {
    ForEachItem(rules, "time_zone_list", "time_zone", "There is no timezones for this patch",
                [&](const Element& zone) {
                    out.time_zone_biases.push_back(ParseTimeZone(zone.text()));
                    MANIFEST_TRACE(rules.tracer(), 700, kFunction)
                        << "Patch restricted by timezone with bias (minutes): "
                        << out.time_zone_biases.back();
                });
}

// The manifest gives the date in local time; returns it in UTC.
tuva::DateTime ReadMinDate(const Element& rules) {
    const auto element = rules.Find("min_date");
    if (!element) {
        MANIFEST_TRACE(rules.tracer(), 700, kFunction)
            << "There is no minimal installation date for this patch";
        return tuva::DateTime::Invalid();
    }
    const auto local = ParseCalendarTime(element->text());
    if (!local) throw CheckFailedException() << "Can't parse min install date: " << element->text();
    MANIFEST_TRACE(rules.tracer(), 700, kFunction)
        << "Patch restricted by minimal installation date (dd.mm.yyyy hh:mm): " << FormatCalendarTime(*local);
    const tuva::DateTime time = tuva::datetime::FromSystemTime(*local);
    bool daylight = true;
    const std::int64_t bias = tuva::datetime::GetUtcBias(time, local->wYear, false, daylight);
    return tuva::DateTime(time.ticks() + bias * 60 * tuva::DateTime::kPerSecond);
}

CryptoModuleType ReadCryptoModuleType(const Element& rules) {
    const auto element = rules.Find("crypto_module_type");
    const auto type = CryptoModuleTypeFromName(element ? std::string_view(element->text()) : "");
    if (type == CryptoModuleType::NotSpecified) {
        MANIFEST_TRACE(rules.tracer(), 700, kFunction) << "There is no crypto module type for this patch";
    } else {
        MANIFEST_TRACE(rules.tracer(), 700, kFunction)
            << "Patch restricted by crypto module type: '" << CryptoModuleTypeName(type) << "'";
    }
    return type;
}

// "a;b" selects these modes, and "!a;b" selects all others.
void ReadQandModes(const Element& rules, TargetingRules& out) {
    tuva::ITracer* const tracer = rules.tracer();
    const auto element = rules.Find("qand_mode");
    if (!element) {
        MANIFEST_TRACE(tracer, 700, kFunction) << "There is no qand_mode for this patch";
        return;
    }
    std::string modes = element->text();
    std::erase_if(modes, [](char c) { return c == ' ' || (c >= '\t' && c <= '\r'); });
    if (modes.empty()) {
        MANIFEST_TRACE(tracer, 500, kFunction) << "Qand mode filter is empty";
        return;
    }
    out.qand_mode_included = modes.front() != '!';
    if (!out.qand_mode_included) modes.erase(0, 1);
    MANIFEST_TRACE(tracer, 700, kFunction)
        << "Patch restricted by qand mode from metadata: '" << modes << "'";
    MANIFEST_TRACE(tracer, 700, kFunction) << "Included in list: '" << out.qand_mode_included << "'";
    MANIFEST_TRACE(tracer, 700, kFunction) << "Qand mode list:";
    for (const std::string_view mode : tuva::text::Split(modes, ";")) {
        MANIFEST_TRACE(tracer, 700, kFunction) << "'" << mode << "'";
        out.qand_modes.push_back(tuva::text::Cast<tuva::string16_t>(mode));
    }
}

}  // namespace

TargetingRules ReadTargetingRules_1_0(const Element& rules) {
    TargetingRules out;
    const tuva::string16_t zeph = rules.Find("zeph_required") ? rules.GetString("zeph_required") : u"NO";
    out.zeph_required = zeph == u"YES";
    MANIFEST_TRACE(rules.tracer(), 700, kFunction)
        << "ZEPH is " << (out.zeph_required ? "'required'" : "'not required'")
        << " for this patch, zeph requirement state: " << zeph;

    ReadOsVersions(rules, out);
    ReadTimeZones(rules, out);
    out.min_date = ReadMinDate(rules);

    out.product_version_min = rules.GetString("product_version_list.<xmlattr>.min");
    out.product_version_max = rules.GetString("product_version_list.<xmlattr>.max");
    out.product_versions =
        ReadList(rules, "product_version_list", "product_version",
                 "There is no product versions for this patch", "Patch restricted by product version: ");
    out.product_locales =
        ReadStringListElement(rules, "product_locale_list", "product_locale", "product locales");
    out.product_locale_exact_match = rules.GetBool("product_locale_list.<xmlattr>.exact_match", false);

    out.crypto_module_type = ReadCryptoModuleType(rules);
    ReadQandModes(rules, out);

    out.ziva_id_ranges = ReadRangesElement(rules, "ziva_id_ranges", "ZIVA ID ranges");
    out.product_types = ReadStringListElement(rules, "product_type_list", "product_type", "product type");
    out.product_states = ReadStringListElement(rules, "product_state_list", "product_state", "product state");
    out.pcid = ReadStringElement(rules, "pcid", "pcid");
    out.dates_ranges = ReadDateRangesElement(rules, "dates_ranges", "dates ranges");
    out.os_type = ReadStringElement(rules, "os_type", "OS type");
    for (const auto& version : ReadStringListElement(rules, "svm_version_list", "svm_version", "SVM version"))
        if (Failed(tuva::text::WideToMultibyte(version, out.svm_versions.emplace_back())))
            throw std::bad_cast();
    out.product_tier_ranges = ReadRangesElement(rules, "product_tier_ranges", "product tiers ranges");
    out.system_architecture = ReadStringElement(rules, "system_architecture", "system architecture");
    out.product_architecture = ReadStringElement(rules, "product_architecture", "product architecture");
    return out;
}

}  // namespace patch_metadata
