// Decides whether to offer the portal, by the client's connection and the vendor's content.
#include "bl/portal/status.h"

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/ipm/ipm_service.h"
#include "tuva/host/portal_client.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using tolk::ConnectionStatus;
using tuva::result_t;

using Subscribers = tuva::EventSource<ITolkStatusEventsSubscription>;
constexpr tuva::SerId kContentType = PortalAvailabilityContent::kSerId;

// Returns 0 for exactly one content. With none or several, returns a positive code and keeps `enabled`.
result_t ReadFlag(::ipm::IContentArray* contents, bool& enabled, tuva::ITracer* tracer) {
    if (!contents) return tuva::sFalse;
    std::uint32_t count = 0;
    if (const result_t result = TUVA_TRY(tracer, contents->GetCount(count)); Failed(result)) return result;
    if (count != 1) return count == 0 ? tuva::sFalse : tuva::Result(count);

    tuva::InterfacePtr<::ipm::IContent> content;
    if (const result_t result = contents->GetItem(0, content); Failed(result)) return result;
    tuva::any_struct_t value;
    if (!content || Failed(content->GetContent(value))) return tuva::eUnexpected;
    const auto* const availability = value.As<PortalAvailabilityContent>();
    if (!availability) return tuva::eUnexpected;
    enabled = availability->isTolkEnabled;
    return tuva::sOk;
}

PortalStatus StatusOf(ConnectionStatus client, bool enabled) {
    if (client == ConnectionStatus::Connecting || client == ConnectionStatus::Connected)
        return PortalStatus::Connected;
    return enabled ? PortalStatus::Offered : PortalStatus::NotOffered;
}

class TolkStatus final
    : public Logic<TolkStatus, Uses<tolk::ITolkClient>, Publishes<ITolkStatus, Subscribers>,
                   Listens<ITolkConnectionStatusEvent, ::ipm::IContentUpdatesEvents>,
                   CreatedBy<IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xF341B1A7};
    static constexpr char kName[] = "TolkStatus";
    using Logic::Logic;

    result_t GetTolkStatus(PortalStatus& status) override {
        return Guarded([&] { status = status_; });
    }

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            std::ignore = Logic::Subscribe<ITolkConnectionStatusEvent>();
            SubscribeToContent();
            const ConnectionStatus client = ClientStatus();
            UpdateStatus(client, IsTolkEnabledByIpm());
        });
    }

    result_t OnConnectionStatusChanged(ConnectionStatus client) override {
        return Guarded([&] { UpdateStatus(client, IsTolkEnabledByIpm()); });
    }

    result_t OnContentUpdated(tuva::SerId, ::ipm::IContentArray* contents) override {
        return Guarded([&] {
            const ConnectionStatus client = ClientStatus();
            bool enabled = false;
            tuva::Check(ReadFlag(contents, enabled, tracer()));
            UpdateStatus(client, enabled);
        });
    }

private:
    auto Messages() const { return tuva::TryGet<::ipm::IIpmService>(*context().locator); }

    void SubscribeToContent() {
        const auto service = Messages();
        if (!service) return;
        std::ignore = KeepSubscription<::ipm::IContentUpdatesEvents>(
            service->SubscribeToContentUpdates(kContentType, nullptr, SinkOf<::ipm::IContentUpdatesEvents>()),
            *service, &::ipm::IIpmService::UnsubscribeFromContentUpdates);
    }

    ConnectionStatus ClientStatus() {
        ConnectionStatus status{};
        tuva::Check(Get<tolk::ITolkClient>().GetConnectionStatus(status));
        return status;
    }

    bool IsTolkEnabledByIpm() const {
        const auto service = Messages();
        tuva::InterfacePtr<::ipm::IContentArray> contents;
        if (!service || service->GetCustomizableContent(kContentType, nullptr, contents) != tuva::sOk)
            return false;
        bool enabled = false;
        std::ignore = TraceFailure(tracer(), ReadFlag(contents.get(), enabled, tracer()),
                                   "ipm::GetFirstContent(contentArray, content)");
        return enabled;
    }

    void UpdateStatus(ConnectionStatus client, bool enabled) {
        const PortalStatus now = StatusOf(client, enabled);
        std::unique_lock lock(status_);
        const PortalStatus old = status_;
        status_ = now;  // applies to this run even if storing fails
        lock.unlock();

        const char* const byIpm = enabled ? "; TOLK is enabled by IPM)" : "; TOLK is disabled by IPM)";
        if (now == old) {
            TUVA_TRACE(tracer(), 700) << "Status is not changed: " << static_cast<std::uint32_t>(now)
                                      << " (TOLK client connection status=" << client << byIpm;
            return;
        }
        TUVA_TRACE(tracer(), 700) << "Status changed from " << static_cast<std::uint32_t>(old) << " to "
                                  << static_cast<std::uint32_t>(now)
                                  << " (TOLK client connection status=" << client << byIpm;
        Subscribers::Fire(&ITolkStatusEvents::OnTolkStatusChanged, now);
    }

    PersistentParam<PortalStatus> status_{*this, "TolkStatus"};
};

}  // namespace

extern const LogicRegistryRecord kTolkStatus = LogicRegistryRecord::Of<TolkStatus>();

}  // namespace bl::portal
