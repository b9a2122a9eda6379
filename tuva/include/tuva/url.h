// Splits URLs into parts, without decoding or further checks.
#pragma once

#include <algorithm>
#include <stdexcept>
#include <string_view>

namespace tuva::network {

struct UrlParts {  // views into the URL; missing parts are empty
    std::string_view scheme, userName, password;
    std::string_view host;  // with the brackets of an IPv6 address
    std::string_view port;
    std::string_view path;  // without the slash after the host
    std::string_view query, fragment;
    // True for parts that exist but are empty: "@host", "user:@host", "path?", "path#".
    bool userNameEmpty = false, passwordSeparatorEmpty = false, queryEmpty = false, fragmentEmpty = false;
};

class UrlSyntaxError : public std::logic_error {
public:
    using std::logic_error::logic_error;
};

// The scheme is optional: "host:80/path". Throws UrlSyntaxError.
UrlParts SplitUrl(std::string_view url);

// Returns "host:80", for traces. The rest of a link may contain the user's token.
constexpr std::u16string_view ServerOf(std::u16string_view url) {
    // A link without a scheme may have another link as an argument.
    const std::size_t first = std::min(url.find_first_of(u"/?#"), url.size());
    if (url.substr(first).starts_with(u"//")) url.remove_prefix(first + 2);
    url = url.substr(0, url.find_first_of(u"/?#"));
    return url.substr(url.rfind(u'@') + 1);
}

}  // namespace tuva::network
