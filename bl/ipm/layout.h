// Locations of the shipped content, and the locale in which it's read.
#pragma once

#include <memory>
#include <vector>

#include "tuva/string.h"

namespace tuva {
struct IServiceLocator;
}

namespace bl::ipm {

// Determined once per start of the service, so a new language applies from the next start.
class IpmLayout {
public:
    explicit IpmLayout(tuva::IServiceLocator& locator);  // throws if the system can't read cabinets

    const tuva::string16_t& folder() const { return places_->folder; }
    tuva::string16_t GetCabPath() const;
    tuva::string16_t GetDefaultPath() const;
    static tuva::string16_t AppendCustomFolder(tuva::string16_t path);

    // The folder of the best locale, on disk and in the cabinet. Both are empty if no locale fits.
    const tuva::string16_t& DefaultContentLocaleDirectory() const { return places_->localeFolder; }
    const tuva::string16_t& DefaultCabContentLocaleDirectory() const { return places_->cabLocaleFolder; }

private:
    struct Places {
        tuva::string16_t folder, localeFolder, cabLocaleFolder;
    };
    static std::shared_ptr<const Places> FindPlaces(tuva::IServiceLocator& locator);

    const std::shared_ptr<const Places> places_;
};

// Folder of the shipped content in the cabinet.
inline constexpr char16_t kCabDefaultFolder[] = u"\\Data\\ipm\\default";

bool IsContentFile(std::u16string_view path);

// Returns the locales to try, best first: "zh-Hant-TW", "zh-Hant", "zh", "neutral".
std::vector<tuva::string16_t> LocaleCandidates(std::u16string_view locale);

}  // namespace bl::ipm
