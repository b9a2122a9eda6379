#include "bl/core/logic_base.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <thread>

namespace product_platform {
namespace {

using tuva::result_t;

constexpr std::uint64_t kExternal = 1;
constexpr std::uint64_t kInternal = 1 | (std::uint64_t{1} << 32);

std::uint32_t ExternalCount(std::uint64_t references) {
    return static_cast<std::uint32_t>(references) - static_cast<std::uint32_t>(references >> 32);
}

tuva::InterfacePtr<tuva::ITracer> MakeTracer(tuva::IServiceLocator& locator, std::string_view name) {
    tuva::InterfacePtr<tuva::ITracer> tracer;
    tuva::Check(tuva::GetInterfaceNoThrow(locator, tracer));
    if (name.empty()) return tracer;
    // A name may bring its own first part: "part\tName".
    const std::size_t tab = name.find('\t');
    const std::string part = tab == std::string_view::npos ? "bl" : std::string(name.substr(0, tab));
    return tuva::MakePrefixedTracer(tracer, part + "\t[" + std::string(name.substr(tab + 1)) + "]");
}

std::atomic<std::uint32_t> lastExecution = 0;

}  // namespace

void LivingLogics::Add(LogicBase* logic) {
    std::scoped_lock lock(mutex_);
    logics_.push_back(logic);
}

void LivingLogics::Remove(LogicBase* logic) {
    std::scoped_lock lock(mutex_);
    std::erase(logics_, logic);
}

std::size_t LivingLogics::Count() {
    std::scoped_lock lock(mutex_);
    return logics_.size();
}

std::vector<tuva::InterfacePtr<LogicBase>> LivingLogics::Get() {
    std::vector<tuva::InterfacePtr<LogicBase>> held;
    std::scoped_lock lock(mutex_);
    for (LogicBase* logic : logics_)
        if (logic->TryAddRef()) held.push_back(tuva::InterfacePtr<LogicBase>::Adopt(logic));
    return held;
}

LogicBase::LogicBase(Context context, const char* name)
    : context_(std::move(context)), tracer_(MakeTracer(*context_->locator, name ? name : "")) {
    // No logic starts on a host that has no allocator.
    tuva::InterfacePtr<tuva::IAllocator> allocator;
    tuva::Check(tuva::GetInterfaceNoThrow(*context_->locator, allocator));
    context_->living->Add(this);
}

LogicBase::~LogicBase() {
    context_->living->Remove(this);
    TUVA_TRACE(tracer(), 800) << "~LogicBaseImpl, ref " << tuva::trace::hex << references_.load();
}

std::uint32_t LogicBase::AddReference(bool internal) {
    const std::uint64_t one = internal ? kInternal : kExternal;
    return ExternalCount(references_.fetch_add(one) + one);
}

bool LogicBase::TryAddRef() {
    std::uint64_t references = references_.load();
    while (references != 0)
        if (references_.compare_exchange_weak(references, references + kExternal)) return true;
    return false;
}

void LogicBase::Retire() {
    DisconnectAll();
    // Who is inside holds a reference of the other kind. A logic that can't be left keeps what it uses.
    constexpr int kPatience = 500;  // milliseconds of real time, whatever the machine's clock does
    for (int waited = 0; waited < kPatience; ++waited) {
        if (references_ >> 32 == 0) return ReleaseDependencies();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    TUVA_TRACE(tracer(), 300) << "Still in use at the end";
}

std::uint32_t LogicBase::ReleaseReference(bool internal) noexcept {
    std::uint64_t left;
    if (internal) {
        left = references_.fetch_sub(kInternal) - kInternal;
    } else {
        std::uint64_t references = references_.load();
        do {
            // The sources release their sinks now; that changes the word, and the exchange tries again.
            if (ExternalCount(references) == 1) DisconnectAll();
        } while (!references_.compare_exchange_weak(references, references - kExternal));
        left = references - kExternal;
    }
    if (left != 0) return ExternalCount(left);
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

void LogicBase::AbandonConstruction() noexcept {
    if (references_ == 0) return;
    DisconnectAll();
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
    // Logics connect to signals only through the dispatcher.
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
        weakSelf_.reset(this, [](LogicBase* self) { self->ReleaseReference(true); });
    }
    return weakSelf_;
}

void LogicBase::PushTask(std::function<void()> task) {
    const std::uint32_t number = ++lastExecution;
    TUVA_TRACE(tracer(), 700) << "Async execution #" << number << " planned";
    // A pool that is closed drops the task, as the logic is going then.
    std::ignore = context_->threadPool->AddTask([number, task = std::move(task), weak = GetWeakSelf()] {
        const std::shared_ptr<LogicBase> self = weak.lock();
        if (!self) return 0;
        TUVA_TRACE(self->tracer(), 700) << "Async execution #" << number << " begins";
        if (tuva::Failed(self->Guarded(task))) return 0;
        TUVA_TRACE(self->tracer(), 700) << "Async execution #" << number << " completed";
        return 0;
    });
}

}  // namespace product_platform
