// A machine, a small host and the module's container around the logics under test.
//
//   struct KillSwitchTest : vesp::LogicTest {
//       KillSwitchTest() {
//           Put<IVpnConnectionController>(vpn);             // a fake, under the interface's id
//           Register(bl::vpn::kKillSwitch);
//       }
//       tuva::InterfacePtr<FakeVpn> vpn = tuva::Make<FakeVpn>();
//   };
//   TEST_F(KillSwitchTest, BlocksTheInternetWhileTheVpnIsLost) {
//       auto state = Get<IKillSwitchState>();               // creates the logic
//       Fire(&IVpnConnectionEvents::OnConnectionStateChanged, kLost);
//       Settle();                                           // its tasks have run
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

    // --- Before the logics exist
    void Register(const product_platform::LogicRegistryRecord& record) {
        container().Register(record);
        records_.push_back(&record);
        registered_.logics = records_;
    }
    // Lets the host make the service objects of a folder, as it does those of bl/core.
    void Register(const product_platform::Package& package) { packages_.push_back(&package); }
    // Serves a fake to the logics: as another logic's interface and as a service of the host alike.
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

    // What the logics find stored. Those that live don't look again.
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
    // Empty when nothing is stored there.
    template <class T>
    std::optional<T> Stored(std::string_view section, std::string_view name) {
        if (!IsStored(section, name)) return std::nullopt;
        return product_platform::PersistentParam<T>(*OpenStorage(), {section, name}).Get();
    }

    // --- Using them
    // An interface that a logic serves; the logic is created when there is none yet.
    template <class I>
    tuva::InterfacePtr<I> Get(tuva::ClassId clsid = {}) {
        tuva::InterfacePtr<I> found;
        context->container->GetRequiredInterface(I::kIid, found.PutVoid(), clsid);
        return found;
    }
    tuva::InterfacePtr<product_platform::ILogic> Create(const product_platform::LogicRegistryRecord& record) {
        return Get<product_platform::ILogic>(record.clsid);
    }
    // The subscribers of an event that logics fire, to ask them. Creates the logics that the event creates.
    template <class E>
    tuva::InterfacePtr<product_platform::EventsHub<E>> Hub() {
        tuva::InterfacePtr<tuva::ISubscriptionTo<E>> hub;
        tuva::Check(locator->GetInterface(tuva::kFiringIid<E>, 0, hub.PutVoid()));
        return tuva::InterfacePtr(static_cast<product_platform::EventsHub<E>*>(hub.get()));
    }
    // Fires an event of the host or of another logic, and creates the logics that it creates.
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

    // Returns when all tasks, pipelines and due timers have run.
    virtual void Settle();
    // Moves the clock, and settles.
    void Advance(winapi::Ticks100ns by);

    // Stops the product, and starts it again on the same machine with the same logics and fakes.
    virtual void Restart();
    // Releases the logics; for a fixture with members that they use to their end.
    void Stop();

    // What was traced, as one text.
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
    ost::ITaskManager* taskManager = nullptr;  // what the logics get
    std::atomic<bool> stopping = false;        // what IsStopping answers
    // Answers the messages that logics send from the product's object.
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
    product_platform::Package registered_;  // of these
    std::vector<const product_platform::Package*> packages_;
    std::shared_ptr<product_platform::factory_container> container_;
    tuva::InterfacePtr<tuva::IServiceLocator> decorator_;
};

}  // namespace vesp
