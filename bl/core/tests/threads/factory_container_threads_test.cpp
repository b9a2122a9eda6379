/*
 * Stresses the factory container from several threads. The first test registers a ring of 24
 * logics, each requiring the previous one, and starts the shutdown while threads request the last
 * node and fire events; afterwards no logic may be left. In the second test two threads construct
 * logics that need each other at the same moment, and an error must come instead of a deadlock.
 */
#include <thread>

#include "testing/logic_test.h"

namespace product_platform {
namespace {

using tuva::ClassId;
using tuva::InterfaceId;
using tuva::result_t;

constexpr int kLogics = 24;

template <int N>
struct INode : tuva::IObject {
    static constexpr InterfaceId kIid{0x6000 + N};
    virtual int Value() = 0;
};
struct ITickEvent : tuva::IObject {
    static constexpr InterfaceId kIid{0x6F00};
    virtual result_t OnTick() = 0;
};
struct ITockEvent : tuva::IObject {
    static constexpr InterfaceId kIid{0x6F01};
    virtual result_t OnTock() = 0;
};

// Each node requires the previous one, and the first requires the last.
template <int N>
class Node final : public Logic<Node<N>, Serves<INode<N>>, Requires<INode<(N + kLogics - 1) % kLogics>>,
                                CreatedBy<ITickEvent>, Listens<ITockEvent>, Fires<ITockEvent>> {
public:
    static constexpr ClassId kClassId{0xD000 + N};
    static constexpr char kName[] = "Node";
    using Node::Logic::Logic;

    // Node 0 ends the recursion, although it requires node 23. Each further node adds one, so node
    // N returns N + 1, and the last one, node 23, returns 24, which is kLogics.
    int Value() override {
        if constexpr (N == 0) return 1;
        return this->template Get<INode<(N + kLogics - 1) % kLogics>>().Value() + 1;
    }
    result_t OnTick() override {
        this->PushTask([this] { this->Fire(&ITockEvent::OnTock); });
        // Subscribes on a tick and not in the constructor, so subscriptions are made while other
        // threads fire events or stop the container.
        if (!this->template IsSubscribed<ITockEvent>()) std::ignore = this->template Subscribe<ITockEvent>();
        return tuva::sOk;
    }
    result_t OnTock() override {
        ++tocks_;
        return tuva::sOk;
    }

private:
    // Atomic because tasks queued by ticks from several threads may fire the event at the same
    // time.
    std::atomic<int> tocks_ = 0;
};

template <int... N>
void RegisterAll(factory_container& container, std::integer_sequence<int, N...>) {
    // One record per node, from Node<0> to Node<23>. Static storage keeps them valid after this
    // function returns.
    static constexpr LogicRegistryRecord records[] = {LogicRegistryRecord::Of<Node<N>>()...};
    for (const LogicRegistryRecord& record : records) container.Register(record);
}

struct FactoryContainerThreads : vesp::LogicTest {
    FactoryContainerThreads() { RegisterAll(container(), std::make_integer_sequence<int, kLogics>()); }
};

TEST_F(FactoryContainerThreads, StopsDuringRequestsAndEvents) {
    std::vector<std::thread> threads;
    std::atomic<int> refused = 0;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&, i] {
            for (int round = 0; round < 20; ++round) {
                try {
                    // Threads 1, 3, 5 and 7 request the last node, and the others fire ticks.
                    if (i % 2) {
                        EXPECT_EQ(Get<INode<kLogics - 1>>()->Value(), kLogics);
                    } else {
                        Fire(&ITickEvent::OnTick);
                    }
                } catch (const ProductStopping&) {
                    ++refused;
                }
                // Thread 7 still has nine rounds of requests to go after this, so some requests
                // surely come after the stop has begun.
                if (i == 7 && round == 10) container().StartShutdown(true);
            }
        });
    }
    for (auto& thread : threads) thread.join();
    EXPECT_GT(refused, 0);
    container().ReleaseAllLogics();  // although they use each other in a cycle
    Settle();                        // a running task may still hold the cycle
    EXPECT_EQ(container().CountLogics(), 0);
}

// If two threads need each other's logic, at least one gets an error, and neither waits forever.
template <int N>
struct IHalf : tuva::IObject {
    static constexpr InterfaceId kIid{0x7000 + N};
    virtual int Value() = 0;
};
std::atomic<int> arrived = 0;

template <int N>
class Half final : public Logic<Half<N>, Serves<IHalf<N>>, Requires<IHalf<1 - N>>> {
public:
    static constexpr ClassId kClassId{0xE000 + N};
    static constexpr char kName[] = "Half";
    explicit Half(LogicBase::Context context) : Half::Logic(std::move(context)) {
        // Neither constructor goes on until both have begun, so each asks for a logic that the
        // other thread is still building. The counter is not reset, so a repeated construction
        // passes the loop at once.
        ++arrived;
        while (arrived < 2) std::this_thread::yield();
        this->template Get<IHalf<1 - N>>();
    }
    int Value() override { return N; }
};

TEST_F(FactoryContainerThreads, ReportsAConstructionCycleBetweenThreads) {
    static constexpr LogicRegistryRecord first = LogicRegistryRecord::Of<Half<0>>(),
                                         second = LogicRegistryRecord::Of<Half<1>>();
    Register(first);
    Register(second);
    std::atomic<int> failed = 0;
    const auto request = [&](const LogicRegistryRecord& record) {
        try {
            Create(record);
        } catch (const tuva::CheckFailedException&) {
            ++failed;
        }
    };
    std::thread other([&] { request(first); });
    request(second);
    other.join();
    EXPECT_GE(failed, 1);
}

}  // namespace
}  // namespace product_platform
