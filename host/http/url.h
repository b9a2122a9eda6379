#pragma once

#include <string>
#include <string_view>

namespace host::http {

// An http or https URL as the library parses it, so that route, certificate and request all mean one server.
struct Url {
    // A reference may be relative to a base. Throws 0xA0010003, and 0xA001000C for another scheme.
    static Url Parse(std::string_view text, const Url* base = nullptr);

    bool SameServer(const Url& other) const {
        return secure == other.secure && host == other.host && port == other.port;
    }

    std::string text;
    std::string shown;  // without user and password
    bool secure = false;
    std::string host;  // an IPv6 address without its brackets
    std::uint16_t port = 0;
};

}  // namespace host::http
