// What the reputation network says of Wi-Fi networks: host.Get<ZephWifiReputation>().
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

    // Outlives a restart. Of a network without one there is no verdict.
    void SetAnswer(std::string_view ssid, const tuva::WiFiNetworkReputationResponse& answer);
    // Requests that are made meanwhile end only when they are cancelled.
    void SetSilent(bool silent);
    std::optional<tuva::WiFiNetworkReputationRequest> lastRequest() const;  // that was sent

    // Also those that are still to come: nobody's wait holds up the stop.
    void CancelAll();

    tuva::result_t SendRequest(const tuva::WiFiNetworkReputationRequest& request, std::uint32_t options,
                               tuva::IZephWifiReputationCallback* callback,
                               tuva::InterfacePtr<tuva::IZephOperation>& operation) override;

private:
    struct Answers;
    class Operation;

    ZephClient& client_;
    Answers& answers_;  // its lock guards the members below the pool too
    tuva::InterfacePtr<tuva::IThreadPool> pool_;
    std::optional<tuva::WiFiNetworkReputationRequest> lastRequest_;
    std::vector<tuva::InterfacePtr<Operation>> unanswered_;
    bool silent_ = false;
    bool closed_ = false;
};

}  // namespace host
