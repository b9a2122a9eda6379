// Language IDs and localized texts.
#pragma once

#include "tuva/host/localization.h"

namespace host {

class CultureConverter final : public tuva::Implements<tuva::ICultureConverter> {
public:
    // Parses names like "en-US". A third part is the code of a brand.
    tuva::result_t FromHuxFormat(std::string_view locale, tuva::Culture& culture) override;
    tuva::result_t GetLanguageIsoName(std::uint32_t language, tuva::string8_t& name) override;
};

// Reads texts from <folder>\<component>_<language>.txt, with one "key=text" per line.
class LocalizerFactory final : public tuva::Implements<tuva::ILocalizerFactory> {
public:
    explicit LocalizerFactory(std::u16string folder) : folder_(std::move(folder)) {}
    // Uses English if the component has no texts in the language.
    tuva::result_t CreateLocalizer(std::u16string_view component, const tuva::Culture& culture,
                                   tuva::InterfacePtr<tuva::ILocalizer>& localizer) override;

private:
    const std::u16string folder_;
};

}  // namespace host
