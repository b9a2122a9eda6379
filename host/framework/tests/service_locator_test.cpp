#include "host/framework/service_locator.h"

#include <gmock/gmock.h>

#include <future>

#include "host/framework/meta_info.h"
#include "host/framework/persistent_storage.h"
#include "host/framework/serializer.h"
#include "host/framework/settings_object.h"
#include "tuva/class_list.h"
#include "tuva/host/traffic_dumper.h"
#include "tuva/testing.h"
#include "winapi/machine.h"

namespace host {
namespace {

using testing::ElementsAre;
using tuva::ClassId;
using tuva::InterfaceId;
using tuva::InterfacePtr;
using tuva::result_t;
using Settings = tuva::TrafficDumperSettings;

constexpr ClassId kService{1}, kLogic{2};

struct IThing : tuva::IObject {
    static constexpr InterfaceId kIid{3};
    virtual result_t Init(const Settings& settings) = 0;
    virtual result_t Set(const Settings* settings) = 0;
};
std::vector<std::string> calls;

struct Thing final : tuva::Implements<IThing> {
    result_t Init(const Settings& settings) override {
        return calls.push_back(settings.enabled ? "init on" : "init off"), tuva::sOk;
    }
    result_t Set(const Settings* settings) override {
        return calls.push_back(settings->enabled ? "set on" : "set off"), tuva::sOk;
    }
    InterfacePtr<tuva::IServiceLocator> locator;
};

// A module with one service object, and with one logic while `logic` is set.
InterfacePtr<IThing> logic;
struct Factory final : tuva::Implements<tuva::IObjectFactory> {
    explicit Factory(ClassId made) : clsid(made) {}
    result_t CreateInstance(tuva::IServiceLocator* locator, InterfaceId iid, void** out) override {
        if (clsid == kLogic) return logic->QueryInterface(iid, out);
        const auto thing = tuva::Make<Thing>();
        thing->locator = InterfacePtr(locator);
        calls.push_back("made");
        return thing->QueryInterface(iid, out);
    }
    const ClassId clsid;
};
struct Classes final : tuva::Implements<tuva::module::IClassList, tuva::IObjectFactory> {
    result_t CreateInstance(tuva::IServiceLocator*, InterfaceId iid, void** out) override {
        return QueryInterface(iid, out);
    }
    ClassId GetClassServing(InterfaceId iid) override { return iid == IThing::kIid ? kService : ClassId{}; }
    bool IsShared(ClassId clsid) override { return clsid == kService; }
};
result_t GetFactory(tuva::IServiceLocator*, ClassId clsid, tuva::IObjectFactory** factory) {
    if (clsid == tuva::module::kClassListClass) return *factory = tuva::Make<Classes>().Detach(), tuva::sOk;
    if (clsid != kService && (clsid != kLogic || !logic)) return tuva::eNotImplemented;
    return *factory = tuva::Make<Factory>(clsid).Detach(), tuva::sOk;
}

struct Answering final : tuva::Implements<tuva::IServiceLocator> {
    explicit Answering(std::function<result_t()> given) : answer(std::move(given)) {}
    result_t GetInterface(InterfaceId, std::uint32_t, void**) override { return answer(); }
    const std::function<result_t()> answer;
};

struct ServiceLocatorTest : testing::Test {
    ServiceLocatorTest() {
        calls.clear();
        locator->SetModule(&GetFactory);
        locator->SetStorage([this](ClassId component) { return Storage(component); });
    }
    ~ServiceLocatorTest() override {
        logic.reset();
        locator->Close();
    }
    InterfacePtr<tuva::IPersistentStorage> Storage(ClassId component) {
        InterfacePtr<tuva::IPersistentStorage> storage;
        tuva::Check(storages.Open(component, storage));
        return storage;
    }
    InterfacePtr<IThing> Find(ClassId key = {}) { return tuva::TryGet<IThing>(*locator, Code(key)); }
    result_t AskForUnknown() {
        void* found;
        return locator->GetInterface(InterfaceId{0x77}, 0, &found);
    }

    winapi::Machine machine;
    PersistentStorages storages{u"C:\\Storages", tuva::Make<tuva::testing::RecordingTracer>()};
    const InterfacePtr<ServiceLocator> locator = tuva::Make<ServiceLocator>();
};

TEST_F(ServiceLocatorTest, SharesAServiceObjectUntilItIsUnused) {
    auto thing = Find();
    EXPECT_EQ(Find(kService), thing);
    EXPECT_EQ(locator->FreeUnusedServices(), tuva::sOk);
    EXPECT_EQ(Find(), thing);
    thing.reset();
    EXPECT_EQ(locator->Collect(), tuva::sOk);
    thing = Find();
    EXPECT_THAT(calls, ElementsAre("made", "made"));

    auto& own = *static_cast<Thing&>(*thing).locator;
    tuva::Check(tuva::Get<tuva::IPersistentStorage>(own)->SetValue("Mine", true));
    tuva::variant_t value;
    EXPECT_EQ(Storage(kService)->GetValue("Mine", value), tuva::sOk);

    const auto ofHost = tuva::Make<Thing>();
    locator->AddAll(ofHost);
    EXPECT_EQ(Find(), ofHost);
}

TEST_F(ServiceLocatorTest, RequestsALogicFromTheModuleEachTime) {
    EXPECT_EQ(Find(kLogic), nullptr);
    logic = tuva::Make<Thing>();
    EXPECT_EQ(Find(kLogic), logic);
    logic.reset();
    EXPECT_EQ(Find(kLogic), nullptr);
}

TEST_F(ServiceLocatorTest, AsksRegisteredLocatorsInOrder) {
    std::vector<InterfacePtr<Answering>> all;
    for (const result_t answer : {tuva::eInterfaceNotSupported, tuva::eNotReady, tuva::eProhibited})
        tuva::Check(locator->RegisterLocator(
            all.emplace_back(tuva::Make<Answering>([answer] { return answer; })).get()));
    EXPECT_EQ(AskForUnknown(), tuva::eNotReady);
    EXPECT_EQ(locator->UnregisterLocator(all[1].get()), tuva::sOk);
    EXPECT_EQ(locator->UnregisterLocator(all[1].get()), tuva::eNotFound);
    EXPECT_EQ(AskForUnknown(), tuva::eProhibited);
}

TEST_F(ServiceLocatorTest, WaitsForOtherThreadsWhenUnregisteringALocator) {
    std::promise<void> inside, leave;
    const auto slow =
        tuva::Make<Answering>([&] { return inside.set_value(), leave.get_future().wait(), tuva::eNotReady; });
    tuva::Check(locator->RegisterLocator(slow.get()));
    const auto asking = std::async(std::launch::async, [&] { return AskForUnknown(); });
    inside.get_future().wait();
    auto removing = std::async(std::launch::async, [&] { return locator->UnregisterLocator(slow.get()); });
    EXPECT_EQ(removing.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    leave.set_value();
    EXPECT_EQ(removing.get(), tuva::sOk);

    InterfacePtr<Answering> leaving;
    leaving = tuva::Make<Answering>(
        [&] { return tuva::Check(locator->UnregisterLocator(leaving.get())), tuva::eNotReady; });
    tuva::Check(locator->RegisterLocator(leaving.get()));
    EXPECT_EQ(AskForUnknown(), tuva::eNotReady);
}

TEST_F(ServiceLocatorTest, PassesSettingsToObjectsBeforeUseAndAfterChanges) {
    const auto services = tuva::Make<ServiceManager>(Storage(ClassId{1}),
                                                     tuva::Make<Serializer>(tuva::Make<MetaInfoProvider>()));
    DefineSettingsObject(*locator, *services, {u"Service", kService, tuva::any_struct_t(Settings())},
                         &IThing::Init, &IThing::Set);
    DefineSettingsObject(*locator, *services, {u"Logic", kLogic, tuva::any_struct_t(Settings())},
                         &IThing::Init, &IThing::Set);
    const auto store = [&](std::u16string_view name, bool enabled) {
        tuva::Check(services->SetServiceSettings(name, tuva::any_struct_t(Settings{enabled})));
    };

    logic = tuva::Make<Thing>();
    store(u"Logic", true);  // not requested yet
    Find(kLogic);
    Find(kLogic);
    store(u"Logic", false);
    EXPECT_THAT(std::exchange(calls, {}), ElementsAre("init on", "set off"));

    Find();
    std::ignore = locator->FreeUnusedServices();
    store(u"Service", true);
    Find();
    EXPECT_THAT(calls, ElementsAre("made", "init off", "made", "init on"));
}

}  // namespace
}  // namespace host
