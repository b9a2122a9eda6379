#include <gtest/gtest.h>

#include <thread>

#include "host/framework/persistent_storage.h"
#include "tuva/text.h"
#include "winapi/machine.h"

namespace host {
namespace {

using namespace tuva;

TEST(PersistentStorageThreadsTest, KeepsAllValuesFromParallelThreads) {
    constexpr int kThreads = 4, kRounds = 50;
    const winapi::Machine machine;
    InterfacePtr<IPersistentStorage> storage;
    {
        PersistentStorages storages(u"C:\\Data", nullptr);
        ASSERT_EQ(storages.Open(ClassId{1}, storage), sOk);
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < kThreads; ++thread)
            threads.emplace_back([&, name = ToString(thread)] {
                InterfacePtr<IStorage> node;
                EXPECT_EQ(storage->AppendNode("shared", node), sOk);
                for (int round = 1; round <= kRounds; ++round) {
                    EXPECT_EQ(node->SetValue(name, round), sOk);
                    EXPECT_EQ(round % 10 ? sOk : storage->Flush(), sOk);
                }
            });
    }
    PersistentStorages again(u"C:\\Data", nullptr);
    ASSERT_EQ(again.Open(ClassId{1}, storage), sOk);
    InterfacePtr<IStorage> node;
    ASSERT_EQ(storage->GetNode("shared", node), sOk);
    for (int thread = 0; thread < kThreads; ++thread) {
        variant_t value;
        EXPECT_EQ(node->GetValue(ToString(thread), value), sOk);
        EXPECT_EQ(value, kRounds);
    }
}

}  // namespace
}  // namespace host
