// The container that owns the logics: it creates them on demand, and releases them.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <vector>

#include "bl/core/logic.h"

namespace product_platform {

class factory_container {
public:
    using LogicPtr = tuva::InterfacePtr<ILogic>;
    // Called with an interface of a logic right after its construction.
    using Customizer = std::function<void(tuva::IObject*)>;

    explicit factory_container(LogicBase::Context defaultContext);
    ~factory_container();

    // Throws if the class ID, or an interface that only one logic may serve, is already registered.
    void Register(const LogicRegistryRecord& record);
    void SetCustomizer(tuva::ClassId clsid, Customizer customizer, tuva::InterfaceId iid = {});

    // Finds the logic that Serves the interface, or else the only one that Publishes it. Returns false if
    // there is none, or if the given class ID is unknown.
    bool FindInterface(tuva::InterfaceId iid, void** out, tuva::ClassId clsid);
    // Returns false and a null interface if FindInterface throws.
    bool FindOptionalInterface(tuva::InterfaceId iid, void** out, tuva::ClassId clsid) noexcept;
    // For the host, which gets only events and published interfaces.
    tuva::result_t GetInterface(tuva::InterfaceId iid, std::uint32_t serviceKey, void** out) noexcept;
    // For the host's requests by class ID.
    tuva::result_t CreateInstance(tuva::IServiceLocator* locator, tuva::ClassId clsid, tuva::InterfaceId iid,
                                  void** out) noexcept;

    bool IsServiceManagerLogic(tuva::ClassId clsid) const;
    bool IsLongLiving(tuva::ClassId clsid) const;
    std::size_t CountLogics() const;  // that still exist

    void Launch();
    void CreateAllRegistered();
    // Stops creating logics, and releases those that aren't long-living.
    void StartShutdown(bool resolveFirst);
    void ReleaseAllLogics();

private:
    struct FactoryEntry {
        const LogicRegistryRecord* record;
        Customizer customizer;
        tuva::InterfaceId customizerIid{};
    };
    struct Hub {
        tuva::InterfacePtr<tuva::IObject> object;
        void* address;
        std::vector<tuva::ClassId> creates;  // before the event is first fired
        bool subscribersCreated = false;
    };
    using Providers = std::unordered_multimap<tuva::InterfaceId, tuva::ClassId>;
    class Creation;

    void AddProvider(Providers& table, tuva::InterfaceId iid, tuva::ClassId clsid, bool only);
    void AddHub(const EventRecord& event, tuva::ClassId creates = {});
    tuva::ClassId FindUniqueProvider(tuva::InterfaceId iid) const;
    bool GetEventsHub(tuva::InterfaceId iid, void** out);
    LogicPtr FindInstance(tuva::ClassId clsid) const;
    LogicPtr GetOrCreate(tuva::ClassId clsid);
    LogicPtr Create(tuva::IServiceLocator* locator, tuva::ClassId clsid);
    LogicPtr Construct(tuva::IServiceLocator* locator, tuva::ClassId clsid);
    bool BeginConstruction(tuva::ClassId clsid);
    void EndConstruction(tuva::ClassId clsid, LogicPtr logic);
    void ResolveAllDependencies();
    void ReleaseLogics(bool longLivingToo);

    const LogicBase::Context defaultContext_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;

    mutable std::mutex registrationLock_;  // guards the registrations
    std::unordered_map<tuva::ClassId, FactoryEntry> factories_;
    Providers exclusiveProviders_, publishedProviders_, serviceManagerProviders_;
    std::unordered_map<tuva::InterfaceId, Hub> hubs_;  // by subscription ID

    mutable std::mutex instancesLock_;  // guards the rest
    std::condition_variable constructionEnded_;
    std::map<tuva::ClassId, LogicPtr> instances_;
    std::map<tuva::ClassId, std::thread::id> constructing_;
    std::map<std::thread::id, tuva::ClassId> waiting_;
    bool dependenciesResolved_ = false;
    int creationsInProgress_ = 0;
    bool stopping_ = false;
};

}  // namespace product_platform
