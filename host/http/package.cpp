#include "host/process/package.h"

#include <openssl/pem.h>

#include "fetch.h"
#include "host/process/host.h"
#include "host/process/require.h"
#include "host/process/settings.h"
#include "http_stack.h"
#include "winapi/machine/certificates.h"
#include "winapi/machine/network.h"

namespace host::http {
namespace {

std::uint16_t PortOf(std::string_view text) {
    const std::uint32_t port = OptionNumber(text);
    Require(port > 0 && port <= 0xFFFF, "expected a port from 1 to 65535");
    return port;
}

void AddRoute(Host&, std::string_view value) {
    const std::size_t blank = value.find(' '), colon = value.rfind(':', blank);
    Require(blank != value.npos && colon != value.npos && colon > 0, "expected NAME:PORT LOOPBACKPORT");
    winapi::Machine::Current().network().SetRoute(value.substr(0, colon),
                                                  PortOf(value.substr(colon + 1, blank - colon - 1)),
                                                  PortOf(value.substr(blank + 1)));
}

void AddTrustedRoots(Host& host, std::string_view path) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> file(
        BIO_new_file((host.settingsFolder / path).c_str(), "r"), BIO_free);
    Require(file != nullptr, "this file can't be read");
    int roots = 0;
    unsigned char* der = nullptr;
    for (long size = 0;
         PEM_bytes_read_bio(&der, &size, nullptr, PEM_STRING_X509, file.get(), nullptr, nullptr); ++roots) {
        const std::shared_ptr<void> owner(der, [](void* bytes) { OPENSSL_free(bytes); });
        winapi::AddRootCertificate({der, static_cast<std::size_t>(size)});
    }
    Require(roots > 0, "this file contains no PEM certificate");
}

constexpr Option kOptions[] = {
    {"Route", "NAME:PORT LOOPBACKPORT",
     "Send requests for this server to a port of 127.0.0.1; may be repeated", AddRoute},
    {"TrustedRoot", "FILE", "Trust the certificates in this PEM file; may be repeated", AddTrustedRoots},
};

constexpr Command kCommands[] = {
    {"fetch", "URL", "Download a URL, and show its status and size", Fetch,
     "Requests never reach the Internet. To provide a server, use Route and TrustedRoot in host.ini (see "
     "--help)."},
    {"favicon", "URL", "Download the icon of a site, as the product would", FetchIcon},
};

}  // namespace

extern const Package kPackage{
    .serve = [](Host& host) { host.Serve<HttpStack>(); },
    .options = kOptions,
    .beforeStop = [](Host& host) { host.Get<HttpStack>().Close(); },
    .settle =
        [](Host& host, Deadline deadline) {
            return AwaitFetches(host, deadline) && host.Get<HttpStack>().AwaitExpected(deadline);
        },
    .subject = "Network",
    .commands = kCommands,
};

}  // namespace host::http
