#include "scrub_url.h"

#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/url.h"

namespace bl::statistics {

using tuva::network::UrlSyntaxError;

tuva::string16_t ScrubUrl(std::string_view url) {
    if (url.empty()) return {};
    const tuva::network::UrlParts parts = tuva::network::SplitUrl(url);
    const auto schemeIs = [&](std::string_view name) {
        return tuva::text::EqualsIgnoreCase(parts.scheme, name);
    };
    const bool isFile = schemeIs("file"), isMail = schemeIs("mailto");

    // These would keep a password as port or path: "http://ann:se/cret@host", "blob:http://ann:secret@host".
    if (parts.port.find_first_not_of("0123456789") != parts.port.npos)
        throw UrlSyntaxError("The port of a URL must be a number");
    if (parts.host.empty() && !isFile && !isMail && parts.path.find('@') != parts.path.npos)
        throw UrlSyntaxError("URL string can not contain user information in its path");

    tuva::string8_t text(parts.scheme);
    if (!text.empty()) text += ':';
    if (!parts.host.empty()) {
        text.append(text.empty() ? "" : "//").append(parts.host);
        if (!parts.port.empty()) text.append(":").append(parts.port);
    } else if (parts.path.empty()) {
        throw UrlSyntaxError("URL scheme must be followed by authority or path, witch are both absent");
    } else if (isFile) {
        text += "//";
    }
    if (!parts.path.empty()) {
        if (!isMail && !schemeIs("blob")) text += '/';
        text += parts.path;
    }
    return tuva::text::Cast<tuva::string16_t>(text);
}

}  // namespace bl::statistics
