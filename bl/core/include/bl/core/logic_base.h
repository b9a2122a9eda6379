// The common part of all logics: name, traces, references, subscriptions, and tasks.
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

    // Looks up everything in Requires and MayUse, so that the logic keeps working during the stop.
    virtual void ResolveDependencies() = 0;
    virtual void Shutdown() = 0;
    virtual void Close() = 0;
    // Long-living logics are released last when the product stops.
    virtual bool IsLongLiving() const = 0;
    virtual void MarkLongLiving() = 0;
};

class Construction;

namespace detail {

// Where an interface is looked up, and whether its absence throws.
enum class Source { Required, Optional, Host, HostIfThere };

// Caches the address of an interface that a logic uses, for fast access. LivingLogics holds the reference.
class CachedInterface {
public:
    // Returns false if the interface must be looked up.
    bool Load(void*& known) const {
        known = address_.load(std::memory_order_acquire);
        return known != Unresolved();
    }
    void Store(void* address) { address_ = address; }
    void Reset() { Store(Unresolved()); }

private:
    static void* Unresolved() { return reinterpret_cast<void*>(~std::uintptr_t{0}); }

    std::atomic<void*> address_ = Unresolved();
};

}  // namespace detail

// References of users and event sources are counted separately. When its last user releases a logic, it ends
// its subscriptions, the event sources release it, and it is destroyed.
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

    const LogicContext& context() const { return *context_; }
    tuva::ITracer* tracer() const { return tracer_.get(); }

protected:
    LogicBase(Context context, const char* name);
    virtual ~LogicBase();

    bool IsStopping() const { return context_->container->IsStopping(); }

    // Runs the task on the shared thread pool after the constructor, unless the logic is gone or the product
    // has stopped by then.
    void PushTask(std::function<void()> task);

    // For handlers that must not outlive the logic. Empty once the logic is being destroyed or the product
    // has stopped.
    std::weak_ptr<LogicBase> GetWeakSelf();
    // Keeps the connection alive until the logic is destroyed or the product has stopped.
    void AddConnection(std::shared_ptr<void> connection);

    // Keeps a subscription that was made with the result `subscribed`. If the logic is already being
    // destroyed or the product has stopped, ends it at once and returns 1.
    tuva::result_t AddSubscription(tuva::result_t subscribed, std::function<tuva::result_t()> unsubscribe,
                                   tuva::InterfaceId events, tuva::InterfaceId subscription,
                                   Cookie* cookie = nullptr);
    // Ends the first subscription to these events.
    tuva::result_t Unsubscribe(tuva::InterfaceId events);
    tuva::result_t UnsubscribeByCookie(Cookie& cookie);
    bool IsSubscribed(tuva::InterfaceId events) const;

    // Turns exceptions into result codes, for functions of interfaces.
    template <class Action>
    tuva::result_t Guarded(Action&& action) const noexcept {
        return tuva::Guarded(tracer(), std::forward<Action>(action));
    }

    void* ResolveSlot(detail::CachedInterface& slot, tuva::InterfaceId iid, detail::Source source);

    // Rejects all pending tasks and events if the constructor has thrown.
    void AbandonConstruction() noexcept;

    std::recursive_mutex generalLock_;  // for the state of derived classes

private:
    template <class, class>
    friend struct Served;
    template <class, class>
    friend struct EventSink;
    friend struct LogicRegistryRecord;
    friend struct ReleaseSelf;
    friend class SequentialTaskPipeline;
    friend LivingLogics;
    class SinkGate;

    struct SubscriptionRecord {
        Cookie cookie;
        tuva::InterfaceId events;
        std::function<tuva::result_t()> unsubscribe;
        tuva::InterfaceId subscription;
    };

    // Private, because only LogicRegistryRecord::Create finishes the construction.
    static void* operator new(std::size_t size) { return ::operator new(size); }
    // Admits the tasks and events that have waited for the constructor.
    void FinishConstruction() noexcept;
    tuva::result_t QuerySink(tuva::InterfaceId iid, void** out);

    // Returns null if the logic doesn't serve the interface.
    virtual void* FindServed(tuva::InterfaceId iid) = 0;

    bool TryAddRef();  // returns false if the logic is being destroyed
    std::uint32_t AddReference(bool internal);
    std::uint32_t ReleaseReference(bool internal) noexcept;
    std::uint32_t AfterRelease(std::uint64_t left) noexcept;
    void DisconnectAll();
    template <class Matches>
    tuva::result_t UnsubscribeIf(Matches matches);
    tuva::result_t Undo(const std::vector<SubscriptionRecord>& records);

    const Context context_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::shared_ptr<Construction> construction_;
    std::atomic<bool> longLiving_ = false;
    std::atomic<std::uint64_t> references_ = 1;  // see reference_word.h

    mutable std::mutex subscriptionsLock_;  // guards the rest
    std::vector<std::shared_ptr<void>> connections_;
    std::vector<SubscriptionRecord> subscriptions_;
    std::shared_ptr<LogicBase> weakSelf_;
    tuva::InterfacePtr<SinkGate> gate_;  // only while the constructor runs
    Cookie lastCookie_ = 0;
    bool finalizing_ = false;
};

}  // namespace product_platform
