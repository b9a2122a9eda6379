/*
 * Works out where the shipped content lies, on disk and inside ipm.cab, and which locale folder of
 * it suits the product's language. The constructor takes its paths from a static holder that
 * instances share, with FindPlaces as the callback that computes them. FindPlaces gathers the
 * locale names that exist, first from the cabinet and then from the disk, and picks the first
 * match from LocaleCandidates. When nothing matches, just the base folder is set and both locale
 * folders stay empty.
 */
#include "layout.h"

#include <set>

#include "bl/cabinet/cab_extractor.h"
#include "tuva/exception.h"
#include "tuva/host/environment.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/service_locator.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/environment.h"
#include "winapi/machine.h"

namespace bl::ipm {
namespace {

namespace fs = tuva::filesystem;
using tuva::string16_t;
using Locales = std::set<string16_t, std::less<>>;

// Puts a comma before each text, the first included, so "de" and "en" give ",de,en". The result
// goes into traces.
template <class List>
string16_t Joined(const List& texts) {
    string16_t list;
    for (const string16_t& text : texts) list.append(u",").append(text);
    return list;
}

Locales FindInCabinet(tuva::ITracer* tracer, std::u16string_view cabPath) {
    const auto extractor = cabinet::CreateCabExtractor();
    // Throws when there is no extractor, so the disk is not tried in that case.
    tuva::Check(extractor ? tuva::sOk : tuva::eNotSupported);
    Locales locales;
    const cabinet::CabinetError error =
        extractor->EnumerateFiles(cabPath, [&](std::u16string_view name, std::int64_t) {
            // The locale is the name of the folder that directly holds the file: "loc\en\a.cnt"
            // gives "en". The set absorbs the repeats from folders with several files.
            if (IsContentFile(name)) locales.emplace(fs::GetFileName(fs::GetParentPath(name)));
            return true;
        });
    // Names collected before the error are dropped, and the empty set sends FindPlaces to the
    // disk.
    if (error.hasError) {
        TUVA_TRACE(tracer, 300) << "Content files enumeration failed: " << error;
        return {};
    }
    TUVA_TRACE(tracer, 700) << "Available locales: " << Joined(locales);
    return locales;
}

Locales FindOnDisk(tuva::ITracer* tracer, std::u16string_view folder) {
    Locales locales;
    fs::FindHandle entry;
    tuva::result_t result = entry.FindFirst(folder);
    for (; result == tuva::sOk; result = entry.FindNext())
        if (entry.IsFolder() && !fs::IsDots(entry.GetFileName())) locales.insert(entry.GetFileName());
    // The loop also ends on a success code other than sOk, which means a complete listing. A
    // failure discards the partial one.
    if (Succeeded(result)) return locales;
    TUVA_TRACE(tracer, 300) << "Locale directories enumeration failed: " << result;
    return {};
}

}  // namespace

IpmLayout::IpmLayout(tuva::IServiceLocator& locator)
    : places_([&] {
          static winapi::PerProcess<std::shared_ptr<const Places>> shared;
          return shared.Get([&] { return FindPlaces(locator); });
      }()) {}

std::shared_ptr<const IpmLayout::Places> IpmLayout::FindPlaces(tuva::IServiceLocator& locator) {
    const auto tracer = tuva::MakeComponentTracer(locator, "IpmLayout");
    const auto environment = tuva::TryGet<tuva::IEnvironment>(locator);
    const string16_t folder = fs::JoinPath(tuva::GetDataFolder(environment.get()), u"ipm");
    const string16_t localesFolder = fs::JoinPath(folder, u"default\\loc");

    Locales available = FindInCabinet(tracer.get(), fs::JoinPath(folder, u"ipm.cab"));
    // The two sources are not merged: once the cabinet yields a name, locales that exist just on
    // disk are not considered.
    if (available.empty()) available = FindOnDisk(tracer.get(), localesFolder);
    if (available.empty()) {
        TUVA_TRACE(tracer.get(), 500) << "No locales found in the cab or on the disk";
        return std::make_shared<Places>(folder);
    }

    const string16_t productLocale = tuva::GetEnvironmentString(environment.get(), u"%Localization%");
    TUVA_TRACE(tracer.get(), 700) << "Product locale: " << productLocale;
    const std::vector<string16_t> candidates = LocaleCandidates(productLocale);
    TUVA_TRACE(tracer.get(), 700) << "Possible locales: " << Joined(candidates);
    // The order of the candidates decides, not that of the set: "de-AT" with "de" and "neutral"
    // available gives "de". The comparison is case-sensitive.
    const auto locale = std::ranges::find_if(
        candidates, [&](const string16_t& candidate) { return available.contains(candidate); });
    if (locale == candidates.end()) {
        TUVA_TRACE(tracer.get(), 500) << "Appropriate locale not found";
        return std::make_shared<Places>(folder);
    }

    auto places = std::make_shared<Places>(folder, fs::JoinPath(localesFolder, *locale),
                                           fs::JoinPath(fs::JoinPath(kCabDefaultFolder, u"loc"), *locale));
    TUVA_TRACE(tracer.get(), 700) << "Default content locale directory: " << places->localeFolder;
    TUVA_TRACE(tracer.get(), 700) << "Default cab content locale directory: " << places->cabLocaleFolder;
    return places;
}

string16_t IpmLayout::GetCabPath() const {
    return fs::JoinPath(folder(), u"ipm.cab");
}
string16_t IpmLayout::GetDefaultPath() const {
    return fs::JoinPath(folder(), u"default");
}
string16_t IpmLayout::AppendCustomFolder(string16_t path) {
    return fs::JoinPath(path, u"custom");
}

bool IsContentFile(std::u16string_view path) {
    return tuva::text::EqualsIgnoreCase(fs::GetFileExtension(path), u"cnt");
}

// Cuts the locale at its last dash until nothing is left: "pt-BR" gives "pt-BR", "pt", "neutral".
// An empty locale gives just "neutral".
std::vector<string16_t> LocaleCandidates(std::u16string_view locale) {
    std::vector<string16_t> candidates;
    while (!locale.empty()) {
        candidates.emplace_back(locale);
        const std::size_t dash = locale.rfind(u'-');
        // Without a dash the length must be 0, because substr with npos would return the same text
        // and the loop would not end.
        locale = locale.substr(0, dash == locale.npos ? 0 : dash);
    }
    candidates.emplace_back(u"neutral");
    return candidates;
}

}  // namespace bl::ipm
