/*
 * Decides which proxy a connection to a target goes through, and checks logins for proxies. The
 * settings choose a manual server, the system's proxy or none, and a login that worked earlier for
 * the same target host and proxy is then added to the answer. Settings, cached system proxy and
 * remembered logins share one mutex. New settings drop both caches, while `Invalidate` drops only
 * the system proxy, so that the next lookup asks for it again.
 */
#include "proxy_services.h"

#include "bl/product/password_crypt.h"
#include "host/process/host.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/url.h"

namespace host::network {
namespace {

using tuva::result_t;

// Returns the host of a URL or of "host:port", in lowercase.
tuva::string8_t HostOf(std::u16string_view target) try {
    return tuva::text::ToLowerAscii(tuva::network::SplitUrl(tuva::text::Utf16ToUtf8(target)).host);
} catch (const tuva::network::UrlSyntaxError&) {
    throw tuva::InvalidArgumentException();
}

// True for the machine itself, and for names without a dot.
bool IsLocal(std::string_view host) {
    // A bracketed IPv6 address contains no dot, so the test below would take it for a local name.
    if (host.starts_with('[')) return host == "[::1]";
    return host.find('.') == host.npos ||
           (host.starts_with("127.") && host.find_first_not_of("0123456789.") == host.npos);
}

}  // namespace

ProxyDetector::ProxyDetector(Host& host) : proxies_(host.world.Get<Proxies>()) {}

result_t ProxyDetector::GetProxies(std::u16string_view target, ProxyType, std::uint32_t,
                                   tuva::vector_t<ProxyServer>& servers) {
    return tuva::Guarded(nullptr, [&] {
        // Cleared before the target is parsed, so a bad target leaves no old servers behind.
        servers.clear();
        const tuva::string8_t host = HostOf(target);
        std::scoped_lock lock(mutex_);
        std::optional<ProxyServer> server = FindServer();
        // An empty list with a successful result means a direct connection.
        if (!server || (IsLocal(host) && !settings_.useProxyForLocalAddresses)) return;
        // The port is part of the key, so two proxies on one machine keep separate logins. A
        // remembered login replaces the one from the settings.
        const auto known = succeeded_.find({host, NameOf({server->address, server->port})});
        if (known != succeeded_.end()) server->proxyAuth = known->second;
        servers.push_back(std::move(*server));
    });
}

// The caller must hold `mutex_`, because this reads the settings and fills the cache.
std::optional<ProxyServer> ProxyDetector::FindServer() {
    if (settings_.mode == ProxyMode::Manual && !settings_.manualServer.address.empty())
        return settings_.manualServer;
    // Manual mode with an empty address ends here too, and means no proxy.
    if (settings_.mode != ProxyMode::System) return std::nullopt;
    // The outer optional tells whether the system was asked, the inner one whether it has a proxy.
    // So the answer "no proxy" is cached as well.
    if (!systemProxy_) systemProxy_.emplace(proxies_.systemProxy());
    const std::optional<Proxies::Address>& proxy = *systemProxy_;
    return proxy ? std::optional(ProxyServer{proxy->host, proxy->port}) : std::nullopt;
}

result_t ProxyDetector::StoreSucceedProxyAuth(const ProxyTarget& target, const ProxyServer& server) {
    return tuva::Guarded(nullptr, [&] {
        std::scoped_lock lock(mutex_);
        succeeded_[{HostOf(target.host), NameOf({server.address, server.port})}] = server.proxyAuth;
    });
}

// Forgets earlier logins, which would replace the one just entered.
result_t ProxyDetector::ApplySettings(const ProxySettingsProviderSettings& settings) {
    return tuva::Guarded(nullptr, [&] {
        std::scoped_lock lock(mutex_);
        settings_ = settings;
        systemProxy_.reset();
        succeeded_.clear();
    });
}

result_t ProxyDetector::Invalidate() {
    std::scoped_lock lock(mutex_);
    systemProxy_.reset();
    return tuva::sOk;
}

ProxyCredentialsChecker::ProxyCredentialsChecker(Host& host)
    : locator_(*host.locator), proxies_(host.world.Get<Proxies>()) {}

result_t ProxyCredentialsChecker::CheckCredentials(const ProxyTarget& proxy,
                                                   const ProxyCredentials& credentials,
                                                   CredentialsVerdict& verdict) {
    return tuva::Guarded(nullptr, [&] {
        tuva::string16_t password;
        // Declared before the password is decrypted, so that it also covers an exit by exception.
        const tuva::WipeAtEnd wipe(password);
        tuva::Check(
            tuva::Get<product_platform::IPasswordCrypt>(locator_)->Unprotect(credentials.password, password));
        // A rejected login is reported in `verdict`; the result code is for failures of the check
        // itself.
        verdict = proxies_.Check(proxy, credentials.userName, password);
    });
}

}  // namespace host::network
