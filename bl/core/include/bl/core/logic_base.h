// What every logic has, whatever it serves: name, traces, references, subscriptions and tasks.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "bl/core/context.h"
#include "tuva/exception.h"
#include "tuva/trace.h"

namespace product_platform {

struct ILogic : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x584D0913};

    // Looks up everything that the logic uses, so that it works on while the product stops.
    virtual void ResolveDependencies() = 0;
    virtual void Shutdown() = 0;
    virtual void Close() = 0;
    // Released with the last ones, when the product stops.
    virtual bool IsLongLiving() const = 0;
    virtual void MarkLongLiving() = 0;
};

class LogicBase;

// All logics of a container that exist, whoever holds them.
class LivingLogics {
public:
    void Add(LogicBase* logic);
    void Remove(LogicBase* logic);
    std::size_t Count();
    std::vector<tuva::InterfacePtr<LogicBase>> Get();

private:
    std::mutex mutex_;
    std::vector<LogicBase*> logics_;
};

// References of those who use a logic are counted apart from those of the event sources that call it: a logic
// goes when nobody uses it any more. Then it ends its subscriptions, and the sources release it.
class LogicBase : public ILogic {
public:
    using Context = std::shared_ptr<const LogicContext>;
    using Cookie = std::uint32_t;
    static constexpr Cookie kNoCookie = 0xFFFFFFFF;

    std::uint32_t AddRef() final { return AddReference(false); }
    std::uint32_t Release() noexcept final { return ReleaseReference(false); }
    tuva::result_t QueryInterface(tuva::InterfaceId iid, void** out) final;

    void Shutdown() override {}
    void Close() override {}
    bool IsLongLiving() const final { return longLiving_; }
    void MarkLongLiving() final { longLiving_ = true; }

    // The very end: no event and no task reaches the logic afterwards, and it uses no other one. Logics that
    // use each other would stay for ever without this.
    void Retire();

    const LogicContext& context() const { return *context_; }
    tuva::ITracer* tracer() const { return tracer_.get(); }

protected:
    LogicBase(Context context, const char* name);
    virtual ~LogicBase();

    // True once the product has begun to stop.
    bool IsStopping() const { return context_->container->IsStopping(); }

    // Runs the task on the shared pool, unless the logic has gone by then.
    void PushTask(std::function<void()> task);

    // For handlers that must not outlive the logic; empty once it is going.
    std::weak_ptr<LogicBase> GetWeakSelf();
    // Undone when the logic goes: its release ends the connection.
    void AddConnection(std::shared_ptr<void> connection);

    // Keeps a subscription that was just made with this result. When the logic is going already, it is undone
    // at once and the answer is 1.
    tuva::result_t AddSubscription(tuva::result_t subscribed, std::function<tuva::result_t()> unsubscribe,
                                   tuva::InterfaceId events, tuva::InterfaceId subscription,
                                   Cookie* cookie = nullptr);
    // Undoes the first subscription to these events.
    tuva::result_t Unsubscribe(tuva::InterfaceId events);
    tuva::result_t UnsubscribeByCookie(Cookie& cookie);
    bool IsSubscribed(tuva::InterfaceId events) const;

    // The border of an interface: exceptions become result codes.
    template <class Action>
    tuva::result_t Guarded(Action&& action) const noexcept {
        return tuva::Guarded(tracer(), std::forward<Action>(action));
    }

    // Undoes a constructor's subscriptions when it threw.
    void AbandonConstruction() noexcept;

    std::recursive_mutex generalLock_;  // for the state of the derived logic

private:
    template <class, class>
    friend struct Served;
    template <class, class>
    friend struct EventSink;

    struct SubscriptionRecord {
        Cookie cookie;
        tuva::InterfaceId events;
        std::function<tuva::result_t()> unsubscribe;
        tuva::InterfaceId subscription;
    };

    friend LivingLogics;
    bool TryAddRef();  // false when it is being destroyed
    virtual void ReleaseDependencies() = 0;

    // The address of an interface that the logic serves, or null.
    virtual void* FindServed(tuva::InterfaceId iid) = 0;

    std::uint32_t AddReference(bool internal);
    std::uint32_t ReleaseReference(bool internal) noexcept;
    void DisconnectAll();
    template <class Matches>
    tuva::result_t UnsubscribeIf(Matches matches);
    tuva::result_t Undo(const std::vector<SubscriptionRecord>& records);

    const Context context_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    std::atomic<bool> longLiving_ = false;
    std::atomic<std::uint64_t> references_ = 1;  // low half: all, high half: those of event sources

    mutable std::mutex subscriptionsLock_;  // guards the rest
    std::vector<std::shared_ptr<void>> connections_;
    std::vector<SubscriptionRecord> subscriptions_;
    std::shared_ptr<LogicBase> weakSelf_;
    Cookie lastCookie_ = 0;
    bool finalizing_ = false;
};

}  // namespace product_platform
