#include <algorithm>
#include <cstdio>

#include "manifest.h"
#include "tuva/text.h"

namespace patch_metadata {
namespace {

using tuva::CheckFailedException;

Texts ReadList(const Element& rules, const char* list, const char* item, const char* missing,
               std::string_view found) {
    if (!rules.Find(list)) {
        TUVA_TRACE(rules.tracer(), 700) << missing;
    }
    Texts texts;
    for (const Element& child : rules.GetItems(list, item)) {
        TUVA_TRACE(rules.tracer(), 700) << found << child.text();
        texts.push_back(child.GetValue());
    }
    return texts;
}

// Reads "+03:00" or, without a sign, "3:00".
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
    if (!rules.Find("time_zone_list")) {
        TUVA_TRACE(rules.tracer(), 700) << "There is no timezones for this patch";
    }
    for (const Element& zone : rules.GetItems("time_zone_list", "time_zone")) {
        out.time_zone_biases.push_back(ParseTimeZone(zone.text()));
        TUVA_TRACE(rules.tracer(), 700)
            << "Patch restricted by timezone with bias (minutes): " << out.time_zone_biases.back();
    }
}

// The manifest means the local time of each machine.
tuva::DateTime ReadMinDate(const Element& rules) {
    const auto element = rules.Find("min_date");
    if (!element) {
        TUVA_TRACE(rules.tracer(), 700) << "There is no minimal installation date for this patch";
        return tuva::DateTime::Invalid();
    }
    const auto local = ParseCalendarTime(element->text());
    if (!local) throw CheckFailedException() << "Can't parse min install date: " << element->text();
    TUVA_TRACE(rules.tracer(), 700) << "Patch restricted by minimal installation date (dd.mm.yyyy hh:mm): "
                                    << FormatCalendarTime(*local);
    const tuva::DateTime time = tuva::datetime::FromSystemTime(*local);
    bool daylight = true;
    const std::int64_t bias = tuva::datetime::GetUtcBias(time, local->wYear, false, daylight);
    return tuva::DateTime(time.ticks() + bias * 60 * tuva::DateTime::kPerSecond);
}

CryptoModuleType ReadCryptoModuleType(const Element& rules) {
    const auto element = rules.Find("crypto_module_type");
    const auto type = CryptoModuleTypeFromName(element ? std::string_view(element->text()) : "");
    if (type == CryptoModuleType::NotSpecified) {
        TUVA_TRACE(rules.tracer(), 700) << "There is no crypto module type for this patch";
    } else {
        TUVA_TRACE(rules.tracer(), 700)
            << "Patch restricted by crypto module type: '" << CryptoModuleTypeName(type) << "'";
    }
    return type;
}

// "a;b" is a patch for these modes, "!a;b" one for all others.
void ReadQandModes(const Element& rules, TargetingRules& out) {
    tuva::ITracer* const tracer = rules.tracer();
    const auto element = rules.Find("qand_mode");
    if (!element) {
        TUVA_TRACE(tracer, 700) << "There is no qand_mode for this patch";
        return;
    }
    std::string modes = element->text();
    std::erase_if(modes, [](char c) { return c == ' ' || (c >= '\t' && c <= '\r'); });
    if (modes.empty()) {
        TUVA_TRACE(tracer, 500) << "Qand mode filter is empty";
        return;
    }
    out.qand_mode_included = modes.front() != '!';
    if (!out.qand_mode_included) modes.erase(0, 1);
    TUVA_TRACE(tracer, 700) << "Patch restricted by qand mode from metadata: '" << modes << "'";
    TUVA_TRACE(tracer, 700) << "Included in list: '" << out.qand_mode_included << "'";
    TUVA_TRACE(tracer, 700) << "Qand mode list:";
    for (const std::string_view mode : tuva::text::Split(modes, ";")) {
        TUVA_TRACE(tracer, 700) << "'" << mode << "'";
        out.qand_modes.push_back(tuva::text::Cast<tuva::string16_t>(mode));
    }
}

}  // namespace

TargetingRules ReadTargetingRules(const Element& rules) {
    TargetingRules out;
    const tuva::string16_t zeph = rules.Find("zeph_required") ? rules.GetString("zeph_required") : u"NO";
    out.zeph_required = zeph == u"YES";
    TUVA_TRACE(rules.tracer(), 700) << "ZEPH is " << (out.zeph_required ? "'required'" : "'not required'")
                                    << " for this patch, zeph requirement state: " << zeph;

    constexpr char kNoOsVersions[] = "There is no OS versions for this patch";
    TUVA_TRACE(rules.tracer(), 700) << "Parsing os_version_list filter";
    out.os_version_min = rules.GetString("os_version_list.<xmlattr>.min");
    out.os_version_max = rules.GetString("os_version_list.<xmlattr>.max");
    out.os_versions =
        ReadList(rules, "os_version_list", "os_version", kNoOsVersions, "Patch restricted by OS version: ");
    TUVA_TRACE(rules.tracer(), 700) << "Parsing os_version_list2 filter";
    out.os_versions2_supported = rules.GetBool("os_version_list2.<xmlattr>.supported", true);
    out.os_versions2 = ReadList(
        rules, "os_version_list2", "os_version", kNoOsVersions,
        out.os_versions2_supported ? "Patch supports OS version: " : "Patch doesn't support OS version: ");

    ReadTimeZones(rules, out);
    out.min_date = ReadMinDate(rules);

    out.product_version_min = rules.GetString("product_version_list.<xmlattr>.min");
    out.product_version_max = rules.GetString("product_version_list.<xmlattr>.max");
    out.product_versions =
        ReadList(rules, "product_version_list", "product_version",
                 "There is no product versions for this patch", "Patch restricted by product version: ");
    out.product_locales = rules.ReadStringList("product_locale_list", "product_locale", "product locales");
    out.product_locale_exact_match = rules.GetBool("product_locale_list.<xmlattr>.exact_match", false);

    out.crypto_module_type = ReadCryptoModuleType(rules);
    ReadQandModes(rules, out);

    out.ziva_id_ranges = rules.ReadRanges("ziva_id_ranges", "ZIVA ID ranges");
    out.product_types = rules.ReadStringList("product_type_list", "product_type", "product type");
    out.product_states = rules.ReadStringList("product_state_list", "product_state", "product state");
    out.pcid = rules.ReadString("pcid", "pcid");
    out.dates_ranges = rules.ReadDateRanges("dates_ranges", "dates ranges");
    out.os_type = rules.ReadString("os_type", "OS type");
    for (const auto& version : rules.ReadStringList("svm_version_list", "svm_version", "SVM version"))
        if (Failed(tuva::text::WideToMultibyte(version, out.svm_versions.emplace_back())))
            throw std::bad_cast();
    out.product_tier_ranges = rules.ReadRanges("product_tier_ranges", "product tiers ranges");
    out.system_architecture = rules.ReadString("system_architecture", "system architecture");
    out.product_architecture = rules.ReadString("product_architecture", "product architecture");
    return out;
}

}  // namespace patch_metadata
