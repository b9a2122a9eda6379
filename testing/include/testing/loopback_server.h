// A real HTTP or TLS server on a free port of 127.0.0.1, to which the current machine has a route.
//
//   vesp::LoopbackServer site("https://my.norvane.example");     // the machine trusts its root
//   site.On("/news", {.body = "<news/>", .contentType = "text/xml"});
//   site.On("/echo", [](auto& request) { return vesp::LoopbackServer::Reply{.body = request.body}; });
//   ...
//   EXPECT_EQ(site.requests().size(), 1u);
#pragma once

#include <functional>
#include <map>

#include "testing/certificates.h"

namespace vesp {

class LoopbackServer {
public:
    using Headers = std::map<std::string, std::string>;

    struct Request {
        std::string method;
        std::string path;    // a proxy gets the whole URL, or "host:port" with CONNECT
        std::string target;  // with the query
        Headers headers;     // by their names in lower case
        std::string body;    // its first 4 MB
        std::uint64_t bodySize = 0;
    };

    struct Reply {
        int status = 200;
        std::string body;
        std::string contentType = "text/plain";
        Headers headers;
        // Instead of the body: `length` bytes are announced, and `stream` gives those from an offset on. When
        // it gives none, the connection is cut.
        std::uint64_t length = 0;
        std::function<std::string(std::uint64_t offset)> stream;
    };
    static Reply Redirect(const std::string& location, int status = 302) {
        return {.status = status, .headers = {{"Location", location}}};
    }

    // "http://name" or "https://name", with a port or without.
    explicit LoopbackServer(const std::string& origin);
    // It shows this chain, its own certificate first. Whom the machine trusts is up to the test.
    LoopbackServer(const std::string& origin, const std::vector<Certificate>& chain);
    ~LoopbackServer();

    // Handlers run on threads of the server. The path "*" gets what no other one does; else that is a 404.
    using Handler = std::function<Reply(const Request&)>;
    void On(const std::string& path, Handler handler);
    void On(const std::string& path, Reply reply);

    // For a handler or a stream: the server is silent until Release, or its end.
    void Hold();
    void AwaitHeld();  // until one of them waits there
    void Release();    // those that wait now

    std::vector<Request> requests() const;
    std::uint16_t port() const;

private:
    struct State;
    const std::unique_ptr<State> state_;
};

}  // namespace vesp
