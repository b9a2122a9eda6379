/*
 * Composes the names of dumps and reports from a prefix, the product's version and hotfix, the
 * local time, a process ID and a suffix. Version, prefix and hotfix come from the product
 * information or the registry and are read again for each name. In the other direction, it
 * extracts the process ID from the name of a raw dump.
 */
#include "dump_names.h"

#include "bl/core/product_id.h"
#include "matchers.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/version_info.h"
#include "winapi/processes.h"

namespace bl::error_reports {
namespace {

using product_platform::ProductId;
using tuva::string16_t;

// Must equal this product's DefaultProductPrefix(): archives are created with that prefix, but searched for
// with this one.
constexpr char16_t kDumpPrefix[] = u"VESP";

// Pads with zeros but never cuts: 7 with a width of 2 gives "07", 1234 with a width of 3 stays
// "1234".
string16_t Digits(std::uint32_t number, unsigned atLeast = 0) {
    return tuva::ToString16(number, {.width = atLeast, .fill = '0'});
}

string16_t VersionWithHotfix() {
    const product_info::ProductInfo& product = product_info::GetProductInfo();
    const string16_t installed = product.GetEnvironmentString(u"ProductVersion");
    tuva::Version version{product.versionMajor, product.versionMinor, 0, 0};
    // Text without exactly four parts yields this fixed version, with no hotfix added.
    if (!installed.empty() && tuva::ParseFourPartVersion(installed, version) != 4) return u"0.0.0";

    string16_t text = Digits(version.Major) + u"." + Digits(version.Minor) + u"." + Digits(version.Build);
    // This value marks an absent fourth part, so the text then has three numbers.
    if (version.Compilation != 0xFFFFFFFF) text += u"." + Digits(version.Compilation);
    if (const string16_t hotfixes = GetProductHotfixName(product); !hotfixes.empty())
        text += std::ranges::max(hotfixes);
    return text;
}

}  // namespace

string16_t DefaultProductPrefix() {
    string16_t type = product_info::GetProductInfo().GetProductType();
    if (type.empty()) return u"VX";
    // The type is looked up in lowercase; if it isn't one of the products that share a prefix, it
    // is turned to uppercase and becomes the prefix itself.
    tuva::text::ToLowerInPlace(type);
    switch (product_platform::ProductIdFromProductType(type)) {
        case ProductId::Dov:
        case ProductId::Hux:
        case ProductId::Velm:
        case ProductId::MarloPc:
        case ProductId::Zozazid:
        case ProductId::Fev:
        case ProductId::Vire:
            return u"DOV";
        default:
            for (char16_t& unit : type) unit = tuva::text::ToUpper(unit);
            return type;
    }
}

string16_t DefaultDumpPrefix() {
    const string16_t chosen = product_info::GetProductInfo().GetEnvironmentString(u"DumpPrefixOverride");
    return chosen.empty() ? kDumpPrefix : chosen;
}

string16_t GetProductHotfixName(const product_info::ProductInfo& product) {
    constexpr char16_t kName[] = u"ProductHotfix";
    if (product_platform::ProductIdFromProductType(product.GetProductType()) == ProductId::Wend)
        return product.GetEnvironmentString(kName);
    tuva::windows::RegKey data;
    string16_t name;
    // If the key can't be opened, the name stays empty and the version gets no hotfix letter.
    if (Succeeded(data.OpenForRead(winapi::HKEY_LOCAL_MACHINE, product.GetProductDataKeyPath())))
        tuva::windows::QueryRegistryValue(data.get(), kName, name);
    return name;
}

string16_t BuildCrashDumpName(std::u16string_view prefix, std::u16string_view suffix, std::uint32_t pid,
                              DumpTime time) {
    string16_t name = string16_t(prefix) + u"." + VersionWithHotfix() + u"_";
    // Without a time this part is left out, and the process ID follows the version directly.
    if (time) {
        const auto local = tuva::datetime::ToLocalTime(*time);
        // Months count from zero, so March is 2 and becomes "03"; the day is used as it is.
        name += Digits(local.month + 1, 2) + u"." + Digits(local.day, 2) + u"_" + Digits(local.hour, 2) +
                u"." + Digits(local.minute, 2) + u"_";
    }
    // The process ID has at least three digits, so 42 becomes "042".
    return name.append(Digits(pid, 3)).append(u".").append(suffix);
}

string16_t MakeReportFileName(std::u16string_view name, std::u16string_view extension) {
    const string16_t suffix = string16_t(name).append(u".").append(extension);
    return BuildCrashDumpName(DefaultProductPrefix(), suffix, winapi::GetCurrentProcessId(),
                              tuva::DateTime::Now());
}

std::optional<std::uint32_t> GetRawDumpProcessId(std::u16string_view name) {
    const auto parts = tuva::text::Split(name, u".");
    // "qmx.exe.1234.dmp" splits into exactly four parts. A program name with another dot gives
    // five and is rejected, as are the longer names that BuildCrashDumpName makes.
    if (parts.size() != 4 || parts[0].empty() || parts[1].empty() ||
        !tuva::text::EqualsIgnoreCase(parts[3], u"dmp"))
        return std::nullopt;
    return ParseDecimal<std::uint32_t>(parts[2]);
}

}  // namespace bl::error_reports
