#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "registry_monitor_factory.h"
#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/calls.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/registry.h"

namespace registry_monitor {
namespace {

struct RegistryMonitorThreads : testing::Test {
    RegistryMonitorThreads() {
        machine.registry().Create(u"HKLM\\Software\\Product");
        locator->Add<tuva::ITracer>(tracer);
        tuva::Check(RegistryMonitorFactory(*locator).CreateRegistryMonitor(monitor));
    }

    std::uint32_t Watch(const char* path, KeyOperationMode mode, std::uint32_t flags) {
        return Watch({path, [this] { Count(); }, flags, mode});
    }
    std::uint32_t Watch(const RegistryObserverParams& params) {
        const int armings = machine.Calls("RegNotifyChangeKeyValue");
        std::uint32_t id = 0;
        EXPECT_EQ(monitor->AddObserver(params, &id), tuva::sOk);
        AwaitArmings(armings + 1);
        return id;
    }
    void Count() {
        std::scoped_lock lock(mutex);
        ++calls;
        changed.notify_all();
    }
    // Waits for this total of calls. Fails the test if there were more.
    void Await(int wanted) {
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return calls >= wanted; });
        EXPECT_EQ(calls, wanted);
    }
    // Waits until the monitor has armed its new observers and waits again.
    void AwaitArmings(int armings) {
        while (machine.Calls("RegNotifyChangeKeyValue") < armings ||
               tracer->lines().back().find("Starting waiting") == std::string::npos)
            std::this_thread::yield();
    }

    winapi::Machine machine;
    const tuva::InterfacePtr<tuva::testing::RecordingTracer> tracer =
        tuva::Make<tuva::testing::RecordingTracer>();
    const tuva::InterfacePtr<tuva::testing::Locator> locator = tuva::Make<tuva::testing::Locator>();
    tuva::InterfacePtr<IRegistryMonitor> monitor;
    std::mutex mutex;
    std::condition_variable changed;
    int calls = 0;
};

TEST_F(RegistryMonitorThreads, ReportsOnlyRequestedChanges) {
    const std::uint32_t id = Watch("HKLM\\Software\\Product", KeyOperationMode::Open, NotifyValueChanges);
    machine.registry().SetNumber(u"HKLM\\Software\\Product", u"v", 1);
    Await(1);
    machine.registry().Create(u"HKLM\\Software\\Product\\New");
    machine.registry().SetNumber(u"HKLM\\Software\\Product", u"v", 2);
    Await(2);
    EXPECT_EQ(monitor->DeleteObserverAndWait(id), tuva::sOk);
    EXPECT_EQ(monitor->DeleteObserverAndWait(id), tuva::eNotFound);
    machine.registry().SetNumber(u"HKLM\\Software\\Product", u"v", 3);
    Await(2);
}

TEST_F(RegistryMonitorThreads, ReportsOnceWhenAnAwaitedKeyIsCreatedOrDeleted) {
    Watch("HKLM\\Software\\A\\B", KeyOperationMode::WaitForCreation, NotifyValueChanges);
    machine.registry().Create(u"HKLM\\Software\\A\\B");
    Await(1);
    machine.registry().SetNumber(u"HKLM\\Software\\A\\B", u"v", 1);
    Await(2);
    machine.registry().Delete(u"HKLM\\Software\\A\\B");
    Await(3);
    machine.registry().Create(u"HKLM\\Software\\A\\B");
    Await(4);
}

TEST_F(RegistryMonitorThreads, WatchesAKeyThatIsRecreatedBeforeTheCallback) {
    constexpr char16_t kKey[] = u"HKLM\\Software\\Product";
    Watch("HKLM\\Software\\Product", KeyOperationMode::WaitForCreation, NotifyValueChanges);
    machine.Before("RegNotifyChangeKeyValue", [&] { machine.registry().Create(kKey); });
    machine.registry().Delete(kKey);
    Await(1);
    machine.registry().SetNumber(kKey, u"v", 1);
    Await(2);
}

TEST_F(RegistryMonitorThreads, ReportsAKeyCreatedWhileItsAncestorIsArmed) {
    machine.Before("RegNotifyChangeKeyValue", [&] { machine.registry().Create(u"HKLM\\Software\\A\\B"); });
    Watch("HKLM\\Software\\A\\B", KeyOperationMode::WaitForCreation, NotifyValueChanges);
    Await(1);
    EXPECT_EQ(monitor->Shutdown(), tuva::sOk);
    Await(1);
}

TEST_F(RegistryMonitorThreads, ServesTheOtherObserversWhenOneFailsOrEnds) {
    constexpr char kPath[] = "HKLM\\Software\\Product";
    std::uint32_t own = 0;
    const auto leave = [&] {
        EXPECT_EQ(monitor->DeleteObserverAndWait(own), tuva::sOk);
        Count();
    };
    own = Watch({kPath, leave, NotifyValueChanges});
    Watch({kPath, [] { throw std::runtime_error("no"); }, NotifyValueChanges});
    const std::uint32_t unarmed = Watch(kPath, KeyOperationMode::Open, 0x1);
    const std::uint32_t orphan = Watch("HKLM\\Software\\Gone", KeyOperationMode::Create, NotifyValueChanges);
    Watch(kPath, KeyOperationMode::Open, NotifyValueChanges);
    EXPECT_EQ(monitor->DeleteObserverAndWait(unarmed), tuva::eNotFound);

    machine.registry().Delete(u"HKLM\\Software\\Gone");
    Await(1);
    machine.registry().SetNumber(u"HKLM\\Software\\Product", u"v", 1);
    Await(3);
    machine.registry().SetNumber(u"HKLM\\Software\\Gone", u"v", 1);
    machine.registry().SetNumber(u"HKLM\\Software\\Product", u"v", 2);
    Await(4);
    EXPECT_EQ(monitor->Shutdown(), tuva::sOk);
    EXPECT_EQ(monitor->DeleteObserverAndWait(orphan), tuva::sOk);
    Await(4);
}

// Adding an observer can cut the thread's first pause short, so more than one wait must fail.
TEST_F(RegistryMonitorThreads, RetriesAFailedWaitAfterOneSecond) {
    const winapi::Fault noWait{.error = 6, .times = 1'000'000};
    machine.Fail("WaitForMultipleObjects", noWait);
    std::uint32_t id = 0;
    EXPECT_EQ(monitor->AddObserver({"HKLM\\Software\\Product", [this] { Count(); }, NotifyValueChanges}, &id),
              tuva::sOk);
    machine.clock().AwaitSleepers(1);
    machine.registry().SetNumber(u"HKLM\\Software\\Product", u"v", 1);
    winapi::ForgetFaults();
    machine.clock().Advance(std::chrono::seconds(1));
    Await(1);

    machine.Fail("WaitForMultipleObjects", noWait);
    EXPECT_EQ(monitor->DeleteObserverAndWait(id), tuva::sOk);
    EXPECT_EQ(monitor->Shutdown(), tuva::sOk);
}

TEST_F(RegistryMonitorThreads, RefusesInvalidAndExcessObservers) {
    const auto add = [&](const char* path, std::uint32_t flags, KeyOperationMode mode) {
        return monitor->AddObserver({path, [this] { Count(); }, flags, mode}, nullptr);
    };
    EXPECT_EQ(add("HKLM\\None", NotifyNameChanges, KeyOperationMode::Open), tuva::eFileNotFound);
    EXPECT_TRUE(Failed(add("hklm\\Software", NotifyNameChanges, KeyOperationMode::Open)));
    EXPECT_TRUE(Failed(add("HKLM\\Software", 0, KeyOperationMode::Open)));
    EXPECT_TRUE(Failed(add("HKLM\\None\\A", NotifyNameChanges, KeyOperationMode::WaitForCreation)));
    for (int i = 0; i < 62; ++i)
        EXPECT_EQ(add("HKLM\\Software\\Product", NotifyValueChanges, KeyOperationMode::Create), tuva::sOk);
    AwaitArmings(62);
    EXPECT_EQ(add("HKLM\\Software\\Product", NotifyValueChanges, KeyOperationMode::Open),
              tuva::eInsufficientResources);
    machine.registry().SetNumber(u"HKLM\\Software\\Product", u"v", 1);
    Await(62);
}

TEST_F(RegistryMonitorThreads, AddsAndDeletesObserversWhileKeysChange) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&, i] {
            const std::string path = "HKLM\\Software\\Product\\" + std::to_string(i);
            for (int round = 0; round < 30; ++round) {
                std::uint32_t id = 0;
                const auto mode = static_cast<KeyOperationMode>(round % 2 * 2);
                EXPECT_EQ(
                    monitor->AddObserver({path.c_str(), [] {}, NotifyNameChanges | WatchSubtree, mode}, &id),
                    tuva::sOk);
                machine.registry().Create(u"HKLM\\Software\\Product\\Shared");
                machine.registry().Delete(u"HKLM\\Software\\Product\\Shared");
                EXPECT_EQ(monitor->DeleteObserverAndWait(id), tuva::sOk);
            }
        });
    }
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(monitor->Shutdown(), tuva::sOk);
    EXPECT_EQ(monitor->Shutdown(), tuva::sOk);
}

}  // namespace
}  // namespace registry_monitor
