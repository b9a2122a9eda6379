// The reputation network's client, whose answers are set by tests and the console: host.Get<ZephClient>().
#pragma once

#include <map>
#include <mutex>

#include "bl/statistics/additional_info.h"
#include "tuva/event_list.h"
#include "tuva/host/reputation_network.h"
#include "tuva/host/threads.h"
#include "tuva/service_locator.h"

namespace host {

class Host;

class ZephClient final
    : public tuva::Implements<tuva::IZephStatusProvider, tuva::ICertificateReputationService,
                              tuva::IZephSegmentQuery, tuva::IZephNetworkNotification,
                              tuva::EventSource<tuva::ISubscriptionTo<tuva::IZephSegmentEvents>>> {
public:
    explicit ZephClient(Host& host);

    // Makes the product cache the IDs of user and machine, which it returns during a migration. Otherwise, it
    // returns the current IDs.
    void Start(tuva::ZephClientSettings settings);
    void Stop();

    // Kept across restarts. Subscribers are notified on a thread of the client.
    void SetAvailable(bool available);
    void SetSegment(const tuva::ZephSegment& segment);
    void SetReputation(std::string_view host, std::span<const std::uint8_t> certificate,
                       tuva::CertificateReputation reputation);

    // Returns whether the user has accepted the agreement. Otherwise, the network counts as unavailable.
    bool IsAllowed() const;

    // Records how the product has used the client since the start.
    struct Log {
        tuva::ZephClientSettings settings;
        bool backgroundActivity = true;
        int networkChanges = 0;
        int requests = 0;
        std::map<tuva::SerId, tuva::vector_t<std::uint8_t>> additionalInfo;  // sent with the last request
    };
    Log log() const;

    tuva::result_t Subscribe(tuva::IObject* sink) override;
    tuva::result_t Unsubscribe(tuva::IObject* sink) override;
    tuva::result_t SetBackgroundActivity(bool allowed) override;
    tuva::result_t CheckById(std::string_view host, std::string_view ip, std::uint16_t port,
                             const tuva::CertificateId& id, tuva::CertificateReputation& answer) override;
    tuva::result_t CheckByRawData(std::string_view host, std::string_view ip, std::uint16_t port,
                                  const tuva::vector_t<tuva::vector_t<std::uint8_t>>& chain,
                                  tuva::CertificateReputation& answer) override;
    std::uint32_t GetStatus() override;
    tuva::result_t GetSegment(tuva::ZephSegment& segment) override;
    tuva::result_t OnNetworkSettingsChanged() override;

private:
    struct Network;

    tuva::result_t Ask(std::string_view host, const tuva::CertificateId& id, std::uint32_t codeOfUnknown,
                       tuva::CertificateReputation& answer);
    void Tell(std::function<void()> tell);

    tuva::IServiceLocator& locator_;
    Network& network_;  // its mutex also guards `log_`
    Log log_;
    tuva::InterfacePtr<product_platform::IZephAdditionalInfoCache> additionalInfoCache_;
    tuva::PlainEventList<tuva::IZephAvailabilityEvents> availabilitySinks_;
    tuva::PlainEventList<tuva::IZephPingEvents> pingSinks_;
    tuva::InterfacePtr<tuva::IThreadPool> pool_;
};

}  // namespace host
