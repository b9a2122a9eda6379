#include "bl/product/url_template.h"

#include <map>

#include "tuva/letter_case.h"
#include "tuva/trace.h"

namespace {

// Returns the length of the delimiter that the text begins with, or 0.
std::size_t MatchDelimiter(std::u16string_view text, char16_t plain, std::u16string_view escaped) {
    if (text.starts_with(plain)) return 1;
    return tuva::text::StartsWithIgnoreCase(text, escaped) ? escaped.size() : 0;
}

constexpr bool IsNameUnit(char16_t unit) {
    return (unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z') ||
           (unit >= u'0' && unit <= u'9') || unit == u'-';
}

// Returns the name of a placeholder at the start of the text, or an empty text. `size` is its full length.
std::u16string_view MatchPlaceholder(std::u16string_view text, std::size_t& size) {
    const std::size_t begin = MatchDelimiter(text, u'<', u"&lt;");
    if (begin == 0) return {};
    std::size_t end = begin;
    while (end < text.size() && IsNameUnit(text[end])) ++end;
    const std::size_t closing = MatchDelimiter(text.substr(end), u'>', u"&gt;");
    if (closing == 0) return {};
    size = end + closing;
    return text.substr(begin, end - begin);
}

}  // namespace

tuva::string16_t ResolveUrlTemplate(tuva::ITracer* tracer, IParamResolver& resolver,
                                    std::u16string_view urlTemplate, bool encode) {
    std::map<std::u16string_view, tuva::string16_t> values;  // repeated placeholders keep the first value
    tuva::string16_t resolved;
    while (!urlTemplate.empty()) {
        std::size_t size = 0;
        const std::u16string_view name = MatchPlaceholder(urlTemplate, size);
        if (name.empty()) {
            resolved += urlTemplate.front();
            urlTemplate.remove_prefix(1);
            continue;
        }
        tuva::string16_t value;
        const bool isKeptBack = tuva::text::EqualsIgnoreCase(name, u"token") &&
                                !tuva::text::StartsWithIgnoreCase(resolved, u"https://");
        const tuva::result_t result = isKeptBack ? tuva::eProhibited
                                      : encode   ? resolver.ResolveUrlParameter(name, value)
                                                 : resolver.ResolveParameter(name, value);
        if (result != tuva::sOk) {
            TUVA_TRACE(tracer, 500) << "Failed to resolve param " << name;
            if (result != tuva::eNotFound) value.clear();
        }
        resolved += values.try_emplace(urlTemplate.substr(0, size), std::move(value)).first->second;
        urlTemplate.remove_prefix(size);
    }
    return resolved;
}
