// Base class of logics. A logic declares as types what it uses and offers:
//
//   class KillSwitch final
//       : public Logic<KillSwitch,
//                      Requires<IVpnConnectionController>,          // interfaces of other logics
//                      Uses<tuva::IServiceManager>,                 // from the host's locator
//                      Serves<IKillSwitchState>,
//                      CreatedBy<IStartupEvent>,                    // exists when this is first fired
//                      Follows<IVpnConnectionEvents>,               // subscribed automatically
//                      Listens<ISystemPowerEvents>,                 // subscribed by Subscribe<E>()
//                      Fires<IKillSwitchEvents>,
//                      WithPipeline> {                              // has tasks that run one by one
//   public:
//       static constexpr tuva::ClassId kClassId{0xBF3E2AA4};
//       static constexpr char kName[] = "VpnTrafficLeakPrevention";
//       using Logic::Logic;
//
//       tuva::result_t IsInternetBlocked(bool& blocked) override;               // of IKillSwitchState
//       tuva::result_t OnConnectionStateChanged(ConnectionState now) override;  // of IVpnConnectionEvents
//   };
//   // Also listed in package.cpp:
//   extern const LogicRegistryRecord kKillSwitch = LogicRegistryRecord::Of<KillSwitch>();
//
// In its functions, use Get<I>() for interfaces that must exist, Find<I>() for those that may be missing,
// Fire(&IKillSwitchEvents::OnBlocked, true), and TUVA_TRACE(tracer(), 700) << ...
//
// PushTask([this] { ... }) runs work without delaying the caller, in parallel with other tasks. With a
// pipeline, PushSequentialTask("Unblock", [this] { ... }) runs it after the tasks that were pushed before.
//
// A member that survives a restart (persistent_param.h):
//   PersistentParam<bool> isBlocked_{*this, "IsBlocked"};
#pragma once

#include <array>
#include <span>
#include <tuple>

#include "bl/core/task_pipeline.h"
#include "bl/core/type_list.h"
#include "tuva/event_list.h"
#include "tuva/events.h"

namespace product_platform {

template <class... I>
struct Requires {};  // interfaces of other logics that must exist
template <class... I>
struct MayUse {};
template <class... I>
struct Uses {};  // interfaces that the host's locator provides
template <class... I>
struct Serves {};  // interfaces that no other logic serves
template <class... I>
struct Publishes {};  // also available to the host; several logics may publish the same
template <class... I>
struct Answers {};  // available only through the logic's QueryInterface
template <class... E>
struct Listens {};
template <class... E>
struct Follows {};  // subscribed automatically; creation fails if subscribing fails
template <class... E>
struct CreatedBy {};  // subscribed; the first of these events creates the logic if it doesn't exist yet
template <class... E>
struct Fires {};
struct ManagedByHost {};  // logics get it through the host, which uses the module's object factory
struct WithPipeline {};   // provides PushSequentialTask

// --- Interfaces and sinks -----------------------------------------------------------------------------

template <class L, class I>
struct Served : I {
    std::uint32_t AddRef() final { return static_cast<L*>(this)->LogicBase::AddRef(); }
    std::uint32_t Release() final { return static_cast<L*>(this)->LogicBase::Release(); }
    tuva::result_t QueryInterface(tuva::InterfaceId iid, void** out) final {
        return static_cast<L*>(this)->LogicBase::QueryInterface(iid, out);
    }
};

// An interface through which an event source calls the logic. References to it don't keep the logic in use,
// and give access to none of its other interfaces.
template <class L, class E>
struct EventSink : E {
    std::uint32_t AddRef() final {
        return static_cast<LogicBase*>(static_cast<L*>(this))->AddReference(true);
    }
    std::uint32_t Release() noexcept final {
        return static_cast<LogicBase*>(static_cast<L*>(this))->ReleaseReference(true);
    }
    tuva::result_t QueryInterface(tuva::InterfaceId iid, void** out) final {
        return static_cast<LogicBase*>(static_cast<L*>(this))->QuerySink(iid, out);
    }
};

// The subscribers of an event that logics fire.
template <class E>
class EventsHub final : public tuva::Implements<tuva::ISubscriptionTo<E>>, public tuva::PlainEventList<E> {
public:
    tuva::result_t Subscribe(E* sink) override { return tuva::PlainEventList<E>::Subscribe(sink); }
    tuva::result_t Unsubscribe(E* sink) override { return tuva::PlainEventList<E>::Unsubscribe(sink); }
};

// --- Records ------------------------------------------------------------------------------------------

struct EventRecord {
    tuva::InterfaceId events;
    // Creates a hub, and returns its interface in `address`. Null for events with their own source.
    tuva::InterfacePtr<tuva::IObject> (*makeHub)(void** address);

    template <class E>
    static constexpr EventRecord Of() {
        if constexpr (!tuva::kHasHub<E>) return {E::kIid, nullptr};
        return {E::kIid, [](void** address) -> tuva::InterfacePtr<tuva::IObject> {
                    auto hub = tuva::Make<EventsHub<E>>();
                    *address = static_cast<tuva::ISubscriptionTo<E>*>(hub.get());
                    return hub;
                }};
    }
};

namespace detail {

template <class List>
struct Ids;
template <class... I>
struct Ids<TypeList<I...>> {
    static constexpr std::array<tuva::InterfaceId, sizeof...(I)> all{I::kIid...};
};
template <class List>
struct Events;
template <class... E>
struct Events<TypeList<E...>> {
    static constexpr std::array<EventRecord, sizeof...(E)> all{EventRecord::Of<E>()...};
};

}  // namespace detail

// Describes a logic to the container before it is created.
struct LogicRegistryRecord {
    tuva::ClassId clsid;
    const char* name;
    bool managedByHost;
    std::uint32_t minimumOsVersion;  // as returned by GetOsVersionCode
    std::span<const tuva::InterfaceId> served, published;
    std::span<const EventRecord> listened, creating, fired;
    tuva::InterfacePtr<ILogic> (*create)(LogicBase::Context context);

    template <class L>
    static constexpr LogicRegistryRecord Of() {
        return {L::kClassId,
                L::kName,
                L::kManagedByHost,
                L::kMinimumOsVersion,
                detail::Ids<typename L::ServedList>::all,
                detail::Ids<typename L::PublishedList>::all,
                detail::Events<typename L::ListenedList>::all,
                detail::Events<typename L::CreatingList>::all,
                detail::Events<typename L::FiredList>::all,
                &Create<L>};
    }

    // The only way to create a logic. Tests may pass more constructor arguments.
    template <class L, class... Arguments>
    static tuva::InterfacePtr<ILogic> Create(LogicBase::Context context, Arguments... arguments) {
        auto* const logic = new L(std::move(context), std::move(arguments)...);
        auto holder = tuva::InterfacePtr<ILogic>::Adopt(logic);
        static_cast<LogicBase*>(logic)->FinishConstruction();
        logic->SubscribeToDeclared();
        return holder;
    }
};

// --- Dependencies -------------------------------------------------------------------------------------

namespace detail {

template <class I>
struct Slot : CachedInterface {};

template <class List>
struct Cache;
template <class... I>
struct Cache<TypeList<I...>> : Slot<I>... {};

template <class L, class Base, class Served, class Sinks>
struct Interfaces;
template <class L, class Base, class... I, class... E>
struct Interfaces<L, Base, TypeList<I...>, TypeList<E...>> : Base, Served<L, I>..., EventSink<L, E>... {
    using Base::Base;

protected:
    void* Find([[maybe_unused]] tuva::InterfaceId iid) {
        void* found = nullptr;
        static_cast<void>(((found = tuva::FindInterface<I>(static_cast<Served<L, I>*>(this), iid)) || ...));
        return found;
    }
};

template <class... Entries>
using BaseOf =
    std::conditional_t<(std::is_same_v<WithPipeline, Entries> || ...), LogicBaseWithPipeline, LogicBase>;

}  // namespace detail

// --- Logic --------------------------------------------------------------------------------------------

template <class Derived, class... Entries>
class Logic : public detail::Interfaces<
                  Derived, detail::BaseOf<Entries...>,
                  Joined<Pick<Serves, Entries...>, Pick<Publishes, Entries...>, Pick<Answers, Entries...>>,
                  Joined<Pick<Listens, Entries...>, Pick<Follows, Entries...>, Pick<CreatedBy, Entries...>>> {
public:
    using ServedList = Pick<Serves, Entries...>;
    using PublishedList = Pick<Publishes, Entries...>;
    using ListenedList = Joined<Pick<Listens, Entries...>, Pick<Follows, Entries...>>;
    using CreatingList = Pick<CreatedBy, Entries...>;
    using FiredList = Pick<Fires, Entries...>;
    static constexpr bool kManagedByHost = (std::is_same_v<ManagedByHost, Entries> || ...);
    static constexpr std::uint32_t kMinimumOsVersion = 0;  // redeclared by logics that need a newer Windows

    explicit Logic(LogicBase::Context context) : Base(std::move(context), Derived::kName) {}

    void ResolveDependencies() override {
        GetAll(RequiredList());
        FindAll(OptionalList());
    }

    void SubscribeToDeclared() {
        SubscribeToFollowed(Pick<Follows, Entries...>());
        SubscribeToCreators(CreatingList());
    }

protected:
    ~Logic() { this->AbandonConstruction(); }

    // Returns an interface of another logic or of the host. Throws if it isn't available.
    template <class I>
    I& Get() {
        if constexpr (RequiredList::template contains<I>) {
            return *Cached<I>(required_, detail::Source::Required);
        } else {
            static_assert(HostList::template contains<I>, "declare it with Requires<> or Uses<>");
            return *Cached<I>(host_, detail::Source::Host);
        }
    }

    // Returns null if the interface isn't available; never throws. Missing interfaces of Uses<> are looked up
    // again each time.
    template <class I>
    I* Find() {
        if constexpr (OptionalList::template contains<I>) {
            return Cached<I>(optional_, detail::Source::Optional);
        } else {
            static_assert(HostList::template contains<I>, "declare it with MayUse<> or Uses<>");
            return Cached<I>(host_, detail::Source::HostIfThere);
        }
    }

    template <class E>
    tuva::result_t Subscribe(LogicBase::Cookie* cookie = nullptr) {
        using Source = tuva::ISubscriptionTo<E>;
        E* const sink = SinkOf<E>();
        tuva::InterfacePtr<Source> source;
        tuva::result_t result = tuva::GetInterfaceNoThrow(*this->context().locator, source);
        if (tuva::Succeeded(result)) result = source->Subscribe(sink);
        return this->AddSubscription(
            result, [source, sink] { return source->Unsubscribe(sink); }, E::kIid, Source::kIid, cookie);
    }
    // Keeps a subscription that was made with the result `subscribed`, and ends it with the logic.
    template <class E, class Service>
    tuva::result_t KeepSubscription(tuva::result_t subscribed, Service& service,
                                    tuva::result_t (std::type_identity_t<Service>::*unsubscribe)(E*)) {
        return this->AddSubscription(
            subscribed,
            [service = tuva::InterfacePtr(&service), unsubscribe, sink = SinkOf<E>()] {
                return (service.get()->*unsubscribe)(sink);
            },
            E::kIid, Service::kIid);
    }
    template <class E>
    tuva::result_t Unsubscribe() {
        return LogicBase::Unsubscribe(E::kIid);
    }
    template <class E>
    bool IsSubscribed() const {
        return LogicBase::IsSubscribed(E::kIid);
    }

    // Returns the subscribers of an event. The first call creates the logics that are CreatedBy the event, so
    // constructors must not call it. Returns null if that fails, or if the logic first calls it after the
    // stop.
    template <class E>
    EventsHub<E>* Hub() {
        static_assert(FiredList::template contains<E>, "declare it with Fires<>");
        return static_cast<EventsHub<E>*>(
            Cached<tuva::ISubscriptionTo<E>>(hubs_, detail::Source::HostIfThere, tuva::kFiringIid<E>));
    }
    template <class E, class Result, class... Parameters, class... Arguments>
    void Fire(Result (E::*event)(Parameters...), Arguments&&... arguments) {
        if (EventsHub<E>* const hub = Hub<E>()) hub->Fire(event, std::forward<Arguments>(arguments)...);
    }

    template <class E>
    E* SinkOf() {
        return static_cast<EventSink<Derived, E>*>(static_cast<Derived*>(this));
    }

private:
    using Base = detail::Interfaces<Derived, detail::BaseOf<Entries...>,
                                    Joined<ServedList, PublishedList, Pick<Answers, Entries...>>,
                                    Joined<ListenedList, CreatingList>>;
    using RequiredList = Pick<Requires, Entries...>;
    using OptionalList = Pick<MayUse, Entries...>;
    using HostList = Pick<Uses, Entries...>;
    template <class... E>
    static TypeList<tuva::ISubscriptionTo<E>...> HubsOf(TypeList<E...>);

    template <class I>
    I* Cached(detail::Slot<I>& slot, detail::Source source, tuva::InterfaceId iid = I::kIid) {
        void* address;
        if (!slot.Load(address)) [[unlikely]]
            address = this->LogicBase::ResolveSlot(slot, iid, source);
        return static_cast<I*>(address);
    }

    void* FindServed(tuva::InterfaceId iid) final { return this->Base::Find(iid); }

    template <class... I>
    void GetAll(TypeList<I...>) {
        (static_cast<void>(Get<I>()), ...);
    }
    template <class... I>
    void FindAll(TypeList<I...>) {
        (static_cast<void>(Find<I>()), ...);
    }
    template <class... E>
    void SubscribeToFollowed(TypeList<E...>) {
        (tuva::Check(Subscribe<E>()), ...);
    }
    template <class... E>
    void SubscribeToCreators(TypeList<E...>) {
        static_assert((tuva::kHasHub<E> && ...), "events without a hub can't create logics: use Follows<>");
        ((std::ignore = Subscribe<E>()), ...);
    }

    detail::Cache<RequiredList> required_;
    detail::Cache<OptionalList> optional_;
    detail::Cache<HostList> host_;
    detail::Cache<decltype(HubsOf(FiredList()))> hubs_;
};

}  // namespace product_platform
