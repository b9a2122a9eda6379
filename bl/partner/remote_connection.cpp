#include "remote_connection.h"

#include <mutex>

#include "bl/core/meta_module_registrar.h"
#include "foreign_library.h"
#include "tuva/host/environment.h"
#include "tuva/host/tracer_configurator.h"
#include "tuva/paths.h"
#include "tuva/windows/environment.h"

namespace vesp {
namespace {

using namespace bl::partner;
using product_platform::MetaModuleRegistrar;
using tuva::Check;
using tuva::InterfacePtr;
using tuva::result_t;

// Also checks for null, because the suite isn't trusted.
template <class Source>
InterfacePtr<tuva::IServiceLocator> LocatorOf(Source& source) {
    InterfacePtr<tuva::IServiceLocator> locator;
    Check(source.GetServiceLocator(locator));
    Check(locator != nullptr);
    return locator;
}

// The loaded libraries. Each is declared before its objects, and so outlives them.
class RemoteServices {
public:
    RemoteServices(const tuva::ObjectEnvironment& own, std::u16string_view folder,
                   std::string_view productGuid)
        : own_(own), loaderModule_(LoadFrom(folder, kRemoteLoaderLibrary)) {
        auto* const getLoader = Resolve<GetRemoteTuvaLoader>(loaderModule_, "GetRemoteTuvaLoader");
        Check(getLoader(tuva::string16_t(folder).c_str(), tuva::GuidFromString(productGuid), loader_.Put()));
        Check(loader_ != nullptr);
        std::ignore = tuva::Guarded(tracer(), [&] { return ConfigureTracing(); });

        servicesModule_ = LoadFrom(folder, kRemoteServicesLibrary);
        Resolve<OSTSetAuthorizationData>(servicesModule_,
                                         "OSTSetAuthorizationData")(AuthorizationData().c_str());
        if (const auto published = loader_.As<IPublishedObjects>()) {
            Check(published->GetPublishedObject(kTaskManagerName, taskManager_));
            Check(taskManager_ != nullptr);
        } else {
            connect_ = Resolve<OSTGetConnectionByPublishedObjectName>(
                servicesModule_, "OSTGetConnectionByPublishedObjectName");
        }
        metaModule_.emplace(*LocatorOf(*loader_), tuva::filesystem::JoinPath(folder, kMetaInfoLibrary),
                            kSuiteGlobalObjects, kSuiteMetaInfoProviders,
                            MetaModuleRegistrar::Lifetime::Scope);
    }

    bool IsConnected() { return (taskManager_ && !taskManager_->IsRefreshNeeded()) || Refresh(); }

    InterfacePtr<IHuxAccessPoint> FindAccessPoint() {
        Check(taskManager_ != nullptr);
        auto accessPoint =
            tuva::TryGet<IHuxAccessPoint>(*LocatorOf(*taskManager_), IHuxAccessPoint::kServiceKey);
        if (!accessPoint) {
            TUVA_TRACE(tracer(), 300) << "AccessPoint id = 0x" << tuva::trace::hex
                                      << IHuxAccessPoint::kServiceKey << " is not available";
        }
        return accessPoint;
    }

private:
    tuva::ITracer* tracer() const { return own_.tracer.get(); }

    // Secret: don't trace it.
    tuva::string8_t AuthorizationData() const {
        return tuva::GetEnvironmentString(tuva::TryGet<tuva::IEnvironment>(*own_.locator).get(),
                                          "HuxRemoteAuthorizationData", kDefaultAuthorizationData);
    }

    // Sends the loader's traces to the product's channel.
    result_t ConfigureTracing() {
        InterfacePtr<tuva::ITracer> remoteTracer;
        result_t rc = TUVA_TRY(tracer(), tuva::GetInterfaceNoThrow(*LocatorOf(*loader_), remoteTracer));
        if (Failed(rc)) return rc;
        const auto remote = remoteTracer.As<tuva::ITracerConfigurator>();
        if (!remote) {
            TUVA_TRACE(tracer(), 600) << "Remote service does not support tracer configuration";
            return tuva::sFalse;
        }
        const auto ownTracer = tuva::Get<tuva::ITracer>(*own_.locator);
        InterfacePtr<tuva::ITracerConfigurator> own;
        std::uint32_t level = 0;
        InterfacePtr<tuva::ITracerChannel> channel;
        rc = TUVA_TRY(tracer(), ownTracer->QueryInterface(tuva::ITracerConfigurator::kIid, own.PutVoid()));
        if (Succeeded(rc)) rc = TUVA_TRY(tracer(), own->GetTraceLevel(level));
        if (Succeeded(rc)) rc = TUVA_TRY(tracer(), own->GetTracerChannel(channel));
        if (Succeeded(rc)) rc = TUVA_TRY(tracer(), remote->SetTracerChannel(channel.get()));
        if (Succeeded(rc)) rc = TUVA_TRY(tracer(), remote->SetTraceLevel(level));
        return rc;
    }

    bool Refresh() {
        if (!taskManager_) connect_(kAnyProcess, kTaskManagerName, taskManager_.Put());
        if (!taskManager_) return false;
        const result_t result = taskManager_->Refresh();
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "Refresh connection failed, rc = " << result;
        }
        return Succeeded(result);
    }

    const tuva::ObjectEnvironment& own_;
    const tuva::windows::Module loaderModule_;
    InterfacePtr<IRemoteTuvaLoader> loader_;
    tuva::windows::Module servicesModule_;
    InterfacePtr<IRemoteTaskManager> taskManager_;
    OSTGetConnectionByPublishedObjectName* connect_ = nullptr;  // for loaders that publish no task manager
    std::optional<MetaModuleRegistrar> metaModule_;
};

class HuxRemoteConnection final : public tuva::Implements<IHuxRemoteConnection> {
public:
    explicit HuxRemoteConnection(tuva::IServiceLocator& locator) : own_(locator, "hux_remote_connection") {}
    ~HuxRemoteConnection() override { Deinitialize(); }

    bool IsInitialized() override {
        std::scoped_lock lock(lock_);
        return services_ != nullptr;
    }

    void Initialize(std::u16string_view folder, std::string_view productGuid) override {
        TUVA_TRACE(own_.tracer.get(), 800) << "Initialize";
        std::scoped_lock lock(lock_);
        if (!services_) services_ = std::make_unique<RemoteServices>(own_, folder, productGuid);
        TUVA_TRACE(own_.tracer.get(), 800) << "Initialize complete";
    }

    bool IsConnected() override {
        std::scoped_lock lock(lock_);
        return services_ && services_->IsConnected();
    }

    bool GetAccessPoint(InterfacePtr<IHuxAccessPoint>& accessPoint) override {
        std::scoped_lock lock(lock_);
        accessPoint = services_ ? services_->FindAccessPoint() : nullptr;
        return accessPoint != nullptr;
    }

    void Deinitialize() override {
        TUVA_TRACE(own_.tracer.get(), 800) << "Deinitialize";
        std::unique_lock lock(lock_);
        auto services = std::move(services_);
        lock.unlock();
        services.reset();
        TUVA_TRACE(own_.tracer.get(), 800) << "Deinitialize complete";
    }

private:
    const tuva::ObjectEnvironment own_;
    std::mutex lock_;  // held during calls to the suite, whose libraries must stay loaded
    std::unique_ptr<RemoteServices> services_;
};

}  // namespace

InterfacePtr<IHuxRemoteConnection> MakeHuxRemoteConnection(tuva::IServiceLocator& locator) {
    return tuva::Make<HuxRemoteConnection>(locator);
}

}  // namespace vesp
