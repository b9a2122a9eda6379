// The parts of a URL, as they stand in its text: nothing is decoded or checked further.
#pragma once

#include <algorithm>
#include <stdexcept>
#include <string_view>

namespace tuva::network {

struct UrlParts {  // views into the text; what is absent is empty
    std::string_view scheme, userName, password;
    std::string_view host;  // an IPv6 address keeps its brackets
    std::string_view port;
    std::string_view path;  // without the slash that ends the host
    std::string_view query, fragment;
    // These parts are there, with nothing in them: "@host", "user:@host", "path?", "path#".
    bool userNameEmpty = false, passwordSeparatorEmpty = false, queryEmpty = false, fragmentEmpty = false;
};

class UrlSyntaxError : public std::logic_error {
public:
    using std::logic_error::logic_error;
};

// Takes "host:80/path" without a scheme too. Throws UrlSyntaxError.
UrlParts SplitUrl(std::string_view url);

// For traces, "host:80": the rest of a link may hold the user's token.
constexpr std::u16string_view ServerOf(std::u16string_view url) {
    // A link without a scheme may hold another one, as an argument.
    const std::size_t first = std::min(url.find_first_of(u"/?#"), url.size());
    if (url.substr(first).starts_with(u"//")) url.remove_prefix(first + 2);
    url = url.substr(0, url.find_first_of(u"/?#"));
    return url.substr(url.rfind(u'@') + 1);
}

}  // namespace tuva::network
