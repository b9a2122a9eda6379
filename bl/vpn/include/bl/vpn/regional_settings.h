// VPN providers that are offered for the product's locale.
#pragma once

#include "tuva/host/async_controller.h"
#include "tuva/host/vpn_service.h"
#include "tuva/structure.h"

namespace vesp {

struct ProviderRegionalSettings {
    vpn_client_facade::VpnProvider provider{};
    bool flag = false;  // sent by the servers; unused
    bool isSalesEnabled = false;
    TUVA_RECORD(ProviderRegionalSettings, 0x2909792F, provider, flag, isSalesEnabled)
};

struct RegionalSettings {
    std::optional<vpn_client_facade::VpnProvider> promoteVpnProvider;
    tuva::vector_t<ProviderRegionalSettings> vpnProviderSettings;
    TUVA_RECORD(RegionalSettings, 0x2909792E, promoteVpnProvider, vpnProviderSettings)
};

struct IVpnProviderRegionalSettingsCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD53C2053};
    // `settings` is the last answer or the defaults if the servers fail, and empty if the product stops.
    virtual tuva::result_t OnRegionalSettingsReceived(const RegionalSettings& settings) = 0;
};

struct IVpnProviderRegionalSettingsRequester : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA6564889};
    // Calls the callback once, on a pool thread, unless the caller or the product's stop cancels the request.
    // Returns 0x80000046 if `callback` is null or `controller` isn't.
    virtual tuva::result_t PerformRequest(IVpnProviderRegionalSettingsCallback* callback,
                                          tuva::InterfacePtr<tuva::IAsyncController>& controller) = 0;
};

struct IVpnProviderRegionalSettingsCacheInvalidator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x141DA43C};
    // Makes the next request ask the servers again.
    virtual tuva::result_t InvalidateCache() = 0;
};

}  // namespace vesp
