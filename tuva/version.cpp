#include "tuva/version.h"

#include <charconv>

#include "tuva/text.h"

namespace tuva {

int ParseFourPartVersion(std::u16string_view text, FourPartVersion& version) {
    const string8_t narrow = text::Utf16ToUtf8(text);
    const char* at = narrow.data();
    const char* const end = at + narrow.size();
    int count = 0;
    for (std::uint32_t* number : {&version.major, &version.minor, &version.build, &version.revision}) {
        if (count > 0 && (at == end || *at++ != '.')) break;
        while (at != end && (*at == ' ' || (*at >= '\t' && *at <= '\r'))) ++at;
        const auto [next, error] = std::from_chars(at, end, *number);
        if (error != std::errc()) break;
        at = next;
        ++count;
    }
    return count;
}

}  // namespace tuva
