// The suite as the product sees it: its libraries, and the objects that they provide.
#include <atomic>

#include "host/framework/meta_info.h"
#include "host/framework/service_locator.h"
#include "host/framework/tracer.h"
#include "host/partner/installation.h"
#include "host/process/installation.h"
#include "libraries.h"
#include "session.h"
#include "winapi/machine.h"
#include "winapi/machine/modules.h"

namespace host::partner {

using namespace vesp;
using tuva::InterfacePtr;
using tuva::result_t;

// Belongs to one run of the service, and returns 0x80000063 afterwards.
class PartnerFacade final
    : public tuva::Implements<IHuxPartnerFacade, IHuxPartnerUiControl, IHuxTier, IHuxProtection,
                              IHuxAntiBanner, IHuxAntiTracking, IHuxAntiTrackingSwitch> {
public:
    // The run is fixed for the object's lifetime. After a restart the product needs a new facade,
    // which it gets through a refreshed `TaskManager`.
    PartnerFacade(Suite& suite, Suite::Run run) : suite_(suite), run_(run) {}

    // Hides the interfaces that the setup lists as missing, although this class implements them.
    // The setup is read at each query, so a change also affects facades that the product already
    // holds.
    result_t QueryInterface(tuva::InterfaceId iid, void** out) override {
        if (!suite_.setup().missingQueries.contains(iid)) return Implements::QueryInterface(iid, out);
        return *out = nullptr, tuva::eInterfaceNotSupported;
    }

    result_t Register(IVespFacade* product, std::uint32_t version, std::uint32_t& cookie,
                      InterfacePtr<tuva::IObject>& registration) override {
        if (!product || version != 1) return tuva::eInvalidArgument;
        // The run number cut to 32 bits. It is set before the registration is attempted, so a
        // cookie alone doesn't mean success.
        cookie = static_cast<std::uint32_t>(run_);
        return suite_.Register(run_, *product, registration);
    }

    result_t GetUiControl(InterfacePtr<IHuxPartnerUiControl>& uiControl) override {
        // The facade is its own UI control, so the control ends with the same run.
        return WhileRunning([&] { uiControl = InterfacePtr<IHuxPartnerUiControl>(this); });
    }
    result_t Navigate(std::uint32_t controlId) override {
        return WhileRunning([&] { suite_.log_.windows.push_back(controlId); });
    }
    result_t NotifyEvent(HuxEvent event) override {
        return WhileRunning([&] { suite_.log_.events.push_back(event); });
    }

    result_t GetTierInfo(std::uint32_t& tierId, std::uint32_t& featureId) override {
        // Both numbers are read under one lock, so they belong to the same state of the setup.
        return WhileRunning([&] { tierId = suite_.setup_.tierId, featureId = suite_.setup_.featureId; });
    }
    result_t IsProtectionRunning(bool& running) override {
        // Protection has no setting of its own: it runs as long as the service does. Afterwards
        // the call fails and leaves `running` unchanged.
        return WhileRunning([&] { running = true; });
    }
    result_t GetAntiBannerState(HuxAntiBannerState& state) override {
        return WhileRunning([&] { state = suite_.setup_.antiBanner; });
    }
    result_t GetAntiTrackingState(HuxAntiTrackingState& state) override {
        return WhileRunning([&] { state = suite_.setup_.antiTracking; });
    }
    // With the state `Disabled`, this returns `sFalse` while `IsAntiTrackingSupported` returns
    // `sOk`.
    result_t IsAntiTrackingEnabled() override {
        return YesOrNo([](HuxAntiTrackingState state) { return state == HuxAntiTrackingState::Block; });
    }
    result_t IsAntiTrackingSupported() override {
        return YesOrNo([](HuxAntiTrackingState state) { return state != HuxAntiTrackingState::Unsupported; });
    }

    result_t GetAntiBannerSubscriptionIface(InterfacePtr<IHuxAntiBannerSubscription>& subscription) override {
        return OfSession(&Suite::Session::antiBanner, subscription);
    }
    result_t GetAntiTrackingSubscriptionIface(
        InterfacePtr<IHuxAntiTrackingSubscription>& subscription) override {
        return OfSession(&Suite::Session::antiTracking, subscription);
    }

private:
    // Runs `action` under the suite's mutex, and only during the facade's own run: a facade of run
    // 3 gets `eNotReady` when the current run is 0 or 4. Actions use the suite's fields directly;
    // they must not lock `mutex_` again, which isn't recursive, and should stay short.
    template <class Action>
    result_t WhileRunning(Action action) {
        std::scoped_lock lock(suite_.mutex_);
        if (suite_.run_ != run_) return tuva::eNotReady;
        return action(), tuva::sOk;
    }

    result_t YesOrNo(bool (*test)(HuxAntiTrackingState)) {
        HuxAntiTrackingState state;
        const result_t result = GetAntiTrackingState(state);
        // A failure returns before `test` reads `state`, which is then unset. Otherwise the answer
        // is the successful result for yes and `sFalse` for no, so callers must not take mere
        // success for yes.
        return Failed(result) || test(state) ? result : tuva::sFalse;
    }

    template <class Source, class Subscription>
    result_t OfSession(Source Suite::Session::* source, InterfacePtr<Subscription>& subscription) {
        std::shared_ptr<Suite::Session> session;
        // The result can be ignored, because a finished run leaves `session` null, as a missing
        // registration does. The shared pointer keeps the session alive after the mutex is
        // released, so `Use` runs without the suite's lock.
        std::ignore = WhileRunning([&] { session = suite_.session_.lock(); });
        if (!session) return tuva::eNotReady;
        return session->Use([&](auto&) { return subscription = *session.*source, tuva::sOk; });
    }

    Suite& suite_;
    const Suite::Run run_;
};

// Shared by the libraries: the suite, and the authorization of the process that loaded them.
class RemoteSide {
public:
    // Exports are plain functions without a context, so they find the suite here. They use the
    // pointer unchecked; `AddRemoteLibraries` must set it before one of them is called.
    static inline std::atomic<Suite*> suite = nullptr;  // of the current machine, for exports

    // Copies the text, which must not be null; a later call from the same process replaces it.
    static void SetAuthorizationData(const char* data) {
        std::scoped_lock lock(Shown()->mutex);
        Shown()->data = data;
    }

    // Returns 0 while the service is stopped, or if the process has sent wrong data.
    static Suite::Run Connect() {
        // Read anew each time, so a change of the expected data also invalidates connections that
        // exist: `TaskManager` compares its run with this result.
        const std::string expected = suite.load()->setup().authorizationData;
        std::scoped_lock lock(Shown()->mutex);
        return Shown()->data == expected ? suite.load()->CurrentRun() : 0;
    }

private:
    struct Authorization {
        std::mutex mutex;
        std::string data;
    };
    // Created at the first use in a process. Processes don't share it, so one that sent the right
    // data doesn't authorize another.
    static std::shared_ptr<Authorization> Shown() {
        static winapi::PerProcess<std::shared_ptr<Authorization>> shown;
        return shown.Get([] { return std::make_shared<Authorization>(); });
    }
};

namespace {

class AccessPoint final : public tuva::Implements<IHuxAccessPoint> {
public:
    // The facade is bound to `run` here, so an access point is of no use after that run.
    explicit AccessPoint(std::uint64_t run) : facade_(tuva::Make<PartnerFacade>(*RemoteSide::suite, run)) {}

    result_t GetInterface(tuva::InterfaceId iid, std::uint32_t serviceKey, void** out) override {
        // Only the partner facade can be requested directly. The query goes through the facade, so
        // `missingQueries` can hide even this interface; the tier, protection and blocking
        // interfaces are queried from the facade afterwards.
        if (iid == IHuxPartnerFacade::kIid && serviceKey == 0) return facade_->QueryInterface(iid, out);
        return *out = nullptr, tuva::eInterfaceNotSupported;
    }

private:
    const InterfacePtr<IHuxPartnerFacade> facade_;
};

// The product's handle on the connection. It starts without a run, so `Refresh` must succeed
// before `GetServiceLocator` does. If `Refresh` stored run 3 and the service restarts as run 4,
// `IsRefreshNeeded` returns true until another `Refresh` stores 4.
class TaskManager final : public tuva::Implements<IRemoteTaskManager> {
public:
    result_t GetServiceLocator(InterfacePtr<tuva::IServiceLocator>& result) override {
        if (IsRefreshNeeded()) return tuva::eNotReady;
        // Each call builds a new locator with its own facade, bound to the run that was stored by
        // the last `Refresh`.
        const auto locator = tuva::Make<ServiceLocator>();
        locator->Add<IHuxAccessPoint>(tuva::Make<AccessPoint>(run_), IHuxAccessPoint::kServiceKey);
        result = locator;
        return tuva::sOk;
    }
    bool IsRefreshNeeded() override { return run_ == 0 || run_ != RemoteSide::Connect(); }
    // The assignment is intended: a failed attempt stores 0, so the object also forgets the run it
    // had before.
    result_t Refresh() override { return (run_ = RemoteSide::Connect()) ? tuva::sOk : tuva::eNotReady; }

private:
    std::atomic<std::uint64_t> run_ = 0;
};

class Loader final : public tuva::Implements<IRemoteTuvaLoader, IPublishedObjects> {
public:
    Loader() {
        locator_->Add<tuva::ITracer>(tuva::Make<Tracer>());
        locator_->AddAll(tuva::Make<GlobalRegistry>());
        locator_->AddAll(tuva::Make<MetaInfoProvider>());
    }

    result_t QueryInterface(tuva::InterfaceId iid, void** out) override {
        // Unless the setup publishes objects, the loader denies this interface, and the product
        // has to get the task manager from the `GetConnection` export instead.
        if (iid != IPublishedObjects::kIid || RemoteSide::suite.load()->setup().loaderPublishesObjects)
            return Implements::QueryInterface(iid, out);
        return *out = nullptr, tuva::eInterfaceNotSupported;
    }

    result_t GetServiceLocator(InterfacePtr<tuva::IServiceLocator>& locator) override {
        return locator = locator_, tuva::sOk;
    }

    // The object connects at its first `Refresh`.
    result_t GetPublishedObject(const char* name, InterfacePtr<IRemoteTaskManager>& object) override {
        if (std::string_view(name) != kTaskManagerName) return tuva::eNotFound;
        return object = tuva::Make<TaskManager>(), tuva::sOk;
    }

private:
    const InterfacePtr<ServiceLocator> locator_ = tuva::Make<ServiceLocator>();
};

// Has no behavior; the product only needs to be able to create it.
struct GlobalObject final : tuva::Implements<tuva::IGlobalObject> {};

class MetaObjectFactory final : public tuva::Implements<tuva::IObjectFactory> {
public:
    explicit MetaObjectFactory(tuva::ClassId clsid) : clsid_(clsid) {}

    result_t CreateInstance(tuva::IServiceLocator* locator, tuva::InterfaceId iid, void** out) override {
        TUVA_TRACE(tuva::TryGet<tuva::ITracer>(*locator).get(), 700)
            << "product_metainfo\tCreating " << clsid_;
        if (std::ranges::count(kSuiteGlobalObjects, clsid_))
            return tuva::Make<GlobalObject>()->QueryInterface(iid, out);
        // The first provider describes the user's activity, and any other class the do-not-disturb
        // settings. There is no case for unknown classes, because `GetMetaObjectFactory` creates
        // factories only for the listed ones.
        const auto& payload = clsid_ == kSuiteMetaInfoProviders[0]
                                  ? tuva::DescriptorOf<UserImportantActivityInfo>()
                                  : tuva::DescriptorOf<DndModeSettings>();
        return tuva::Make<MetaInfoProvider>(std::vector{&payload})->QueryInterface(iid, out);
    }

private:
    const tuva::ClassId clsid_;
};

// --- Exports

result_t GetLoader(const char16_t* folder, const tuva::Guid& product, IRemoteTuvaLoader** loader) {
    // The folder is compared as a prefix, so a trailing backslash is accepted. The GUID must be
    // the one that the product info library returns as `RegistryRoot`. On success the caller owns
    // the loader, because `Detach` gives up the reference.
    if (!std::u16string_view(folder).starts_with(FolderOf(vx_product::id::Hux)) ||
        product != tuva::GuidFromString(kSuiteGuid))
        return tuva::eInvalidArgument;
    *loader = tuva::Make<Loader>().Detach();
    return tuva::sOk;
}

void GetConnection(std::uint32_t process, const char* name, IRemoteTaskManager** object) {
    // `Connect` serves only as a test here: with a stopped service or wrong data the caller gets
    // null. The run isn't passed on, so the new task manager still needs its own `Refresh`.
    const bool found =
        process == kAnyProcess && std::string_view(name) == kTaskManagerName && RemoteSide::Connect();
    *object = found ? tuva::Make<TaskManager>().Detach() : nullptr;
}

result_t GetMetaObjectFactory(tuva::IServiceLocator*, tuva::ClassId clsid, tuva::IObjectFactory** factory) {
    // An unknown class gets a null factory along with the error, so the caller never sees an old
    // pointer.
    const bool known =
        std::ranges::count(kSuiteGlobalObjects, clsid) || std::ranges::count(kSuiteMetaInfoProviders, clsid);
    *factory = known ? tuva::Make<MetaObjectFactory>(clsid).Detach() : nullptr;
    return known ? tuva::sOk : tuva::eNotImplemented;
}

}  // namespace

void AddRemoteLibraries(Suite& suite) {
    // Set before the exports are registered, because they rely on it. A later call for another
    // suite redirects all of them.
    RemoteSide::suite = &suite;
    const auto add = [](std::u16string_view library, std::vector<winapi::Export> exports) {
        winapi::Machine::Current().modules().AddForFile(PathIn(FolderOf(vx_product::id::Hux), library),
                                                        std::move(exports));
    };
    add(kRemoteLoaderLibrary, {{"GetRemoteTuvaLoader", &GetLoader}});
    add(kRemoteServicesLibrary, {{"OSTSetAuthorizationData", &RemoteSide::SetAuthorizationData},
                                 {"OSTGetConnectionByPublishedObjectName", &GetConnection}});
    add(kMetaInfoLibrary, {{"tuvaGetObjectFactory", &GetMetaObjectFactory}});
}

}  // namespace host::partner
