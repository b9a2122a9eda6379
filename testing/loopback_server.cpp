/*
 * Runs an httplib server on a free loopback port and routes the origin's name and port to it on
 * the current machine. Requests arrive on the library's threads and meet in State::Answer, which
 * records them, picks a handler by path and sends its reply. The mutex in State guards handlers,
 * records and the counters by which Hold blocks a reply until Release. The constructor sets the
 * route once the server listens; the destructor removes it first, then wakes blocked replies and
 * joins the listener.
 */
#include "testing/loopback_server.h"

// The library was built with these options.
#define CPPHTTPLIB_OPENSSL_SUPPORT
#define CPPHTTPLIB_ZLIB_SUPPORT
#define CPPHTTPLIB_BROTLI_SUPPORT
#include <httplib.h>

#include "tuva/exception.h"
#include "tuva/letter_case.h"
#include "tuva/url.h"
#include "winapi/machine.h"
#include "winapi/machine/network.h"

namespace vesp {
namespace {

// 4,194,304 bytes. The rest of a body is counted but not kept.
constexpr std::size_t kMostBodyKept = 4 << 20;
// Limits network waits and AwaitHeld, so that a stuck test fails instead of hanging.
constexpr std::chrono::seconds kPatience{60};

// Returns an empty chain for other schemes than https, which MakeServer takes as plain HTTP. Each
// call makes a new root. The chain holds only the issued certificate, because the machine already
// trusts the root.
std::vector<Certificate> TrustedChainFor(const std::string& origin) {
    const auto parts = tuva::network::SplitUrl(origin);
    if (parts.scheme != "https") return {};
    const Certificate root = Certificate::MakeRoot();
    root.Trust();
    return {root.Issue(std::string(parts.host))};
}

std::unique_ptr<httplib::Server> MakeServer(const std::vector<Certificate>& chain) {
    // The chain decides about TLS, not the origin's scheme.
    if (chain.empty()) return std::make_unique<httplib::Server>();
    return std::make_unique<httplib::SSLServer>([&](SSL_CTX& context) {
        // The first certificate needs its private key; the others are only sent along. OpenSSL
        // takes its own references, so the chain may be destroyed afterwards. If a call fails, the
        // server becomes invalid, which the constructor checks.
        return SSL_CTX_use_certificate(&context, chain[0].x509.get()) &&
               SSL_CTX_use_PrivateKey(&context, chain[0].key.get()) &&
               std::all_of(chain.begin() + 1, chain.end(), [&](const Certificate& other) {
                   return SSL_CTX_add1_chain_cert(&context, other.x509.get());
               });
    });
}

// The library creates its tables at the first request. The thread sanitizer doesn't see the lock around this,
// so send a request before other threads do.
void AnswerFirstRequest() {
    httplib::Server server;
    const int port = server.bind_to_any_port("127.0.0.1");
    std::thread listener([&] { server.listen_after_bind(); });
    while (!server.is_running()) std::this_thread::yield();
    // The answer doesn't matter, and without handlers it is a 404.
    httplib::Client("127.0.0.1", port).Get("/");
    server.stop();
    listener.join();
}

void Send(const LoopbackServer::Reply& reply, httplib::Response& out) {
    out.status = reply.status;
    for (const auto& [name, value] : reply.headers) out.set_header(name, value);
    if (!reply.stream) return out.set_content(reply.body, reply.contentType);
    // The library calls the provider after the handler has returned, when `reply` is gone, so the
    // lambda owns a copy of `stream`.
    out.set_content_provider(
        reply.length, reply.contentType,
        [stream = reply.stream](std::size_t offset, std::size_t left, httplib::DataSink& sink) {
            const std::string piece = stream(offset);
            // Never sends more than `length` in total. With a length of 10 and pieces of 6 bytes,
            // the second call has offset 6 and 4 bytes left, and sends only 4. Returning false for
            // an empty piece makes the library give up the connection.
            return !piece.empty() && sink.write(piece.data(), std::min(piece.size(), left));
        });
}

}  // namespace

struct LoopbackServer::State {
    // `reader` is null for requests other than POST, whose body then stays empty.
    void Answer(const httplib::Request& in, httplib::Response& out, const httplib::ContentReader* reader) {
        Request request{in.method, in.path, in.target};
        for (const auto& [name, value] : in.headers)
            request.headers[std::string(tuva::text::ToLowerAscii(name))] = value;
        if (reader)
            (*reader)([&](const char* bytes, std::size_t size) {
                // The subtraction can't wrap, because the body never grows beyond the limit. With
                // 100 bytes of room, a piece of 300 adds 100 to the body and 300 to `bodySize`;
                // later pieces add nothing to the body.
                request.body.append(bytes, std::min(size, kMostBodyKept - request.body.size()));
                request.bodySize += size;
                return true;
            });
        std::unique_lock lock(mutex);
        // Recorded before the handler runs, so a test sees a request whose reply is still blocked.
        requests.push_back(request);
        // Copied so that it can run without the lock: a handler may call Hold, On or requests,
        // which lock the mutex themselves. "*" exists because the constructor adds it before the
        // server listens.
        const Handler handler = handlers.at(handlers.contains(request.path) ? request.path : "*");
        lock.unlock();
        Send(handler(request), out);
    }

    std::unique_ptr<httplib::Server> server;
    std::string name;
    // `port` belongs to the origin, `loopbackPort` is where the server really listens.
    std::uint16_t port = 0, loopbackPort = 0;
    std::thread listener;

    std::mutex mutex;  // guards the rest
    std::condition_variable changed;
    std::map<std::string, Handler> handlers;
    std::vector<Request> requests;
    // `held` counts the replies blocked since the last Release. `releases` numbers the calls of
    // Release, so that a blocked reply recognizes its own.
    int held = 0, releases = 0;
    bool over = false;
};

LoopbackServer::LoopbackServer(const std::string& origin) : LoopbackServer(origin, TrustedChainFor(origin)) {}

LoopbackServer::LoopbackServer(const std::string& origin, const std::vector<Certificate>& chain)
    : state_(std::make_unique<State>()) {
    // Runs once per process, and before this server has threads.
    [[maybe_unused]] static const bool isReady = (AnswerFirstRequest(), true);
    State& state = *state_;
    const auto parts = tuva::network::SplitUrl(origin);
    state.name = parts.host;
    state.port = !parts.port.empty()       ? std::stoi(std::string(parts.port))
                 : parts.scheme == "https" ? 443
                                           : 80;
    On("*", {.status = 404});

    state.server = MakeServer(chain);
    httplib::Server& server = *state.server;
    server.set_keep_alive_max_count(1)
        .set_keep_alive_timeout(kPatience.count())
        .set_read_timeout(kPatience)
        .set_write_timeout(kPatience);
    // The library's default options would let two servers share a port.
    server.set_socket_options([](socket_t) {}).set_tcp_nodelay(true);
    // Answers before the library's routing, so methods such as CONNECT and whole URLs as paths
    // need no routes. POST goes on to the route below, which provides a reader for the body.
    server.set_pre_routing_handler([&state](const httplib::Request& in, httplib::Response& out) {
        if (in.method == "POST") return httplib::Server::HandlerResponse::Unhandled;
        state.Answer(in, out, nullptr);
        return httplib::Server::HandlerResponse::Handled;
    });
    server.Post(".*", [&state](const httplib::Request& in, httplib::Response& out,
                               const httplib::ContentReader& reader) { state.Answer(in, out, &reader); });
    const int port = server.bind_to_any_port("127.0.0.1");
    // The server is invalid if its certificates were refused, and the port is negative if binding
    // failed.
    tuva::Check(server.is_valid() && port > 0);
    state.loopbackPort = port;
    state.listener = std::thread([&server] { server.listen_after_bind(); });
    while (!server.is_running()) std::this_thread::yield();  // can't be stopped earlier
    // Comes last, so that a routed connection finds a listening server.
    winapi::Machine::Current().network().SetRoute(state.name, state.port, state.loopbackPort);
}

LoopbackServer::~LoopbackServer() {
    // Remove the route first, because another program may get the port.
    winapi::Network& network = winapi::Machine::Current().network();
    network.SetRoute(state_->name, state_->port, 0);
    {
        std::scoped_lock lock(state_->mutex);
        // Set under the lock, so that a reply can't miss it between its check and its wait.
        // Blocked replies must end before the join, which waits for the threads that run them.
        state_->over = true;
    }
    state_->changed.notify_all();
    state_->server->stop();
    state_->listener.join();
}

void LoopbackServer::On(const std::string& path, Handler handler) {
    std::scoped_lock lock(state_->mutex);
    state_->handlers[path] = std::move(handler);
}

void LoopbackServer::On(const std::string& path, Reply reply) {
    On(path, [reply = std::move(reply)](const Request&) { return reply; });
}

void LoopbackServer::Hold() {
    State& state = *state_;
    std::unique_lock lock(state.mutex);
    ++state.held;
    state.changed.notify_all();
    // Remembers the number of releases at the start. If it is 2, the reply goes on at 3, and one
    // blocked after that waits for 4. Waiting for `held` to be 0 could miss a release, because a
    // new reply may raise it again first.
    state.changed.wait(lock, [&, before = state.releases] { return state.over || state.releases != before; });
}

void LoopbackServer::AwaitHeld() {
    std::unique_lock lock(state_->mutex);
    // Returns at once if a reply is blocked already, and throws after the time limit.
    tuva::Check(state_->changed.wait_for(lock, kPatience, [&] { return state_->held > 0; }));
}

void LoopbackServer::Release() {
    std::scoped_lock lock(state_->mutex);
    // Reset here and not by the waking threads, so that an AwaitHeld right after this waits for a
    // new reply.
    state_->held = 0;
    ++state_->releases;
    state_->changed.notify_all();
}

std::vector<LoopbackServer::Request> LoopbackServer::requests() const {
    std::scoped_lock lock(state_->mutex);
    return state_->requests;
}

std::uint16_t LoopbackServer::port() const {
    // Needs no lock, because it doesn't change after construction.
    return state_->loopbackPort;
}

}  // namespace vesp
