#include "protection_notifications.h"

#include "bl/vpn/optimal_location.h"
#include "bl/vpn_features/balloon_utilities.h"
#include "bl/vpn_features/connection_balloons.h"
#include "bl/wifi/printable_name.h"
#include "bl/wifi/protection_balloons.h"
#include "tuva/exception.h"

namespace bl::wifi {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::InterfacePtr;
using tuva::result_t;

constexpr std::uint32_t kDisplayType = 1;
constexpr char16_t kResolverName[] = u"InsecureWiFiRequestResolver";

class WiFiProtectionNotifications final : public tuva::Implements<IWiFiProtectionNotifications> {
public:
    explicit WiFiProtectionNotifications(tuva::IServiceLocator& locator)
        : locator_(&locator), tracer_(MakeComponentTracer(locator, "[vpn.wifi_protection.notifications]")) {}

    void NotifyInsecureNetworkConnected(Name ssid) override {
        TUVA_TRACE(tracer_.get(), 700)
            << "Notify insecure Wi-Fi network [" << PrintableName(ssid) << "] connected";
        Publish(eNtfInsecureNetwork, InsecureNetworkParams{.ssid = ssid}, kInsecureWiFiTag);
    }

    void NotifyVpnConnectedOnInsecureWiFi(Name ssid, const tuva::string8_t& location) override {
        TUVA_TRACE(tracer_.get(), 700)
            << "Notify VPN connected on insecure Wi-Fi via [" << GetLocationName(location) << "]";
        Publish(eNtfVpnOnInsecureWiFi, VpnOnInsecureWiFiParams{ssid, location}, kVpnConnectionTag);
    }

    void NotifyVpnConnectedOnUserDefinedWiFi(Name ssid, const tuva::string8_t& location) override {
        TUVA_TRACE(tracer_.get(), 700)
            << "Notify VPN connected on user defined Wi-Fi via [" << GetLocationName(location) << "]";
        Publish(eNtfVpnOnUserDefinedWiFi, VpnOnUserDefinedWiFiParams{ssid, location}, kVpnConnectionTag);
    }

    void NotifyImpossibleVpnConnection(Name ssid) override {
        TUVA_TRACE(tracer_.get(), 700) << "Notify impossible vpn connection";
        Publish(eNtfImpossibleVpnConnection, ImpossibleVpnConnectionParams{ssid}, kVpnConnectionTag);
    }

private:
    void Publish(std::uint32_t id, const auto& params, std::string_view tag) {
        tuva::Check(PushUserActivityBalloon(*locator_, id, tuva::any_struct_t(params), tag, kDisplayType));
    }

    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITracer> tracer_;
};

class RequestCompleteCallback final : public tuva::Implements<IActionRequestCallback> {
public:
    RequestCompleteCallback(IInsecureWiFiRequestCallback* callback, InsecureWiFiDecision question,
                            NetworkAction action)
        : payload(question), callback_(callback), question_(std::move(question)), action_(std::move(action)) {
        tuva::Check(callback != nullptr);
    }

    // Another process wrote the answer, so take only the user's choices from it, not the network.
    result_t OnRequestCompleted(result_t result, const tuva::any_struct_t&) override {
        const auto& answer = tuva::Cast<InsecureWiFiDecision>(payload);
        return callback_->OnRequestCompleted(
            result, {question_.ssid, answer.userChoice, question_.reason, answer.remember}, action_);
    }

    tuva::any_struct_t payload;

private:
    const InterfacePtr<IInsecureWiFiRequestCallback> callback_;
    const InsecureWiFiDecision question_;
    const NetworkAction action_;
};

class InsecureWiFiRequestResolver final : public tuva::Implements<IInsecureWiFiRequestResolver> {
public:
    explicit InsecureWiFiRequestResolver(tuva::IServiceLocator& locator)
        : locator_(&locator),
          tracer_(MakeComponentTracer(locator, "[vpn.wifi_protection.request_resolver]")) {}

    result_t SuggestVpnConnection(const WirelessNetworkInfo& network, const NetworkAction& action,
                                  IInsecureWiFiRequestCallback* callback,
                                  InterfacePtr<IActionRequest>& handle) override {
        tuva::Check(action.reason.has_value());
        TUVA_TRACE(tracer_.get(), 700) << "Suggest VPN connection for insecure(" << GetName(*action.reason)
                                       << ") Wi-Fi network (" << PrintableName(network.ssid) << ")";
        const InsecureWiFiDecision question{.ssid = network.ssid,
                                            .reason = static_cast<std::uint32_t>(*action.reason)};
        const auto request = tuva::Make<RequestCompleteCallback>(callback, question, action);

        InterfacePtr<IModernAlertsSink> queue;
        tuva::Check(tuva::GetInterfaceNoThrow(*locator_, queue));
        const result_t result =
            queue->ResolveAsync({kResolverName, kResolverName}, request->payload, request.get(), handle);
        TUVA_TRACE(tracer_.get(), 700)
            << "Async request " << (Succeeded(result) ? "successfully" : "can't be")
            << " charged: rc = " << result;
        return result;
    }

private:
    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace

InterfacePtr<IWiFiProtectionNotifications> MakeWiFiProtectionNotifications(tuva::IServiceLocator& locator) {
    return tuva::Make<WiFiProtectionNotifications>(locator);
}

InterfacePtr<IInsecureWiFiRequestResolver> MakeInsecureWiFiRequestResolver(tuva::IServiceLocator& locator) {
    return tuva::Make<InsecureWiFiRequestResolver>(locator);
}

}  // namespace bl::wifi
