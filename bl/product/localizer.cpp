#include "localizer.h"

#include "tuva/exception.h"

namespace bl::product {

tuva::InterfacePtr<tuva::ILocalizer> MakeLocalizer(tuva::IServiceLocator& locator,
                                                   std::u16string_view component, std::string_view locale) {
    tuva::Culture culture{.language = tuva::kUnknownLanguage};
    tuva::Check(tuva::Get<tuva::ICultureConverter>(locator)->FromHuxFormat(locale, culture));
    tuva::InterfacePtr<tuva::ILocalizer> localizer;
    tuva::Check(tuva::Get<tuva::ILocalizerFactory>(locator)->CreateLocalizer(component, culture, localizer));
    tuva::Check(localizer != nullptr);
    return localizer;
}

}  // namespace bl::product
