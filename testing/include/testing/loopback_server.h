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
        std::string path;    // the whole URL for a proxy, or "host:port" for CONNECT
        std::string target;  // with the query
        Headers headers;     // with names in lower case
        std::string body;    // first 4 MB
        std::uint64_t bodySize = 0;
    };

    struct Reply {
        int status = 200;
        std::string body;
        std::string contentType = "text/plain";
        Headers headers;
        // Instead of `body`, `stream` returns the content from an offset on, `length` bytes in total. An
        // empty piece cuts the connection.
        std::uint64_t length = 0;
        std::function<std::string(std::uint64_t offset)> stream;
    };
    static Reply Redirect(const std::string& location, int status = 302) {
        return {.status = status, .headers = {{"Location", location}}};
    }

    // `origin` is "http://name" or "https://name", with or without a port.
    explicit LoopbackServer(const std::string& origin);
    // Sends this chain, with its own certificate first. The test decides whom the machine trusts.
    LoopbackServer(const std::string& origin, const std::vector<Certificate>& chain);
    ~LoopbackServer();

    // Handlers run on the server's threads. The path "*" handles all other requests; by default, they get a
    // 404.
    using Handler = std::function<Reply(const Request&)>;
    void On(const std::string& path, Handler handler);
    void On(const std::string& path, Reply reply);

    // In a handler or stream, blocks the reply until Release or the end of the server.
    void Hold();
    void AwaitHeld();  // waits until a reply is blocked
    void Release();    // only replies that are blocked now

    std::vector<Request> requests() const;
    std::uint16_t port() const;

private:
    struct State;
    const std::unique_ptr<State> state_;
};

}  // namespace vesp
