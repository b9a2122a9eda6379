#pragma once

#include <string>
#include <string_view>

namespace host::http {

// An HTTP or HTTPS URL, parsed by curl, so that route, certificate check, and request agree on the server.
struct Url {
    // `text` may be relative to `base`. Throws 0xA0010003 for invalid URLs, and 0xA001000C for other schemes.
    static Url Parse(std::string_view text, const Url* base = nullptr);

    bool SameServer(const Url& other) const {
        return secure == other.secure && host == other.host && port == other.port;
    }

    std::string text;
    std::string shown;  // without user and password
    bool secure = false;
    std::string host;  // IPv6 without brackets
    std::uint16_t port = 0;
};

}  // namespace host::http
