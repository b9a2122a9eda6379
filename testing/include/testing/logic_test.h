// A machine, a small host and the module's container for the logics under test.
//
//   struct KillSwitchTest : vesp::LogicTest {
//       KillSwitchTest() {
//           Put<IVpnConnectionController>(vpn);             // provides a fake
//           Register(bl::vpn::kKillSwitch);
//       }
//       tuva::InterfacePtr<FakeVpn> vpn = tuva::Make<FakeVpn>();
//   };
//   TEST_F(KillSwitchTest, BlocksTheInternetWhileTheVpnIsLost) {
//       auto state = Get<IKillSwitchState>();               // creates the logic
//       Fire(&IVpnConnectionEvents::OnConnectionStateChanged, kLost);
//       Settle();                                           // waits for its tasks
//       EXPECT_EQ(Stored<bool>("KillSwitch", "IsBlocked"), true);
//       Restart();
//       ...
//   }
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "bl/core/factory_container.h"
#include "bl/core/package.h"
#include "bl/core/persistent_param.h"
#include "bl/core/thread_pool.h"
#include "host/framework/environment.h"
#include "host/framework/events.h"
#include "host/framework/meta_info.h"
#include "host/framework/persistent_storage.h"
#include "host/framework/serializer.h"
#include "host/framework/service_locator.h"
#include "host/framework/timer.h"
#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"

namespace vesp {

class LogicTest : public testing::Test {
protected:
    LogicTest();
    ~LogicTest() override;

    // --- Setup
    void Register(const product_platform::LogicRegistryRecord& record) {
        container().Register(record);
        records_.push_back(&record);
        registered_.logics = records_;
    }
    // Lets the host create the service objects of a folder. Those of bl/core are always included.
    void Register(const product_platform::Package& package) { packages_.push_back(&package); }
    // Provides a fake to the logics, as another logic's interface and as a host service.
    template <class I>
    void Put(tuva::InterfacePtr<I> fake) {
        fakes_[I::kIid] = {tuva::InterfacePtr<tuva::IObject>(fake), fake.get()};
        locator->Add(std::move(fake));
    }
    template <class I, class T>
    void Put(const tuva::InterfacePtr<T>& fake) {
        Put(tuva::InterfacePtr<I>(fake));
    }
    // Lets the host fire this event.
    template <class E>
    void PutEvents() {
        Put<tuva::ISubscriptionTo<E>>(tuva::Make<host::Events<E>>());
    }

    // Stores a value for the logics. Existing logics don't read it again.
    template <class T>
    void Store(std::string_view section, std::string_view name, const T& value) {
        if constexpr (tuva::Serializable<T>) {
            tuva::vector_t<std::uint8_t> bytes;
            tuva::IBufferSerializer::Error error;
            tuva::Check(serializer_->Serialize({&value, &tuva::DescriptorOf<T>()}, bytes, error));
            StoreVariant(section, name, bytes);
        } else {
            StoreVariant(section, name, value);
        }
    }
    // Returns `std::nullopt` if nothing is stored.
    template <class T>
    std::optional<T> Stored(std::string_view section, std::string_view name) {
        if (!IsStored(section, name)) return std::nullopt;
        return product_platform::PersistentParam<T>(*OpenStorage(), {section, name}).Get();
    }

    // --- Use
    // Returns an interface that a logic serves, and creates the logic if necessary.
    template <class I>
    tuva::InterfacePtr<I> Get(tuva::ClassId clsid = {}) {
        tuva::InterfacePtr<I> found;
        context->container->GetRequiredInterface(I::kIid, found.PutVoid(), clsid);
        return found;
    }
    tuva::InterfacePtr<product_platform::ILogic> Create(const product_platform::LogicRegistryRecord& record) {
        return Get<product_platform::ILogic>(record.clsid);
    }
    // Returns the subscribers of an event that logics fire, and creates the logics `CreatedBy` it.
    template <class E>
    tuva::InterfacePtr<product_platform::EventsHub<E>> Hub() {
        tuva::InterfacePtr<tuva::ISubscriptionTo<E>> hub;
        tuva::Check(locator->GetInterface(tuva::kFiringIid<E>, 0, hub.PutVoid()));
        return tuva::InterfacePtr(static_cast<product_platform::EventsHub<E>*>(hub.get()));
    }
    // Fires an event of the host or another logic, and creates the logics `CreatedBy` it.
    template <class E, class Result, class... Parameters, class... Arguments>
    void Fire(Result (E::*event)(Parameters...), Arguments&&... arguments) {
        if constexpr (requires { E::kSubscriptionIid; }) {
            const auto source = tuva::Get<tuva::ISubscriptionTo<E>>(*locator);
            static_cast<host::Events<E>*>(source.get())->Fire(event, std::forward<Arguments>(arguments)...);
        } else {
            Hub<E>()->Fire(event, std::forward<Arguments>(arguments)...);
        }
    }
    template <class E>
    void Subscribe(E* sink) {
        tuva::Check(tuva::Get<tuva::ISubscriptionTo<E>>(*locator)->Subscribe(sink));
    }

    // Returns when all tasks, pipelines and due timers have finished.
    virtual void Settle();
    void Advance(winapi::Ticks100ns by);

    // Restarts the product on the same machine with the same logics and fakes.
    virtual void Restart();
    // Releases the logics. Call it in the destructor of a fixture whose members they use.
    void Stop();

    std::string Traces() const;

    product_platform::factory_container& container() { return *container_; }

    winapi::Machine machine;
    const tuva::InterfacePtr<tuva::testing::RecordingTracer> tracer =
        tuva::Make<tuva::testing::RecordingTracer>();
    const tuva::InterfacePtr<host::ServiceLocator> locator = tuva::Make<host::ServiceLocator>();
    const tuva::InterfacePtr<host::Environment> environment =
        tuva::Make<host::Environment>(u"SOFTWARE\\Product\\environment");
    const tuva::InterfacePtr<host::ThreadPoolFactory> pools = tuva::Make<host::ThreadPoolFactory>();
    const tuva::InterfacePtr<host::Timer> timer = tuva::Make<host::Timer>(pools);
    std::shared_ptr<product_platform::LogicContext> context;
    ost::ITaskManager* taskManager = nullptr;  // for the logics
    std::atomic<bool> stopping = false;        // result of IsStopping
    // Handles the messages that logics send from the product's object.
    std::function<tuva::result_t(ost::MessageClass, ost::MessageId)> onMessage;

private:
    class Gateway;
    struct Fake {
        tuva::InterfacePtr<tuva::IObject> owner;
        void* address;
    };

    void Start();

    product_platform::BlPersistentStorage OpenStorage();
    bool IsStored(std::string_view section, std::string_view name);
    void StoreVariant(std::string_view section, std::string_view name, const tuva::variant_t& value);

    const tuva::InterfacePtr<host::Serializer> serializer_ =
        tuva::Make<host::Serializer>(tuva::Make<host::MetaInfoProvider>());
    host::PersistentStorages storages_{u"C:\\Storages", tracer};
    std::map<tuva::InterfaceId, Fake> fakes_;
    std::vector<const product_platform::LogicRegistryRecord*> records_;
    product_platform::Package registered_;  // contains `records_`
    std::vector<const product_platform::Package*> packages_;
    std::shared_ptr<product_platform::factory_container> container_;
    tuva::InterfacePtr<tuva::IServiceLocator> decorator_;
};

}  // namespace vesp
