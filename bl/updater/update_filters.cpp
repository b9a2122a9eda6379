#include "update_filters.h"

#include "bl/core/product_hotfix.h"
#include "installation.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "winapi/system.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::string16_t;

result_t Expand(tuva::IServiceLocator& sl, tuva::ITracer* tracer, std::u16string_view name,
                string16_t& value) {
    value.clear();
    tuva::InterfacePtr<tuva::IEnvironment> environment;
    if (const result_t found = tuva::GetInterfaceNoThrow(sl, environment); Failed(found))
        return TraceFailure(tracer, found, "tuva::GetInterface(sl, environment.Ref())");
    const bool expanded = Succeeded(environment->ExpandEnvironmentVars(name, value)) &&
                          !std::ranges::equal(value, name, tuva::text::SameIgnoreAsciiCase);
    return expanded ? tuva::sOk : tuva::sFalse;
}

string16_t GetPatchName(tuva::IServiceLocator& sl, tuva::ITracer* tracer) {
    tuva::InterfacePtr<IProductHotfix> hotfixIface;
    if (Failed(TraceFailure(tracer, tuva::GetInterfaceNoThrow(sl, hotfixIface),
                            "tuva::GetInterface(sl, hotfixIface.Ref())")))
        return {};
    string16_t name;
    const result_t result = tuva::Guarded(tracer, [&] { return hotfixIface->GetLastHotfixName(name); });
    if (Failed(TraceFailure(tracer, result, "hotfixIface->GetLastHotfixName(lastInstalledPatch)"))) return {};
    return name.empty() ? u"0" : name;
}

string16_t Trim(std::u16string_view text) {
    constexpr std::u16string_view kBlanks = u" \t\n\v\f\r";
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return string16_t(text.substr(0, text.find_last_not_of(kBlanks) + 1));
}

}  // namespace

void AppendFilter(string16_t& filters, std::u16string_view key, std::u16string_view value) {
    filters.append(filters.empty() ? u"" : u":").append(key).append(u"=").append(value);
}

string16_t GetOsFilterName(const tuva::sys_info::OsInfo& os) {
    const bool server = os.isServer;
    // The last number is that of a minor service pack, which these systems don't have.
    if (os.major >= 10)
        return u"Win-" + tuva::ToString16(os.major * 100 + os.minor) + (server ? u"-S-0" : u"-W-0");

    const string16_t pack = os.servicePackMajor ? u"-SP" + tuva::ToString16(os.servicePackMajor) : u"-Rel";
    switch (os.major << 8 | os.minor) {
        case 0x500:
            return (server ? u"Win-2000-Srv" : u"Win-2000-Pro") + pack;
        case 0x501:
            return u"Win-XP" + pack;
        case 0x502:
            if (!server) return u"Win-XPx64" + pack;
            if (os.servicePackMajor < 2 && winapi::GetSystemMetrics(winapi::SM_SERVERR2))
                return u"Win-2003-R2";
            return u"Win-2003" + pack;
        case 0x600:
            return (server ? u"Win-2008" : u"Win-Vista") + pack;
        case 0x601:
            return server ? u"Win-2008-R2" : u"Win-7";
        case 0x602:
            return server ? u"Win-2012" : u"Win-8";
        case 0x603:
            return server ? u"Win-2012R2" : u"Win-81";
        default:
            return u"Win";
    }
}

string16_t BuildUpdateFilters(tuva::IServiceLocator& locator, tuva::ITracer* tracer) {
    string16_t version, type, languages, additional;
    tuva::Check(Expand(locator, tracer, u"%ProductVersion%", version));
    tuva::Check(Expand(locator, tracer, u"%UpdaterAppType%", type));
    tuva::Check(Expand(locator, tracer, u"%LocalizationList%", languages));
    const result_t hasAdditional = Expand(locator, tracer, u"AdditionalLocalizationsList", additional);
    tuva::Check(hasAdditional);
    if (hasAdditional == tuva::sOk) languages += u";" + additional;
    tuva::sys_info::OsInfo os;
    tuva::Check(tuva::sys_info::GetOsInfo(os));

    string16_t filters;
    AppendFilter(filters, u"app", type + u" " + version);
    AppendFilter(filters, u"lang", languages);
    AppendFilter(filters, u"patch", GetPatchName(locator, tracer));
    AppendFilter(filters, u"arch", kProductArchitecture);
    AppendFilter(filters, u"sysarch", GetSystemArchitecture());
    AppendFilter(filters, u"os", GetOsFilterName(os));
    return filters;
}

CategoryAliases ReadCategoryAliases(tuva::IServiceLocator& locator, tuva::ITracer* tracer) {
    string16_t text;
    if (Expand(locator, tracer, u"%CategoryAlias%", text) != tuva::sOk) return {};
    text = tuva::text::ToUpper(std::move(text));
    CategoryAliases aliases;
    for (const std::u16string_view entry : tuva::text::Split(text, u" ")) {
        const auto pieces = tuva::text::Split(entry, u"=,");
        if (pieces.size() < 2) continue;
        UpdateCategories& categories = aliases[Trim(pieces.front())];
        categories.clear();
        std::transform(pieces.begin() + 1, pieces.end(), std::back_inserter(categories), Trim);
    }
    return aliases;
}

}  // namespace bl::updater
