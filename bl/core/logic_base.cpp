#include "bl/core/logic_base.h"

#include <algorithm>
#include <string>

#include "bl/core/living_logics.h"
#include "construction.h"
#include "reference_word.h"
#include "tuva/event_list.h"

namespace product_platform {
namespace {

using tuva::result_t;

tuva::InterfacePtr<tuva::ITracer> MakeTracer(tuva::IServiceLocator& locator, std::string_view name) {
    tuva::InterfacePtr<tuva::ITracer> tracer;
    tuva::Check(tuva::GetInterfaceNoThrow(locator, tracer));
    if (name.empty()) return tracer;
    // A name may contain its own prefix: "prefix\tName".
    const std::size_t tab = name.find('\t');
    const std::string part = tab == std::string_view::npos ? "bl" : std::string(name.substr(0, tab));
    return tuva::MakePrefixedTracer(tracer, part + "\t[" + std::string(name.substr(tab + 1)) + "]");
}

std::atomic<std::uint32_t> lastExecution = 0;

}  // namespace

// Event lists hold this instead of a logic that subscribes in its constructor, because they might keep the
// logic even if the constructor throws. If it succeeds, the gate holds a reference for them.
class LogicBase::SinkGate final : public tuva::Implements<tuva::ISinkGate> {
public:
    explicit SinkGate(std::shared_ptr<Construction> construction) : construction_(std::move(construction)) {}
    ~SinkGate() override {
        if (logic_) logic_->ReleaseReference(true);
    }

    bool Pass() override { return construction_->AdmitEvent(); }
    void Hold(LogicBase& logic) {
        logic.AddReference(true);
        logic_ = &logic;
    }

private:
    const std::shared_ptr<Construction> construction_;
    LogicBase* logic_ = nullptr;
};

void ReleaseSelf::operator()(LogicBase* logic) const {
    logic->ReleaseReference(true);
}

LogicBase::LogicBase(Context context, const char* name)
    : context_(std::move(context)),
      tracer_(MakeTracer(*context_->locator, name ? name : "")),
      construction_(std::make_shared<Construction>()) {
    // Logics can't be created if the host has no allocator.
    tuva::InterfacePtr<tuva::IAllocator> allocator;
    tuva::Check(tuva::GetInterfaceNoThrow(*context_->locator, allocator));
    context_->living->Add(*this);
}

LogicBase::~LogicBase() {
    TUVA_TRACE(tracer(), 800) << "~LogicBaseImpl, ref " << tuva::trace::hex << (references_ & ~kWatched);
    context_->living->Remove(*this);
}

std::uint32_t LogicBase::AddReference(bool internal) {
    const std::uint64_t one = internal ? kInternal : kExternal;
    return ExternalCount(references_.fetch_add(one) + one);
}

bool LogicBase::TryAddRef() {
    std::uint64_t references = references_.load();
    while (TotalCount(references) != 0)
        if (references_.compare_exchange_weak(references, references + kExternal)) return true;
    return false;
}

std::uint32_t LogicBase::ReleaseReference(bool internal) noexcept {
    const std::uint64_t one = internal ? kInternal : kExternal;
    for (std::uint64_t references = references_.load(); !(references & kWatched);) {
        // Event sources release the logic here. This changes the counts, so the exchange is repeated.
        if (!internal && ExternalCount(references) == 1) DisconnectAll();
        if (references_.compare_exchange_weak(references, references - one))
            return AfterRelease(references - one);
    }
    const std::shared_ptr<LivingLogics> living = context_->living;
    const std::uint32_t left = AfterRelease(living->Release(*this, one));
    living->FreeRings();
    return left;
}

std::uint32_t LogicBase::AfterRelease(std::uint64_t left) noexcept {
    if (TotalCount(left) != 0) return ExternalCount(left);
    TUVA_TRACE(tracer(), 800) << "Final releasing logic...";
    Close();
    delete this;
    return 0;
}

result_t LogicBase::QueryInterface(tuva::InterfaceId iid, void** out) {
    *out = iid == ILogic::kIid || iid == tuva::IObject::kIid ? static_cast<ILogic*>(this) : FindServed(iid);
    if (!*out) return tuva::eInterfaceNotSupported;
    AddRef();
    return tuva::sOk;
}

result_t LogicBase::QuerySink(tuva::InterfaceId iid, void** out) {
    if (iid == tuva::ISinkGate::kIid) {
        std::scoped_lock lock(subscriptionsLock_);
        if (!construction_->IsRunning()) return tuva::eUnexpected;
        if (!gate_) gate_ = tuva::Make<SinkGate>(construction_);
        return gate_->QueryInterface(iid, out);
    }
    const bool known = iid == tuva::InterfaceId{0x3D9008F7} || iid == tuva::InterfaceId{0x6F05423E};
    return known ? tuva::eNotSupported : tuva::eUnexpected;
}

void* LogicBase::ResolveSlot(detail::CachedInterface& slot, tuva::InterfaceId iid, detail::Source source) {
    using enum detail::Source;
    void* address = nullptr;
    if (source == Required) {
        context_->container->GetRequiredInterface(iid, &address);
    } else if (source == Optional) {
        if (!context_->container->GetOptionalInterface(iid, &address)) return nullptr;
    } else if (const result_t result = context_->locator->GetInterface(iid, 0, &address); Failed(result)) {
        return source == Host ? throw tuva::GetInterfaceException(iid, 0, result) : nullptr;
    }
    // Every interface derives from IObject first.
    return context_->living->Keep(
        *this, slot, tuva::InterfacePtr<tuva::IObject>::Adopt(static_cast<tuva::IObject*>(address)));
}

void LogicBase::FinishConstruction() noexcept {
    context_->living->MarkConstructed(*this);
    tuva::InterfacePtr<SinkGate> gate;  // released outside the lock
    std::scoped_lock lock(subscriptionsLock_);
    gate = std::move(gate_);
    if (gate) gate->Hold(*this);
    construction_->End(true);
}

void LogicBase::AbandonConstruction() noexcept {
    if (!construction_->IsRunning()) return;
    construction_->End(false);
    DisconnectAll();
    context_->living->AwaitSources(*this);
    references_ -= kExternal;
}

void LogicBase::DisconnectAll() {
    std::vector<std::shared_ptr<void>> connections;
    std::vector<SubscriptionRecord> subscriptions;
    std::shared_ptr<LogicBase> weakSelf;
    {
        std::scoped_lock lock(subscriptionsLock_);
        connections.swap(connections_);
        subscriptions.swap(subscriptions_);
        weakSelf.swap(weakSelf_);
        finalizing_ = true;
    }
    // Always 0 connections: logics connect to signals only through the dispatcher.
    TUVA_TRACE(tracer(), 800) << "DisconnectAll enter: connections 0, messageConnections "
                              << connections.size() << ", backRefs "
                              << subscriptions.size() + (weakSelf ? 1 : 0);
    connections.clear();
    std::ignore = Undo(subscriptions);
    TUVA_TRACE(tracer(), 800) << "DisconnectAll leave";
}

result_t LogicBase::Undo(const std::vector<SubscriptionRecord>& records) {
    result_t last = tuva::sOk;
    for (const SubscriptionRecord& record : records) {
        TUVA_TRACE(tracer(), 800) << "Unsubscribe from eventsIid iid:" << record.events
                                  << ", subscriptionIid iid:" << record.subscription;
        const result_t result = record.unsubscribe();
        if (tuva::Succeeded(result)) continue;
        TUVA_TRACE(tracer(), 300) << "Failed to unsubscribe events iid:" << record.events
                                  << ", error = " << result;
        last = result;
    }
    return last;
}

result_t LogicBase::AddSubscription(result_t subscribed, std::function<result_t()> unsubscribe,
                                    tuva::InterfaceId events, tuva::InterfaceId subscription,
                                    Cookie* cookie) {
    if (tuva::Failed(subscribed)) {
        TUVA_TRACE(tracer(), 300) << "Failed to subscribe events iid:" << events
                                  << ", error = " << subscribed;
        return subscribed;
    }
    {
        std::scoped_lock lock(subscriptionsLock_);
        if (!finalizing_) {
            subscriptions_.push_back({++lastCookie_, events, std::move(unsubscribe), subscription});
            if (cookie) *cookie = lastCookie_;
            TUVA_TRACE(tracer(), 800)
                << "Subscribed to eventsIid iid:" << events << ", subscriptionIid iid:" << subscription;
            return subscribed;
        }
    }
    TUVA_TRACE(tracer(), 500) << "Unsubscribe events iid:" << events
                              << " because subscriptions are finalizing";
    std::ignore = unsubscribe();
    return tuva::sFalse;
}

template <class Matches>
result_t LogicBase::UnsubscribeIf(Matches matches) {
    std::vector<SubscriptionRecord> found;
    {
        std::scoped_lock lock(subscriptionsLock_);
        if (finalizing_) {
            TUVA_TRACE(tracer(), 500) << "Ignore Unsubscribe because subscriptions are finalizing";
            return tuva::sFalse;
        }
        const auto record = std::find_if(subscriptions_.begin(), subscriptions_.end(), matches);
        if (record == subscriptions_.end()) return tuva::eNotFound;
        found.push_back(std::move(*record));
        subscriptions_.erase(record);
    }
    return Undo(found);
}

result_t LogicBase::Unsubscribe(tuva::InterfaceId events) {
    return UnsubscribeIf([&](const SubscriptionRecord& record) { return record.events == events; });
}

result_t LogicBase::UnsubscribeByCookie(Cookie& cookie) {
    const Cookie wanted = std::exchange(cookie, kNoCookie);
    return UnsubscribeIf([&](const SubscriptionRecord& record) { return record.cookie == wanted; });
}

bool LogicBase::IsSubscribed(tuva::InterfaceId events) const {
    std::scoped_lock lock(subscriptionsLock_);
    return std::any_of(subscriptions_.begin(), subscriptions_.end(),
                       [&](const SubscriptionRecord& record) { return record.events == events; });
}

void LogicBase::AddConnection(std::shared_ptr<void> connection) {
    std::unique_lock lock(subscriptionsLock_);
    if (!finalizing_) return connections_.push_back(std::move(connection));
    lock.unlock();
    connection.reset();
}

std::weak_ptr<LogicBase> LogicBase::GetWeakSelf() {
    std::scoped_lock lock(subscriptionsLock_);
    if (finalizing_) return {};
    if (!weakSelf_) {
        AddReference(true);
        weakSelf_.reset(this, ReleaseSelf{construction_});
    }
    return weakSelf_;
}

void LogicBase::PushTask(std::function<void()> task) {
    const std::uint32_t number = ++lastExecution;
    TUVA_TRACE(tracer(), 700) << "Async execution #" << number << " planned";
    // A closed pool drops the task, because the product is stopping.
    std::ignore = context_->threadPool->AddTask(
        [number, task = std::move(task), weak = GetWeakSelf(), construction = construction_] {
            if (!construction->AdmitTask()) return 0;
            const std::shared_ptr<LogicBase> self = weak.lock();
            if (!self) return 0;
            TUVA_TRACE(self->tracer(), 700) << "Async execution #" << number << " begins";
            if (tuva::Failed(self->Guarded(task))) return 0;
            TUVA_TRACE(self->tracer(), 700) << "Async execution #" << number << " completed";
            return 0;
        });
}

}  // namespace product_platform
