// Where the content lies that the product was shipped with, and in which locale it is read.
#pragma once

#include <memory>
#include <vector>

#include "tuva/string.h"

namespace tuva {
struct IServiceLocator;
}

namespace bl::ipm {

// Worked out once in a life of the service: a new language counts from the next start on.
class IpmLayout {
public:
    explicit IpmLayout(tuva::IServiceLocator& locator);  // throws when the system reads no cabinets

    const tuva::string16_t& folder() const { return places_->folder; }
    tuva::string16_t GetCabPath() const;
    tuva::string16_t GetDefaultPath() const;
    static tuva::string16_t AppendCustomFolder(tuva::string16_t path);

    // The folder of the best locale, on the disk and as the cabinet names it. Both are empty when none fits.
    const tuva::string16_t& DefaultContentLocaleDirectory() const { return places_->localeFolder; }
    const tuva::string16_t& DefaultCabContentLocaleDirectory() const { return places_->cabLocaleFolder; }

private:
    struct Places {
        tuva::string16_t folder, localeFolder, cabLocaleFolder;
    };
    static std::shared_ptr<const Places> FindPlaces(tuva::IServiceLocator& locator);

    const std::shared_ptr<const Places> places_;
};

// As all files of the cabinet begin.
inline constexpr char16_t kCabDefaultFolder[] = u"\\Data\\ipm\\default";

bool IsContentFile(std::u16string_view path);

// The best one first: "zh-Hant-TW", "zh-Hant", "zh", "neutral".
std::vector<tuva::string16_t> LocaleCandidates(std::u16string_view locale);

}  // namespace bl::ipm
