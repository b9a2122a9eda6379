// Subscribes channels and responders to events without keeping them alive.
#pragma once

#include "bl/portal/xmpp.h"
#include "tuva/event_proxy.h"
#include "tuva/exception.h"

namespace bl::portal {

class TransportEventsProxy final : public tuva::EventProxy<IXmppTransportEvents> {
public:
    using EventProxy::EventProxy;
    tuva::result_t OnMessage(std::string_view id, std::string_view sender,
                             const tuva::any_struct_t& message) override {
        return Forward(&IXmppTransportEvents::OnMessage, id, sender, message);
    }
    tuva::result_t OnAck(std::string_view id) override { return Forward(&IXmppTransportEvents::OnAck, id); }
    tuva::result_t OnResult(std::string_view id, tuva::result_t code) override {
        return Forward(&IXmppTransportEvents::OnResult, id, code);
    }
};
using TransportSubscription =
    tuva::ProxiedSubscription<tuva::ISubscriptionTo<IXmppTransportEvents>, TransportEventsProxy>;

class ClientEventsProxy final : public tuva::EventProxy<product_platform::IXmppClientEvents> {
public:
    using EventProxy::EventProxy;
    tuva::result_t OnInitialized() override { return Forward(&IXmppClientEvents::OnInitialized); }
    tuva::result_t OnConnectionChanged(bool connected) override {
        return Forward(&IXmppClientEvents::OnConnectionChanged, connected);
    }
};
using ClientSubscription =
    tuva::ProxiedSubscription<product_platform::IXmppClientEventsSubscription, ClientEventsProxy>;

// Base of objects that stay alive until their tasks and running events have ended. Destroying one never waits
// for a handler, on any thread. Events that arrive meanwhile return without effect.
template <class... I>
class ProxyTarget : public tuva::Implements<I...> {
public:
    std::uint32_t AddRef() final { return ++references_; }
    std::uint32_t Release() final {
        const std::uint32_t left = --references_;
        return left != 0 ? left : tuva::Implements<I...>::Release();
    }

protected:
    // Runs an event's action. The object may be gone afterwards.
    template <class Action>
    tuva::result_t UnlessGone(tuva::ITracer* tracer, Action action, const char* prefix = nullptr) {
        for (std::uint32_t count = references_; count != 0;) {
            if (!references_.compare_exchange_weak(count, count + 1)) continue;
            const auto held = tuva::InterfacePtr<ProxyTarget>::Adopt(this);
            return tuva::Guarded(tracer, action, prefix);
        }
        return tuva::sOk;
    }

private:
    std::atomic<std::uint32_t> references_ = 1;
};

}  // namespace bl::portal
