// Sends one request to one server.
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
    std::vector<std::string> headers;  // "Name: value" or "Name;"
    tuva::InterfacePtr<tuva::IIO> body, target;
    tuva::InterfacePtr<IServerCertificateVerifier> verifier;
    std::uint32_t connectTimeoutMs = 0;
    Waiter::Uptime deadline = Waiter::kNever;
};

// The real endpoint of the connection.
struct Way {
    std::uint16_t loopbackPort = 0;
    bool isProxy = false;
    tuva::sensitive_string16_t user, password;  // for the proxy
};

struct Answer {
    HttpResponse response;
    // If either is set, nothing was written to the target.
    std::string redirection;
    bool proxyDemandsLogin = false;
};

// Throws on failure.
Answer Exchange(const Step& step, const Way& way, const Waiter& waiter, Counters& counters);

}  // namespace host::http
