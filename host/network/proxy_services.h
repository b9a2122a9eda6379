// Get these from the locator: the first lookup starts the detector with the module's settings.
#pragma once

#include "host/network/proxies.h"
#include "tuva/service_locator.h"

namespace host {

class Host;

namespace network {

using namespace network_services;

class ProxyDetector final
    : public tuva::Implements<IProxyDetector, IProxyDetectorSettings, IProxyDetectorCache> {
public:
    explicit ProxyDetector(Host& host);

    tuva::result_t GetProxies(std::u16string_view target, ProxyType, std::uint32_t,
                              tuva::vector_t<ProxyServer>& servers) override;
    tuva::result_t StoreSucceedProxyAuth(const ProxyTarget& target, const ProxyServer& server) override;
    tuva::result_t ApplySettings(const ProxySettingsProviderSettings& settings) override;
    tuva::result_t Invalidate() override;

private:
    std::optional<ProxyServer> FindServer();

    const Proxies& proxies_;
    std::mutex mutex_;  // guards the rest
    ProxySettingsProviderSettings settings_;
    std::optional<std::optional<Proxies::Address>> systemProxy_;  // cached; empty until it is needed
    std::map<std::pair<tuva::string8_t, tuva::string16_t>, ProxyAuth> succeeded_;  // by target host and proxy
};

class ProxyCredentialsChecker final : public tuva::Implements<IProxyCredentialsChecker> {
public:
    explicit ProxyCredentialsChecker(Host& host);

    tuva::result_t CheckCredentials(const ProxyTarget& proxy, const ProxyCredentials& credentials,
                                    CredentialsVerdict& verdict) override;

private:
    tuva::IServiceLocator& locator_;
    const Proxies& proxies_;
};

}  // namespace network
}  // namespace host
