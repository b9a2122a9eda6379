// Owns the logics: knows their records, creates and wires them when they are needed, and releases them.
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
    // Called with the interface of a logic right after its construction.
    using Customizer = std::function<void(tuva::IObject*)>;

    explicit factory_container(LogicBase::Context defaultContext);
    ~factory_container();

    // Throws when the class id, or an interface that only one logic may serve, is registered already.
    void Register(const LogicRegistryRecord& record);
    void SetCustomizer(tuva::ClassId clsid, Customizer customizer, tuva::InterfaceId iid = {});

    // False when no single logic serves the interface; with a class id, when that logic is unknown.
    bool FindInterface(tuva::InterfaceId iid, void** out, tuva::ClassId clsid);
    // Null instead of an exception. False after one.
    bool FindOptionalInterface(tuva::InterfaceId iid, void** out, tuva::ClassId clsid) noexcept;
    // For the host: events, and what logics publish.
    tuva::result_t GetInterface(tuva::InterfaceId iid, std::uint32_t serviceKey, void** out) noexcept;
    // For the host's requests by class id.
    tuva::result_t CreateInstance(tuva::IServiceLocator* locator, tuva::ClassId clsid, tuva::InterfaceId iid,
                                  void** out) noexcept;

    bool IsServiceManagerLogic(tuva::ClassId clsid) const;
    bool IsLongLiving(tuva::ClassId clsid) const;
    std::size_t CountLogics() const;  // that live

    void Launch();
    void CreateAllRegistered();
    // From now on nothing is created. Releases the logics that are not long-living.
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

    mutable std::mutex registrationLock_;  // guards what is registered
    std::unordered_map<tuva::ClassId, FactoryEntry> factories_;
    Providers exclusiveProviders_, publishedProviders_, serviceManagerProviders_;
    std::unordered_map<tuva::InterfaceId, Hub> hubs_;  // by the id to subscribe with

    mutable std::mutex instancesLock_;  // guards what lives
    std::condition_variable constructionEnded_;
    std::map<tuva::ClassId, LogicPtr> instances_;
    std::map<tuva::ClassId, std::thread::id> constructing_;
    std::map<std::thread::id, tuva::ClassId> waiting_;
    bool dependenciesResolved_ = false;
    int creationsInProgress_ = 0;
    bool stopping_ = false;
};

}  // namespace product_platform
