#include "bl/product/locale_parts.h"

#include "bl/product/product_locale.h"
#include "tuva/text.h"

namespace product_platform {
namespace {

// Returns 'a' for lowercase, 'A' for uppercase, and '0' for digits.
char KindOf(char unit) {
    if (unit >= 'a' && unit <= 'z') return 'a';
    if (unit >= 'A' && unit <= 'Z') return 'A';
    return unit >= '0' && unit <= '9' ? '0' : '?';
}

bool HasShape(std::string_view text, std::string_view shape) {
    return std::ranges::equal(text, shape, {}, KindOf);
}

bool IsVariant(std::string_view text) {
    return !text.empty() &&
           std::ranges::all_of(text, [](char kind) { return kind == 'a' || kind == '0'; }, KindOf);
}

tuva::string8_t ReadProductLocale(tuva::IServiceLocator* locator) {
    tuva::Check(locator != nullptr);
    tuva::InterfacePtr<IProductLocaleManager> manager;
    tuva::Check(tuva::GetInterfaceNoThrow(*locator, manager));
    tuva::string8_t locale;
    tuva::Check(manager->GetLocale(locale));
    return locale;
}

}  // namespace

// std::regex would need stack space for every character.
LocaleParts::LocaleParts(std::string_view locale) : language(locale) {
    tuva::Check(!locale.empty());
    const auto pieces = tuva::text::Split(locale, "-");
    if (!HasShape(pieces.front(), "aa")) return;

    LocaleParts parts;
    parts.language = pieces.front();
    auto next = pieces.begin() + 1;
    if (next != pieces.end() && HasShape(*next, "Aaaa")) parts.script = *next++;
    if (next != pieces.end() && (HasShape(*next, "AA") || HasShape(*next, "000"))) {
        parts.region = *next++;
        if (next != pieces.end() && IsVariant(*next)) parts.variant = *next++;
    }
    if (next == pieces.end()) *this = std::move(parts);
}

LocaleParts::LocaleParts(tuva::IServiceLocator* locator) : LocaleParts(ReadProductLocale(locator)) {}

}  // namespace product_platform
