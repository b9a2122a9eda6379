// The reputation network's verdicts on Wi-Fi networks: host.Get<ZephWifiReputation>().
#pragma once

#include <mutex>
#include <optional>

#include "tuva/host/threads.h"
#include "tuva/host/wifi_reputation.h"

namespace host {

class Host;
class ZephClient;

class ZephWifiReputation final : public tuva::Implements<tuva::IZephWifiReputation> {
public:
    explicit ZephWifiReputation(Host& host);
    ~ZephWifiReputation() override;

    // Kept across restarts. Networks without an answer get no verdict.
    void SetAnswer(std::string_view ssid, const tuva::WiFiNetworkReputationResponse& answer);
    // Requests made while it is silent end only when they are canceled.
    void SetSilent(bool silent);
    std::optional<tuva::WiFiNetworkReputationRequest> lastRequest() const;  // empty if none was sent

    // Cancels all current and future requests, so that none delays the stop.
    void CancelAll();

    tuva::result_t SendRequest(const tuva::WiFiNetworkReputationRequest& request, std::uint32_t options,
                               tuva::IZephWifiReputationCallback* callback,
                               tuva::InterfacePtr<tuva::IZephOperation>& operation) override;

private:
    struct Answers;
    class Operation;

    ZephClient& client_;
    Answers& answers_;  // its mutex also guards the members below `pool_`
    tuva::InterfacePtr<tuva::IThreadPool> pool_;
    std::optional<tuva::WiFiNetworkReputationRequest> lastRequest_;
    std::vector<tuva::InterfacePtr<Operation>> unanswered_;
    bool silent_ = false;
    bool closed_ = false;
};

}  // namespace host
