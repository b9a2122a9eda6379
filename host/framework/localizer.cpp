#include "host/framework/localizer.h"

#include <map>

#include "host/framework/files.h"
#include "tuva/exception.h"
#include "tuva/text.h"

namespace host {
namespace {

// Windows's IDs of primary languages
constexpr struct {
    std::uint32_t number;
    std::string_view name;
} kLanguages[] = {{4, "zh"},  {7, "de"},  {9, "en"},  {10, "es"}, {12, "fr"}, {16, "it"},
                  {17, "ja"}, {21, "pl"}, {22, "pt"}, {25, "ru"}, {31, "tr"}};
constexpr std::string_view kEnglish = "en";

class Localizer final : public tuva::Implements<tuva::ILocalizer> {
public:
    explicit Localizer(std::string_view file) {
        for (std::string_view line : tuva::text::Split(file, "\n")) {
            if (line.ends_with('\r')) line.remove_suffix(1);
            const std::size_t sign = line.find('=');
            if (sign == line.npos) continue;
            texts_.emplace(tuva::text::Cast<tuva::string16_t>(line.substr(0, sign)),
                           tuva::text::Cast<tuva::string16_t>(line.substr(sign + 1)));
        }
    }
    tuva::result_t GetString(std::u16string_view key, tuva::string16_t& text) override {
        const auto found = texts_.find(key);
        if (found == texts_.end()) return tuva::eNotFound;
        return text = found->second, tuva::sOk;
    }

private:
    std::map<tuva::string16_t, tuva::string16_t, std::less<>> texts_;
};

}  // namespace

tuva::result_t CultureConverter::FromHuxFormat(std::string_view locale, tuva::Culture& culture) {
    const auto parts = tuva::text::Split(locale, "-");
    for (const auto& [number, name] : kLanguages) {
        if (name != parts[0]) continue;
        culture.language = number;
        culture.region = parts.size() > 1 ? parts[1] : std::string_view();
        culture.rebranding = parts.size() > 2 ? parts[2] : std::string_view();
        return tuva::sOk;
    }
    return tuva::eNotFound;
}

tuva::result_t CultureConverter::GetLanguageIsoName(std::uint32_t language, tuva::string8_t& name) {
    for (const auto& known : kLanguages)
        if (known.number == language) return name = known.name, tuva::sOk;
    return tuva::eNotFound;
}

tuva::result_t LocalizerFactory::CreateLocalizer(std::u16string_view component, const tuva::Culture& culture,
                                                 tuva::InterfacePtr<tuva::ILocalizer>& localizer) {
    tuva::string8_t language;
    const tuva::result_t known = CultureConverter().GetLanguageIsoName(culture.language, language);
    if (Failed(known)) return known;
    tuva::string8_t texts;
    for (const std::string_view name : {std::string_view(language), kEnglish}) {
        tuva::string16_t path(folder_);
        path.append(u"\\").append(component).append(u"_");
        path.append(tuva::text::Cast<tuva::string16_t>(name)).append(u".txt");
        const tuva::result_t loaded = LoadFile(path, texts);
        if (IsMissing(loaded)) continue;
        if (Failed(loaded)) return loaded;
        return tuva::Guarded(nullptr, [&] { localizer = tuva::Make<Localizer>(texts); });
    }
    return tuva::eNotFound;
}

}  // namespace host
