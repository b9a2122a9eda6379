#include "bl/core/factory_container.h"

#include <algorithm>

#include "bl/core/living_logics.h"
#include "bl/core/product_features.h"
#include "tuva/hex.h"

namespace product_platform {
namespace {

using tuva::ClassId;
using tuva::FormatHex32;
using tuva::InterfaceId;
using tuva::result_t;

result_t CurrentResult(tuva::ITracer* tracer) noexcept {
    try {
        throw;
    } catch (const ProductStopping& refusal) {
        return refusal.GetResultCode();  // expected during shutdown, so not traced as a failure
    } catch (...) {
        return tuva::handle_current_exception(tracer);
    }
}

}  // namespace

// Counts a running creation, so that the stop can wait for it. Throws once `stopping_` is set.
class factory_container::Creation {
public:
    explicit Creation(factory_container& container) : container_(container) {
        std::scoped_lock lock(container.instancesLock_);
        if (container.stopping_) throw ProductStopping();
        ++container.creationsInProgress_;
    }
    ~Creation() {
        std::scoped_lock lock(container_.instancesLock_);
        if (--container_.creationsInProgress_ == 0) container_.constructionEnded_.notify_all();
    }

private:
    factory_container& container_;
};

factory_container::factory_container(LogicBase::Context defaultContext)
    : defaultContext_(std::move(defaultContext)),
      tracer_(tuva::MakeComponentTracer(*defaultContext_->locator, "factory_container")) {}

factory_container::~factory_container() {
    ReleaseAllLogics();
}

// --- Registration -------------------------------------------------------------------------------------

void factory_container::Register(const LogicRegistryRecord& record) {
    if (record.clsid == ClassId{}) throw tuva::CheckFailedException() << "empty clsid";
    std::scoped_lock lock(registrationLock_);
    if (!factories_.try_emplace(record.clsid, FactoryEntry{&record, {}, {}}).second)
        throw tuva::CheckFailedException()
            << "Service " << FormatHex32(Code(record.clsid)) << " already registered";

    for (const EventRecord& event : record.listened) AddHub(event);
    for (const EventRecord& event : record.fired) AddHub(event);
    for (const EventRecord& event : record.creating) AddHub(event, record.clsid);

    if (record.managedByHost) {
        for (const InterfaceId iid : record.served)
            AddProvider(serviceManagerProviders_, iid, record.clsid, false);
        for (const InterfaceId iid : record.published)
            AddProvider(serviceManagerProviders_, iid, record.clsid, false);
        if (record.served.empty() && record.published.empty())
            AddProvider(serviceManagerProviders_, {}, record.clsid, false);
    } else {
        for (const InterfaceId iid : record.served) AddProvider(exclusiveProviders_, iid, record.clsid, true);
        for (const InterfaceId iid : record.published)
            AddProvider(publishedProviders_, iid, record.clsid, false);
    }
}

void factory_container::AddProvider(Providers& table, InterfaceId iid, ClassId clsid, bool only) {
    const auto [first, last] = table.equal_range(iid);
    if (std::any_of(first, last, [&](const auto& entry) { return entry.second == clsid; })) return;
    if (only && first != last)
        throw tuva::CheckFailedException()
            << "interface " << FormatHex32(Code(iid)) << " has already been registered by "
            << FormatHex32(Code(first->second)) << " before " << FormatHex32(Code(clsid));
    table.emplace(iid, clsid);
}

void factory_container::AddHub(const EventRecord& event, ClassId creates) {
    if (!event.makeHub) return;
    Hub& hub = hubs_[event.events ^ tuva::kSubscriptionBits];
    if (!hub.object) hub.object = event.makeHub(&hub.address);
    if (creates != ClassId{}) hub.creates.push_back(creates);
}

void factory_container::SetCustomizer(ClassId clsid, Customizer customizer, InterfaceId iid) {
    std::scoped_lock lock(registrationLock_);
    const auto entry = factories_.find(clsid);
    if (entry == factories_.end()) return;
    entry->second.customizer = std::move(customizer);
    entry->second.customizerIid = iid;
}

// --- Lookup -------------------------------------------------------------------------------------------

ClassId factory_container::FindUniqueProvider(InterfaceId iid) const {
    std::scoped_lock lock(registrationLock_);
    for (const Providers* table : {&exclusiveProviders_, &publishedProviders_, &serviceManagerProviders_})
        if (table->count(iid) == 1) return table->find(iid)->second;
    return {};
}

bool factory_container::FindInterface(InterfaceId iid, void** out, ClassId clsid) {
    *out = nullptr;
    if (clsid == ClassId{}) {
        clsid = FindUniqueProvider(iid);
        if (clsid == ClassId{}) return false;
    } else {
        std::scoped_lock lock(registrationLock_);
        if (!factories_.contains(clsid)) return false;
    }
    const LogicPtr logic = GetOrCreate(clsid);
    std::ignore = logic->QueryInterface(iid, out);
    return true;
}

bool factory_container::FindOptionalInterface(InterfaceId iid, void** out, ClassId clsid) noexcept {
    try {
        FindInterface(iid, out, clsid);
        return true;
    } catch (...) {
        std::ignore = CurrentResult(tracer_.get());
        return false;
    }
}

result_t factory_container::GetInterface(InterfaceId iid, std::uint32_t serviceKey, void** out) noexcept {
    *out = nullptr;
    try {
        if (GetEventsHub(iid, out)) return tuva::sOk;
        ClassId clsid{serviceKey};
        {
            std::scoped_lock lock(registrationLock_);
            const auto [first, last] = publishedProviders_.equal_range(iid);
            if (serviceKey == 0) {
                if (std::distance(first, last) != 1) return tuva::eInterfaceNotSupported;
                clsid = first->second;
            } else if (std::none_of(first, last, [&](const auto& entry) { return entry.second == clsid; })) {
                return tuva::eInterfaceNotSupported;
            }
        }
        return GetOrCreate(clsid)->QueryInterface(iid, out);
    } catch (...) {
        return CurrentResult(tracer_.get());
    }
}

bool factory_container::GetEventsHub(InterfaceId iid, void** out) {
    constexpr std::uint32_t kFiringToSubscription = tuva::kFiringBits ^ tuva::kSubscriptionBits;
    std::vector<ClassId> create;
    Hub* hub;  // stays valid, because hubs are never removed
    {
        std::scoped_lock lock(registrationLock_);
        auto entry = hubs_.find(iid);
        const bool fires = entry == hubs_.end();
        if (fires) entry = hubs_.find(iid ^ kFiringToSubscription);
        if (entry == hubs_.end()) return false;
        hub = &entry->second;
        if (fires && !hub->subscribersCreated) create = hub->creates;
    }
    if (!create.empty()) {
        TUVA_TRACE(tracer_.get(), 700) << "Creating subscribers logics for events iface iid: iid:"
                                       << (iid ^ kFiringToSubscription ^ tuva::kSubscriptionBits);
        try {
            const Creation creation(*this);
            for (const ClassId clsid : create) GetOrCreate(clsid);
        } catch (const ProductStopping&) {
            // While the product stops, only existing subscribers receive events.
        }
        std::scoped_lock lock(registrationLock_);
        hub->subscribersCreated = true;
    }
    hub->object->AddRef();
    *out = hub->address;
    return true;
}

bool factory_container::IsServiceManagerLogic(ClassId clsid) const {
    std::scoped_lock lock(registrationLock_);
    const auto entry = factories_.find(clsid);
    return entry != factories_.end() && entry->second.record->managedByHost;
}

bool factory_container::IsLongLiving(ClassId clsid) const {
    std::scoped_lock lock(registrationLock_);
    const auto entry = factories_.find(clsid);
    return entry != factories_.end() &&
           (entry->second.record->managedByHost || !entry->second.record->published.empty());
}

std::size_t factory_container::CountLogics() const {
    return defaultContext_->living->Count();
}

factory_container::LogicPtr factory_container::FindInstance(ClassId clsid) const {
    std::scoped_lock lock(instancesLock_);
    const auto instance = instances_.find(clsid);
    return instance == instances_.end() ? nullptr : instance->second;
}

// --- Creation -----------------------------------------------------------------------------------------

factory_container::LogicPtr factory_container::GetOrCreate(ClassId clsid) {
    LogicPtr logic = FindInstance(clsid);
    if (!IsServiceManagerLogic(clsid)) return logic ? logic : Create(nullptr, clsid);

    if (!logic) {
        TUVA_TRACE(tracer_.get(), 700) << "Getting service manager logic clsid:" << clsid;
    }
    // The host gets the logic from this container. Ask the host even if the logic exists, because only the
    // host knows whether the logic's settings have been applied.
    const result_t result =
        defaultContext_->locator->GetInterface(ILogic::kIid, tuva::Code(clsid), logic.PutVoid());
    if (tuva::Failed(result)) throw tuva::GetInterfaceException(ILogic::kIid, tuva::Code(clsid), result);
    return logic;
}

result_t factory_container::CreateInstance(tuva::IServiceLocator* locator, ClassId clsid, InterfaceId iid,
                                           void** out) noexcept {
    try {
        LogicPtr logic = FindInstance(clsid);
        if (!logic) logic = Create(locator, clsid);
        return logic->QueryInterface(iid, out);
    } catch (...) {
        return CurrentResult(tracer_.get());
    }
}

// Returns false if the logic exists by now.
bool factory_container::BeginConstruction(ClassId clsid) {
    const std::thread::id self = std::this_thread::get_id();
    std::unique_lock lock(instancesLock_);
    for (;;) {
        const auto running = constructing_.find(clsid);
        if (running == constructing_.end()) break;
        // The constructing thread may wait for another one, and so on. If the chain ends at this thread,
        // waiting would never end.
        for (std::thread::id thread = running->second;;) {
            if (thread == self)
                throw tuva::CheckFailedException()
                    << "Logic " << FormatHex32(Code(clsid)) << " construction has cycled";
            const auto waits = waiting_.find(thread);
            if (waits == waiting_.end()) break;
            const auto next = constructing_.find(waits->second);
            if (next == constructing_.end()) break;
            thread = next->second;
        }
        waiting_[self] = clsid;
        constructionEnded_.wait(lock);
        waiting_.erase(self);
    }
    if (instances_.contains(clsid)) return false;
    constructing_[clsid] = self;
    return true;
}

void factory_container::EndConstruction(ClassId clsid, LogicPtr logic) {
    std::scoped_lock lock(instancesLock_);
    constructing_.erase(clsid);
    if (logic) instances_[clsid] = std::move(logic);
    constructionEnded_.notify_all();
}

factory_container::LogicPtr factory_container::Create(tuva::IServiceLocator* locator, ClassId clsid) {
    const Creation creation(*this);
    if (!BeginConstruction(clsid)) return FindInstance(clsid);
    LogicPtr logic;
    try {
        logic = Construct(locator, clsid);
    } catch (...) {
        EndConstruction(clsid, nullptr);
        throw;
    }
    if (IsLongLiving(clsid)) logic->MarkLongLiving();
    EndConstruction(clsid, logic);
    const bool resolve = [&] {
        std::scoped_lock lock(instancesLock_);
        return dependenciesResolved_;
    }();
    if (resolve) logic->ResolveDependencies();
    return logic;
}

factory_container::LogicPtr factory_container::Construct(tuva::IServiceLocator* locator, ClassId clsid) {
    FactoryEntry entry;
    {
        std::scoped_lock lock(registrationLock_);
        const auto found = factories_.find(clsid);
        if (found == factories_.end()) throw UnknownLogic({}, clsid);
        entry = found->second;
    }
    const char* const name = entry.record->name;
    TUVA_TRACE(tracer_.get(), 700) << "Creating logic " << name << " (clsid:" << clsid << ")";
    LogicBase::Context context = defaultContext_;
    if (locator) {
        LogicContext own = *defaultContext_;
        own.locator = tuva::InterfacePtr(locator);
        context = std::make_shared<const LogicContext>(std::move(own));
    }
    LogicPtr logic = entry.record->create(std::move(context));
    if (entry.customizer) {
        tuva::InterfacePtr<tuva::IObject> target;
        tuva::Check(logic->QueryInterface(entry.customizerIid, target.PutVoid()));
        entry.customizer(target.get());
    }
    TUVA_TRACE(tracer_.get(), 800) << "Created logic " << name << " (clsid:" << clsid
                                   << ", address: " << logic.get() << ")";
    return logic;
}

void factory_container::Launch() {
    const ClassId clsid = FindUniqueProvider(IProductFeatureProvider::kIid);
    if (clsid == ClassId{}) return;
    LogicPtr logic = FindInstance(clsid);
    if (!logic) logic = Create(nullptr, clsid);
    tuva::InterfacePtr<IProductFeatureProvider> features;
    tuva::Check(logic->QueryInterface(IProductFeatureProvider::kIid, features.PutVoid()));
    // Makes the provider load its catalog.
    tuva::vector_t<tuva::string8_t> names;
    std::ignore = features->GetFeatures(names);
}

void factory_container::CreateAllRegistered() {
    std::vector<ClassId> all;
    {
        std::scoped_lock lock(registrationLock_);
        for (const auto& [clsid, entry] : factories_) all.push_back(clsid);
    }
    for (const ClassId clsid : all) GetOrCreate(clsid);
}

// --- Stop ---------------------------------------------------------------------------------------------

void factory_container::ResolveAllDependencies() {
    std::vector<LogicPtr> logics;
    {
        std::scoped_lock lock(instancesLock_);
        dependenciesResolved_ = true;
        for (const auto& [clsid, logic] : instances_) logics.push_back(logic);
    }
    // A missing dependency must not prevent the release of other logics.
    for (const LogicPtr& logic : logics)
        std::ignore = tuva::Guarded(tracer_.get(), [&] { logic->ResolveDependencies(); });
}

void factory_container::StartShutdown(bool resolveFirst) {
    {
        std::scoped_lock lock(instancesLock_);
        if (stopping_) return;
    }
    if (resolveFirst) ResolveAllDependencies();
    {
        std::unique_lock lock(instancesLock_);
        if (std::exchange(stopping_, true)) return;
        constructionEnded_.wait(lock, [&] { return creationsInProgress_ == 0; });
    }
    TUVA_TRACE(tracer_.get(), 700) << "Releasing not long-living logics...";
    ReleaseLogics(false);
    TUVA_TRACE(tracer_.get(), 700) << "Not long-living logics released...";
}

void factory_container::ReleaseAllLogics() {
    TUVA_TRACE(tracer_.get(), 700) << "Releasing all logics...";
    ReleaseLogics(true);
    defaultContext_->living->Retire();
    TUVA_TRACE(tracer_.get(), 700) << "All logics released...";
}

void factory_container::ReleaseLogics(bool longLivingToo) {
    std::vector<LogicPtr> released;
    {
        std::scoped_lock lock(instancesLock_);
        std::erase_if(instances_, [&](auto& instance) {
            if (instance.second->IsLongLiving() && !longLivingToo) return false;
            released.push_back(std::move(instance.second));
            return true;
        });
    }
    for (const LogicPtr& logic : released)
        std::ignore = tuva::Guarded(tracer_.get(), [&] { logic->Shutdown(); });
}

}  // namespace product_platform
