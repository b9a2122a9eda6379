// Keeps the list of protection features that the provider offers inside its tunnel.
#include "bl/core/logic.h"
#include "bl/vpn/facade.h"
#include "bl/vpn/protection_features.h"
#include "bl/vpn/vpn_connection.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using vpn_client_facade::IFeaturesRequester;
using vpn_client_facade::IFeaturesRequesterEvents;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IProtectionFeaturesProviderEvents>>;

// `GetFeatures` answers from the stored list and also requests a new one. The answer comes in
// `OnFeaturesReceived`, which stores it and tells subscribers only if it differs.
class ProtectionFeaturesProvider final
    : public Logic<ProtectionFeaturesProvider, WithPipeline, Uses<IFeaturesRequester>,
                   Publishes<IProtectionFeaturesProvider, Subscribers>,
                   Follows<IVpnConnectionEvents, IFeaturesRequesterEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0xE4808211};
    static constexpr char kName[] = "ProtectionFeaturesProvider";

    using Logic::Logic;

    // Until a first list has arrived, this returns `sFalse` and leaves `features` alone.
    result_t GetFeatures(ProtectionFeatures& features) override {
        const result_t result = Guarded([&] {
            std::scoped_lock lock(generalLock_);
            if (!known_) return tuva::sFalse;
            features = *known_;
            return tuva::sOk;
        });
        // Runs after the lock is released and can't affect `result`. The caller gets the stored
        // list now, and a different one follows as an event.
        AskServers();
        return result;
    }

    result_t OnFeaturesReceived(const vpn_client_facade::Features& names) override {
        return Guarded([&] {
            const ProtectionFeatures features = FindProtectionFeatures(names);
            std::scoped_lock lock(generalLock_);
            // Stores the new list and compares it with the old one in one step. The first list
            // always differs from an empty optional, so it's published even if it has no features.
            if (std::exchange(known_, features) == features) return tuva::sOk;
            // Queued under the lock, so events go out in the order in which the lists were stored.
            // The task has its own copy and needs no lock.
            return PushSequentialTask([this, features] {
                Subscribers::Fire(&IProtectionFeaturesProviderEvents::OnProtectionFeaturesChanged, features);
            });
        });
    }

    result_t OnConnectionStateChanged(ConnectionState, const ConnectionInfo& now) override {
        if (now.stateReason == ConnectionStateReason::FeatureNotFound) AskServers();
        return tuva::sOk;
    }

private:
    // A failed request is traced and otherwise ignored, so the stored list stays in use.
    void AskServers() {
        std::ignore = TraceFailure(tracer(), Guarded([&] { return Get<IFeaturesRequester>().GetFeatures(); }),
                                   "Get<vpn_client_facade::IFeaturesRequester>()->GetFeatures()");
    }

    // No value means that no answer has come yet. An empty list means that an answer named no
    // known feature.
    std::optional<ProtectionFeatures> known_;  // guarded by `generalLock_`
};

}  // namespace

extern const LogicRegistryRecord kProtectionFeaturesProvider =
    LogicRegistryRecord::Of<ProtectionFeaturesProvider>();

}  // namespace bl::vpn
