#include "tuva/url.h"

#include <algorithm>

#include "tuva/letter_case.h"

namespace tuva::network {
namespace {

using std::string_view;
constexpr auto npos = string_view::npos;

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}
bool IsLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

bool IsSchemeName(string_view name) {
    return !name.empty() && IsLetter(name[0]) && std::ranges::all_of(name, [](char c) {
        return IsLetter(c) || IsDigit(c) || c == '-' || c == '+' || c == '.';
    });
}

// Returns true if the colon after `word` ends a scheme, and not a host or a user name.
bool IsOpaqueUrl(string_view word, string_view rest) {
    const std::size_t end = std::min(rest.find_first_of(":?/@#"), rest.size());
    if (std::ranges::all_of(rest.substr(0, end), IsDigit)) return false;
    return !rest.substr(end).starts_with('@') && IsSchemeName(word);
}

// Removes the scheme from the text, and returns true if a host may follow.
bool TakeScheme(string_view& text, string_view& scheme) {
    const std::size_t colon = text.find_first_of(":?/@#");
    if (colon == npos || colon == 0 || text[colon] != ':') return true;
    const string_view word = text.substr(0, colon), rest = text.substr(colon + 1);

    std::size_t skipped = 0;
    bool hasHost = false;
    if (text::EqualsIgnoreCase(word, "file")) {
        const std::size_t slashes = std::min(rest.find_first_not_of('/'), rest.size());
        skipped = std::min<std::size_t>(slashes, 3);
        hasHost = slashes == 2;
    } else if (!text::EqualsIgnoreCase(word, "mailto") && !text::EqualsIgnoreCase(word, "blob")) {
        hasHost = rest.starts_with("//");
        skipped = hasHost ? 2 : 0;
        if (!hasHost && !IsOpaqueUrl(word, rest)) return true;
    }
    scheme = word;
    text = rest.substr(skipped);
    if (hasHost && text.empty())
        throw UrlSyntaxError("No authority information or path present after URL scheme");
    return hasHost;
}

void SplitUser(string_view user, UrlParts& parts) {
    const std::size_t colon = std::min(user.find(':'), user.size());
    parts.userName = user.substr(0, colon);
    parts.password = user.substr(std::min(colon + 1, user.size()));
    parts.userNameEmpty = parts.userName.empty();
    parts.passwordSeparatorEmpty = colon + 1 == user.size();
    if (parts.userNameEmpty && !parts.password.empty())
        throw UrlSyntaxError("URL string can not contain password without a user name");
}

void SplitHost(string_view text, UrlParts& parts) {
    std::size_t end = 0;
    if (text.starts_with('[')) {
        end = text.find(']');
        if (end == npos)
            throw UrlSyntaxError("Host name is specified the IPv6 address, which is not closed by ']'");
    }
    const std::size_t colon = text.find(':', end);
    parts.host = text.substr(0, colon);
    if (colon == npos) return;
    parts.port = text.substr(colon + 1);
    if (parts.port.empty() && parts.scheme.empty())
        throw UrlSyntaxError(
            "If URL without scheme contains a colon after host it must contain a port after colon");
    if (parts.host.empty() && !parts.port.empty())
        throw UrlSyntaxError("URL string can not contain port without a host name or address");
}

// Removes user, host, and port from the text, and the slash before the path.
void TakeAuthority(string_view& text, UrlParts& parts) {
    string_view authority = text.substr(0, text.find_first_of("/?#"));
    text.remove_prefix(authority.size());
    if (text.starts_with('/')) text.remove_prefix(1);

    for (std::size_t at; (at = authority.find('@')) != npos; authority.remove_prefix(at + 1))
        SplitUser(authority.substr(0, at), parts);
    SplitHost(authority, parts);
    if (parts.host.empty() && !parts.userName.empty())
        throw UrlSyntaxError("URL string con not contain user information without a host name or address");
}

string_view CutAt(char separator, string_view text, string_view& rest, bool& restEmpty) {
    const std::size_t at = text.find(separator);
    if (at == npos) return text;
    rest = text.substr(at + 1);
    restEmpty = rest.empty();
    return text.substr(0, at);
}

}  // namespace

UrlParts SplitUrl(string_view url) {
    UrlParts parts;
    if (text::EqualsIgnoreCase(url.substr(0, 4), "url:")) url.remove_prefix(4);
    if (url.empty()) return parts;
    if (TakeScheme(url, parts.scheme)) TakeAuthority(url, parts);
    url = CutAt('#', url, parts.fragment, parts.fragmentEmpty);
    parts.path = CutAt('?', url, parts.query, parts.queryEmpty);
    return parts;
}

}  // namespace tuva::network
