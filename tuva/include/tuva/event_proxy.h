// Forwards events to an object that may be destroyed at any time. The event source holds only the proxy, from
// which the object detaches itself.
//
//   class ClockEventsProxy final : public tuva::EventProxy<IClockEvents> {
//       using EventProxy::EventProxy;
//       tuva::result_t OnTick(int time) override { return Forward(&IClockEvents::OnTick, time); }
//   };
//   tuva::ProxiedSubscription<IClockEventsSubscription, ClockEventsProxy> clockEvents_;
#pragma once

#include <functional>
#include <shared_mutex>

#include "tuva/rw_lock.h"
#include "tuva/service_locator.h"

namespace tuva {

template <class Sink>
class EventProxy : public Implements<Sink> {
public:
    explicit EventProxy(Sink* target) : target_(target) {}

    // Later events return 0 without calling the target. Waits for current calls on other threads.
    void Detach() {
        target_ = nullptr;
        const bool inside = IsInside();
        if (inside) lock_.unlock_shared();
        lock_.lock();
        lock_.unlock();
        if (inside) lock_.lock_shared();
    }

protected:
    template <class Event, class... Arguments>
    result_t Forward(Event event, Arguments&&... arguments) {
        // A nested event must not lock again: it would wait for a Detach that waits for the outer event.
        std::shared_lock lock(lock_, std::defer_lock);
        if (!IsInside()) lock.lock();
        const Call call{this};
        Sink* const target = target_;
        return target ? std::invoke(event, *target, std::forward<Arguments>(arguments)...) : sOk;
    }

private:
    // Returns true if this thread is inside a forwarded call, and so holds the lock.
    bool IsInside() const {
        for (const Call* call = innermost_; call; call = call->outer)
            if (call->proxy == this) return true;
        return false;
    }

    struct Call {
        const EventProxy* const proxy;
        const Call* const outer = std::exchange(innermost_, this);
        ~Call() { innermost_ = outer; }
    };
    static inline thread_local const Call* innermost_ = nullptr;

    RWLock lock_;  // not recursive
    std::atomic<Sink*> target_;
};

// A subscription through a proxy. It ends when this object is destroyed.
template <class Subscription, class Proxy>
class ProxiedSubscription {
public:
    ProxiedSubscription() = default;
    ProxiedSubscription(const ProxiedSubscription&) = delete;
    ProxiedSubscription& operator=(const ProxiedSubscription&) = delete;
    ~ProxiedSubscription() { Unsubscribe(); }

    // Replaces the current subscription, which remains on failure.
    result_t Subscribe(IServiceLocator& locator, typename Subscription::SinkInterface* target) {
        InterfacePtr<Subscription> source;
        if (const result_t result = GetInterfaceNoThrow(locator, source); Failed(result)) return result;
        auto proxy = Make<Proxy>(target);
        if (const result_t result = source->Subscribe(proxy.get()); Failed(result)) return result;
        Unsubscribe();
        source_ = std::move(source);
        proxy_ = std::move(proxy);
        return sOk;
    }

    void Unsubscribe() {
        if (!proxy_) return;
        std::ignore = std::exchange(source_, nullptr)->Unsubscribe(proxy_.get());
        std::exchange(proxy_, nullptr)->Detach();
    }

private:
    InterfacePtr<Subscription> source_;
    InterfacePtr<Proxy> proxy_;
};

}  // namespace tuva
