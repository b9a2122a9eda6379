/*
 * URLs of many forms are split into their parts, and the parts are joined into one line so that a
 * table row needs a single comparison. The rows cover missing schemes, schemes without slashes,
 * bracketed IPv6 hosts and the exact error texts. A second test reduces links to host and port,
 * leaving out credentials, path, query and fragment.
 */
#include "tuva/url.h"

#include <gtest/gtest.h>

#include <array>

namespace tuva::network {
namespace {

// Returns scheme|user|password|host|port|path|query|fragment, and a letter for each part that exists but is
// empty.
std::string Split(std::string_view url) {
    try {
        const UrlParts parts = SplitUrl(url);
        std::string text;
        for (const auto part : {parts.scheme, parts.userName, parts.password, parts.host, parts.port,
                                parts.path, parts.query, parts.fragment})
            text.append(part).append("|");
        if (parts.userNameEmpty) text += 'u';
        // In "a@b:@host?#" nothing follows the colon, the question mark or the hash sign, so the
        // line ends with "pqf".
        if (parts.passwordSeparatorEmpty) text += 'p';
        if (parts.queryEmpty) text += 'q';
        if (parts.fragmentEmpty) text += 'f';
        return text;
    } catch (const UrlSyntaxError& error) {
        // Returning the message lets valid and invalid URLs share one table.
        return error.what();
    }
}

TEST(UrlTest, SplitsUrlsWithoutChangingTheParts) {
    const std::array<const char*, 2> cases[] = {
        {"https://me:pw@Host.org:8080/a/b?x=1#y?z", "https|me|pw|Host.org|8080|a/b|x=1|y?z|"},
        {"uRl:host:1", "|||host|1||||"},
        {"URL:", "||||||||"},
        {"host", "|||host|||||"},
        {"host:80/path", "|||host|80|path|||"},
        {"vpn.example:8443?x=1", "|||vpn.example|8443||x=1||"},
        {"http://host:/", "http|||host|||||"},
        {"user:pw@host", "|user|pw|host|||||"},
        {"a@b:@host?#", "|b||host|||||pqf"},
        {"//host/path", "|||||/host/path|||"},
        {"MailTo:me@host?subject=x", "MailTo|||||me@host|subject=x||"},
        {"blob:https://host/1", "blob|||||https://host/1|||"},
        {"file://host/path", "file|||host||path|||"},
        {"file:///C:/path", "file|||||C:/path|||"},
        {"file:////path", "file|||||/path|||"},
        {"urn:isbn:123", "urn|||||isbn:123|||"},
        {"http://[::1]:443/x", "http|||[::1]|443|x|||"},
        {"http://", "No authority information or path present after URL scheme"},
        {"http://:pw@host", "URL string can not contain password without a user name"},
        {"http://[::1", "Host name is specified the IPv6 address, which is not closed by ']'"},
        {"host:", "If URL without scheme contains a colon after host it must contain a port after colon"},
        {"http://:80", "URL string can not contain port without a host name or address"},
        {"me@/path", "URL string con not contain user information without a host name or address"},
    };
    for (const auto& [url, parts] : cases) EXPECT_EQ(Split(url), parts) << url;
}

TEST(UrlTest, ReturnsOnlyTheServerOfALink) {
    for (const std::u16string_view url : {u"https://me:pw@host:80/token", u"//host:80?token", u"host:80",
                                          u"host:80/go?to=https://id/token", u"host:80#a//token"})
        EXPECT_EQ(ServerOf(url), u"host:80");
}

}  // namespace
}  // namespace tuva::network
