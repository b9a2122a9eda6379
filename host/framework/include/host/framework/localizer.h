// Languages, and texts in them.
#pragma once

#include "tuva/host/localization.h"

namespace host {

class CultureConverter final : public tuva::Implements<tuva::ICultureConverter> {
public:
    // "en-US"; a third part is the code of a brand.
    tuva::result_t FromHuxFormat(std::string_view locale, tuva::Culture& culture) override;
    tuva::result_t GetLanguageIsoName(std::uint32_t language, tuva::string8_t& name) override;
};

// The texts of a component stand in <folder>\<component>_<language>.txt, one "key=text" a line.
class LocalizerFactory final : public tuva::Implements<tuva::ILocalizerFactory> {
public:
    explicit LocalizerFactory(std::u16string folder) : folder_(std::move(folder)) {}
    // In English when the component has no texts in the language.
    tuva::result_t CreateLocalizer(std::u16string_view component, const tuva::Culture& culture,
                                   tuva::InterfacePtr<tuva::ILocalizer>& localizer) override;

private:
    const std::u16string folder_;
};

}  // namespace host
