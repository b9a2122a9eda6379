// One request to one server, and its answer.
#pragma once

#include "tuva/host/http.h"
#include "tuva/sensitive.h"
#include "url.h"
#include "waiter.h"

namespace host::http {

using namespace network_services;

struct Counters {
    std::atomic<std::uint64_t> uploadTotal = 0, uploaded = 0, downloadTotal = 0, downloaded = 0;
};

struct Step {
    Url url;
    HttpMethod method = HttpMethod::Get;
    std::vector<std::string> headers;  // "Name: value"
    tuva::InterfacePtr<tuva::IIO> body, target;
    tuva::InterfacePtr<IServerCertificateVerifier> verifier;
    std::uint32_t connectTimeoutMs = 0;
    Waiter::Uptime deadline = Waiter::kNever;
};

// Where the connection really goes.
struct Way {
    std::uint16_t loopbackPort = 0;
    bool isProxy = false;
    tuva::sensitive_string16_t user, password;  // for the proxy
};

struct Answer {
    HttpResponse response;
    // With these two the target has got nothing.
    std::string redirection;
    bool proxyDemandsLogin = false;
};

// Throws what has gone wrong, as a result code.
Answer Exchange(const Step& step, const Way& way, const Waiter& waiter, Counters& counters);

}  // namespace host::http
