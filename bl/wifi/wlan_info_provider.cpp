// Keeps a table of connected Wi-Fi networks with their ratings, and reports its changes.
//
// Only the pipeline changes the table. A rating can wait several seconds for the reputation network, so
// `generalLock_` is never held during one.
#include <map>

#include "bl/agreements/acceptance_events.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/wifi/printable_name.h"
#include "bl/wifi/wlan_access_limitation.h"
#include "tuva/expect.h"
#include "tuva/hex.h"
#include "tuva/host/power.h"
#include "tuva/host/reputation_network.h"
#include "wlan_categorizer.h"

namespace bl::wifi {
namespace {

using namespace product_platform;
using namespace network_services;
using licensing::agreements::IAcceptanceFactChangedEvent;
using tuva::IZephAvailabilityEvents;
using tuva::result_t;
using Subscribers = tuva::EventSource<IWirelessInfoEventsSubscription>;

struct StoredWirelessNetwork {
    WirelessNetworkInfo info;
    WlanConnectionInfo connection;  // the latest one reported by the host
};

bool IsConnected(const WlanConnectionInfo& connection) {
    return connection.flags & WlanConnectionInfo::kConnected;
}

// Text for traces.
tuva::string8_t Bssid(const WirelessNetworkInfo& network) {
    return " bssid=[" + tuva::ToLowerHexString(network.bssid) + "]";
}
std::string Types(const NetworkReputation& reputation) {
    return std::string(" securingType:")
        .append(GetName(reputation.securingType))
        .append(" networkType:")
        .append(GetName(reputation.networkType));
}

// The reputation network's client calls `QueryInterface` on its sinks, which a logic's own sinks don't
// support.
class StatusSink final : public tuva::Implements<IZephAvailabilityEvents> {
public:
    explicit StatusSink(IZephAvailabilityEvents* logic) : logic_(logic) {}
    result_t OnAvailableStateChanged(bool available) override {
        return logic_->OnAvailableStateChanged(available);
    }

private:
    const tuva::InterfacePtr<IZephAvailabilityEvents> logic_;
};

class WlanInfoProvider final
    : public Logic<WlanInfoProvider, WithPipeline, Uses<INetworkCategoryProvider, IWlanInfoProvider>,
                   Publishes<IWirelessInfo, Subscribers>, CreatedBy<IStartupDelayedEvent>,
                   Listens<IWlanConnectionEvents, INetworkCategoryEvents, IZephAvailabilityEvents,
                           tuva::IZephPingEvents, tuva::ISystemPowerEvents, IAcceptanceFactChangedEvent,
                           IWlanAccessLimitationEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x9F26A4EB};
    static constexpr char kName[] = "wireless_info";

    explicit WlanInfoProvider(Context context) : Logic(std::move(context)) {
        std::ignore = Logic::Subscribe<IAcceptanceFactChangedEvent>();
    }

    result_t GetConnectedNetworks(tuva::vector_t<WirelessNetworkInfo>& networks) override {
        return Guarded([&] {
            tuva::vector_t<WirelessNetworkInfo> all;
            std::scoped_lock lock(generalLock_);
            all.reserve(networks_.size());
            for (const auto& [ssid, network] : networks_) all.push_back(network.info);
            networks.swap(all);
        });
    }

    // --- Events

    result_t OnStartupDelayed() override {
        return Push([this] {
            Initialize();
            TUVA_TRACE(tracer(), 700) << "Notification about provider initialized";
            Subscribers::Fire(&IWirelessInfoEvents::OnProviderInitialized);
            Enumerate();
        });
    }

    result_t OnConnectionChanged(const WlanConnectionInfo& connection) override {
        TUVA_TRACE(tracer(), 700) << "Network connection changed: adapter="
                                  << FormatAdapterId(connection.adapterId) << " ssid=["
                                  << PrintableName(GetSsidText(connection)) << "] status - "
                                  << (IsConnected(connection) ? "Connected" : "Disconnected");
        return Push([this, connection] {
            if (!IsConnected(connection) || !IsAccessLimited()) return Handle(connection);
            TUVA_TRACE(tracer(), 700) << "Ignore adapter connected.";
        });
    }

    result_t OnCategoryChanged(const NetworkCategoryChange& change) override {
        const tuva::string8_t adapter = FormatAdapterId(change.adapterId);
        TUVA_TRACE(tracer(), 700) << "Network category changed: adapter=" << adapter << " category = ["
                                  << change.category << "]";
        return Push([this, adapter] {
            for (auto& [ssid, network] : CopyTable())
                if (network.info.adapterId == adapter) return CheckReputation(network);
        });
    }

    result_t OnAvailableStateChanged(bool available) override {
        TUVA_TRACE(tracer(), 700) << "Zeph available state changed: new state = " << (available ? "" : "not")
                                  << " available";
        return available ? Push([this] { CheckAllReputations(); }) : tuva::sOk;
    }

    result_t OnPingFinished(bool online) override {
        TUVA_TRACE(tracer(), 700) << "Zeph ping finished. Zeph is " << (online ? "online" : "offline");
        if (!online) return tuva::sOk;
        if (IsSubscribed<tuva::IZephPingEvents>()) std::ignore = Logic::Unsubscribe<tuva::IZephPingEvents>();
        return CheckAbsentVerdicts();
    }

    result_t OnAcceptanceFactChanged(const licensing::agreements::AgreementAcceptanceFact& fact) override {
        TUVA_TRACE(tracer(), 700) << "Agreements changed " << fact.agreementId << " accepted "
                                  << fact.accepted;
        return CheckAbsentVerdicts();
    }

    result_t OnSystemSuspending() override {
        TUVA_TRACE(tracer(), 700) << "OnSystemSuspending, schedule update network state sequental task";
        return Push([this] { DisconnectAllNetworks(); });
    }

    result_t OnSystemWakedUp() override {
        TUVA_TRACE(tracer(), 700) << "OnSystemWakedUp, schedule update network state sequental task";
        return Push([this] { Enumerate("Resume from suspended state. Enumerate connected networks"); });
    }

    result_t OnSystemShutdown() override { return tuva::sOk; }

    result_t OnFunctionalityLimitationReasonChanged(WlanLimitationReason) override {
        TUVA_TRACE(tracer(), 700)
            << "OnFunctionalityLimitationReasonChanged, schedule update network state sequental task";
        return Push([this] { Enumerate("Wlan limitation reason changed. Enumerate connected networks"); });
    }

private:
    using Table = std::map<tuva::string16_t, StoredWirelessNetwork>;

    tuva::IServiceLocator& locator() const { return *context().locator; }

    // A failure must not hide other networks. The stop waits for the pipeline, so start nothing new then.
    void Attempt(const auto& step) {
        if (!IsStopping()) std::ignore = Guarded(step);
    }

    result_t Push(auto task) {
        return Guarded([&] { return PushSequentialTask([this, task] { Attempt(task); }); });
    }

    // --- Start

    void Initialize() {
        categorizer_ = MakeWlanCategorizer(locator());
        const result_t categories = Logic::Subscribe<INetworkCategoryEvents>();
        tuva::Check(categories == tuva::sOk || categories == tuva::eNotSupported);
        tuva::Check(Logic::Subscribe<IWlanConnectionEvents>());
        if (!IsThere<INetworkCategoryProvider>("network_services::INetworkCategoryProvider") ||
            !IsThere<IWlanInfoProvider>("network_services::IWlanInfoProvider"))
            return;
        tuva::Check(Logic::Subscribe<tuva::ISystemPowerEvents>());
        std::ignore = Logic::Subscribe<IWlanAccessLimitationEvents>();
    }

    template <class Service>
    bool IsThere(const char* name) {
        if (tuva::Expect(tracer(), Find<Service>() != nullptr, "TUVA_SUCCEEDED(rc)")) return true;
        TUVA_TRACE(tracer(), 300) << "Failed to get " << name;
        return false;
    }

    // Don't keep the service: its thread may release this logic last, and would then wait for itself.
    bool IsAccessLimited() {
        const auto limitation = tuva::TryGet<IWlanAccessLimitation>(locator());
        WlanLimitationReason reason{};
        return limitation && Succeeded(limitation->GetLimitationReason(reason)) &&
               reason == WlanLimitationReason::LocationDisabled;
    }

    // --- Connecting and disconnecting

    void Enumerate(const char* announcement = "Enumerate connected networks") {
        TUVA_TRACE(tracer(), 700) << announcement;
        if (IsAccessLimited()) {
            TUVA_TRACE(tracer(), 700) << "Detected Wlan access limitation. Cancel providing wifi networks.";
            return DisconnectAllNetworks();
        }
        ForEachWlanConnection(locator(), WlanFilter::Connected, [this](const WlanConnectionInfo& connection) {
            Attempt([&] {
                const StoredWirelessNetwork network = Rate(connection);
                const WirelessNetworkInfo& found = network.info;
                TUVA_TRACE(tracer(), 700)
                    << "Found connected network: ssid=[" << PrintableName(found.ssid) << "]" << Bssid(found)
                    << " osBasedCategory=[" << found.osBasedCategory << "]" << Types(found.reputation);
                UpdateConnectedNetworkAndNotify(network);
            });
        });
    }

    // Known networks keep their rating.
    StoredWirelessNetwork Rate(const WlanConnectionInfo& connection) {
        StoredWirelessNetwork network{Describe(connection), connection};
        const auto known = FindNetwork(network.info.ssid);
        network.info.reputation = known ? known->info.reputation : categorizer_->Categorize(connection);
        return network;
    }

    void Handle(const WlanConnectionInfo& connection) {
        if (IsConnected(connection)) {
            UpdateConnectedNetworkAndNotify(Rate(connection));
        } else if (connection.flags & WlanConnectionInfo::kDisconnected) {
            RemoveAndNotify(GetSsidText(connection));
        }
    }

    void UpdateConnectedNetworkAndNotify(StoredWirelessNetwork network) {
        const WlanConnectionInfo& connection = network.connection;
        const WirelessNetworkInfo& info = network.info;
        const auto known = FindNetwork(info.ssid);
        const bool accessPointChanged = known && IsConnected(connection) &&
                                        (connection.flags & WlanConnectionInfo::kAccessPointChanged) &&
                                        BssidBytes(connection) != known->info.bssid;
        TUVA_TRACE(tracer(), 700) << "UpdateConnectedNetworkAndNotify: isExists = " << known.has_value()
                                  << ", accessPointChanged = " << accessPointChanged;
        Store(network);

        if (!known) {
            TUVA_TRACE(tracer(), 700)
                << "Notification about network connected: ssid=[" << PrintableName(info.ssid) << "]"
                << Bssid(info) << Types(info.reputation);
            Subscribers::Fire(&IWirelessInfoEvents::OnNetworkConnected, info);
        } else if (accessPointChanged) {
            CheckReputation(network);
            TUVA_TRACE(tracer(), 700) << "Notification about access point changed: ssid=["
                                      << PrintableName(info.ssid) << "]" << Bssid(info);
            Subscribers::Fire(&IWirelessInfoEvents::OnAccessPointChanged, info);
        } else {
            TUVA_TRACE(tracer(), 700) << "UpdateConnectedNetworkAndNotify: no need to notify.";
        }
    }

    void RemoveAndNotify(const tuva::string16_t& ssid) {
        const auto removed = Remove(ssid);
        if (!removed) {
            TUVA_TRACE(tracer(), 500) << "Network ssid=[" << PrintableName(ssid)
                                      << "] is not registered as previously connected, no need to notify.";
            return;
        }
        TUVA_TRACE(tracer(), 700) << "Notification about network disconnected: ssid = "
                                  << PrintableName(ssid);
        Subscribers::Fire(&IWirelessInfoEvents::OnNetworkDisconnected, removed.mapped().info);
    }

    void DisconnectAllNetworks() {
        TUVA_TRACE(tracer(), 700) << "Send disconnect for all connected wireless networks";
        for (const auto& entry : CopyTable())
            if (IsConnected(entry.second.connection)) Attempt([&] { RemoveAndNotify(entry.first); });
    }

    // Doesn't fill in the rating.
    WirelessNetworkInfo Describe(const WlanConnectionInfo& connection) {
        return {.ssid = GetSsidText(connection),
                .bssid = BssidBytes(connection),
                .adapterId = FormatAdapterId(connection.adapterId),
                .authAlgorithm = connection.authAlgorithm,
                .cipherAlgorithm = connection.cipherAlgorithm,
                .osBasedCategory = GetCategory(connection.adapterId),
                .connectionAttribute = connection.connectionAttribute};
    }

    std::uint32_t GetCategory(const winapi::GUID& id) {
        auto* const provider = Find<INetworkCategoryProvider>();
        std::uint32_t category = 0;
        const bool told = provider && Succeeded(TraceFailure(
                                          tracer(), provider->GetNetworkCategoryByAdapterId(id, category),
                                          "m_categoryProvider->GetNetworkCategoryByAdapterId(id, category)"));
        return told ? category : 0;
    }

    // --- Updating ratings

    // Also updates `network`, which is a copy of the table's entry.
    void CheckReputation(StoredWirelessNetwork& network) {
        WirelessNetworkInfo& info = network.info;
        TUVA_TRACE(tracer(), 700) << "Check [" << PrintableName(info.ssid) << "] reputation";
        NetworkReputation reputation = categorizer_->Categorize(network.connection);
        const std::uint32_t category = GetCategory(network.connection.adapterId);
        if (reputation == info.reputation && category == info.osBasedCategory) return;

        info.reputation = std::move(reputation);
        info.osBasedCategory = category;
        Store(network);
        TUVA_TRACE(tracer(), 700) << "Notification about network reputation changed: ssid=["
                                  << PrintableName(info.ssid) << "]" << Types(info.reputation);
        Subscribers::Fire(&IWirelessInfoEvents::OnNetworkReputationChanged, info);
    }

    void CheckAllReputations() {
        for (auto& entry : CopyTable()) Attempt([&] { CheckReputation(entry.second); });
    }

    result_t CheckAbsentVerdicts() {
        const bool absent = IsVerdictAbsent();
        TUVA_TRACE(tracer(), 700) << "There is" << (absent ? " " : " no ") << "absent Zeph verdict";
        return absent ? Push([this] { CheckAllReputations(); }) : tuva::sOk;
    }

    // --- The table

    Table CopyTable() {
        std::scoped_lock lock(generalLock_);
        return networks_;
    }

    std::optional<StoredWirelessNetwork> FindNetwork(const tuva::string16_t& ssid) {
        std::scoped_lock lock(generalLock_);
        const auto found = networks_.find(ssid);
        return found != networks_.end() ? std::optional(found->second) : std::nullopt;
    }

    bool IsVerdictAbsent() {
        std::scoped_lock lock(generalLock_);
        return std::ranges::any_of(
            networks_, [](const auto& entry) { return !entry.second.info.reputation.zephVerdict; });
    }

    void Store(const StoredWirelessNetwork& network) {
        std::scoped_lock lock(generalLock_);
        networks_.insert_or_assign(network.info.ssid, network);
        UpdateStatusSubscription();
    }

    Table::node_type Remove(const tuva::string16_t& ssid) {
        std::scoped_lock lock(generalLock_);
        auto removed = networks_.extract(ssid);
        if (removed) UpdateStatusSubscription();
        return removed;
    }

    // Subscribes only while a verdict is missing. Called with `generalLock_` held, so that the subscription
    // matches the table; `OnAvailableStateChanged` doesn't take that lock.
    void UpdateStatusSubscription() {
        const bool wanted = IsVerdictAbsent();
        if (wanted == (statusCookie_ != kNoCookie)) return;
        if (wanted) return SubscribeToStatus();
        std::ignore = UnsubscribeByCookie(statusCookie_);
        TUVA_TRACE(tracer(), 700) << "Unsubscribed from ZEPH status events";
    }

    void SubscribeToStatus() {
        tuva::InterfacePtr<tuva::IZephStatusProvider> provider;
        if (Failed(TraceFailure(tracer(), tuva::GetInterfaceNoThrow(locator(), provider),
                                "tuva::GetInterface(GetServiceLocator(), zephStatusProvider.Ref())")))
            return;
        const auto sink = tuva::Make<StatusSink>(SinkOf<IZephAvailabilityEvents>());
        tuva::Check(AddSubscription(
            provider->Subscribe(sink.get()), [provider, sink] { return provider->Unsubscribe(sink.get()); },
            IZephAvailabilityEvents::kIid, tuva::IZephStatusProvider::kIid, &statusCookie_));
        TUVA_TRACE(tracer(), 700) << "Subscribed to ZEPH status events";
    }

    tuva::InterfacePtr<IWlanCategorizer> categorizer_;  // set at the start; used only on the pipeline
    // Guarded by `generalLock_`:
    Table networks_;
    Cookie statusCookie_ = kNoCookie;
};

}  // namespace

extern const LogicRegistryRecord kWlanInfoProvider = LogicRegistryRecord::Of<WlanInfoProvider>();

}  // namespace bl::wifi
