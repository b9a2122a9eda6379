#include "host/framework/service_manager.h"

#include <gtest/gtest.h>

#include <future>

#include "host/framework/meta_info.h"
#include "host/framework/persistent_storage.h"
#include "host/framework/serializer.h"
#include "tuva/host/storage_tree.h"
#include "tuva/testing.h"
#include "winapi/machine.h"

namespace host {
namespace {

using tuva::any_struct_t;
using tuva::ClassId;
using tuva::result_t;

struct Settings {
    bool enabled = true;
    tuva::string16_t server;
    std::optional<std::uint32_t> days = {}, limit = {};
    any_struct_t extra = {};
    TUVA_RECORD(Settings, 0x51, enabled, server, days, limit, extra)
};

struct Sink final : tuva::Implements<tuva::ISettingsChangedEvent> {
    result_t OnSettingsChanged(ClassId, std::uint32_t revision, const any_struct_t& settings) override {
        servers.push_back(Cast<Settings>(settings).server);
        lastRevision = revision;
        return tuva::sOk;
    }
    result_t OnServiceSettingsChanged(std::u16string_view name) override {
        names.emplace_back(name);
        return tuva::sOk;
    }
    std::vector<tuva::string16_t> servers, names;
    std::uint32_t lastRevision = 0;
};

struct Modifier final : tuva::Implements<tuva::ISettingsModifier> {
    explicit Modifier(std::function<result_t(Settings&)> change) : change_(std::move(change)) {}
    result_t Modify(any_struct_t& settings) override { return change_(Cast<Settings>(settings)); }
    const std::function<result_t(Settings&)> change_;
};

struct ServiceManagerTest : testing::Test {
    static constexpr ClassId kVpn{0x77};

    tuva::InterfacePtr<ServiceManager> Start() {
        storages = std::make_unique<PersistentStorages>(u"C:\\ProgramData\\Product",
                                                        tuva::Make<tuva::testing::RecordingTracer>());
        tuva::InterfacePtr<tuva::IPersistentStorage> storage;
        tuva::Check(storages->Open(ClassId{1}, storage));
        auto manager =
            tuva::Make<ServiceManager>(storage, tuva::Make<Serializer>(tuva::Make<MetaInfoProvider>()));
        manager->Define(
            {.name = u"Vpn", .clsid = kVpn, .defaults = any_struct_t(Settings{true, u"default"})});
        return manager;
    }
    static tuva::string16_t ServerOf(ServiceManager& manager) {
        any_struct_t settings;
        tuva::Check(manager.GetServiceSettings(u"Vpn", settings));
        return Cast<Settings>(settings).server;
    }

    winapi::Machine machine;
    std::unique_ptr<PersistentStorages> storages;
};

TEST_F(ServiceManagerTest, StoresChangesAndNotifiesSubscribers) {
    auto manager = Start();
    const auto sink = tuva::Make<Sink>();
    std::ignore = manager->Subscribe(sink.get());
    const auto named = tuva::Make<Sink>();
    EXPECT_EQ(manager->SubscribeToService(u"Vpn", named.get()), tuva::sOk);
    EXPECT_EQ(ServerOf(*manager), u"default");

    std::uint32_t revision = 0;
    const auto change = [&](std::function<result_t(Settings&)> action) {
        return manager->UpdateServiceSettings(kVpn, 1, tuva::Make<Modifier>(std::move(action)).get(),
                                              revision);
    };
    EXPECT_EQ(change([](Settings& s) { return s.server = u"a", tuva::sOk; }), tuva::sOk);
    EXPECT_EQ(change([](Settings&) { return tuva::sOk; }), tuva::sOk);  // no change
    EXPECT_EQ(change([](Settings& s) { return s.server = u"b", tuva::eProhibited; }), tuva::eProhibited);
    EXPECT_EQ(sink->servers, (std::vector<tuva::string16_t>{u"a"}));
    EXPECT_EQ(named->names, (std::vector<tuva::string16_t>{u"Vpn"}));
    EXPECT_EQ(revision, 1);

    EXPECT_EQ(manager->TryUpdateServiceSettings(kVpn, 1, any_struct_t(Settings{true, u"c"}), 0),
              tuva::eNotMatched);
    EXPECT_EQ(manager->TryUpdateServiceSettings(kVpn, 1, any_struct_t(Settings{true, u"c"}), 1), tuva::sOk);

    manager.reset();
    manager = Start();
    EXPECT_EQ(ServerOf(*manager), u"c");
}

TEST_F(ServiceManagerTest, NotifiesInOrderWithoutHoldingALock) {
    const auto manager = Start();
    const auto store = [&](const char16_t* server) {
        return manager->SetServiceSettings(u"Busy", any_struct_t(Settings{true, server}));
    };
    manager->Define({.name = u"Busy",
                     .clsid = ClassId{0x78},
                     .defaults = any_struct_t(Settings()),
                     .deliver = [&](const any_struct_t& settings) {
                         if (Cast<Settings>(settings).server == u"first")
                             std::ignore = std::async(std::launch::async, store, u"second").get();
                     }});
    const auto sink = tuva::Make<Sink>();
    std::ignore = manager->Subscribe(sink.get());
    EXPECT_EQ(store(u"first"), tuva::sOk);
    EXPECT_EQ(sink->servers, (std::vector<tuva::string16_t>{u"first", u"second"}));
}

TEST_F(ServiceManagerTest, DiscardsAChangeThatCantBeStored) {
    const auto manager = Start();
    machine.Fail("WriteFile", {.error = 112});
    EXPECT_EQ(manager->SetServiceSettings(u"Vpn", any_struct_t(Settings{true, u"a"})), tuva::eOutOfSpace);
    EXPECT_EQ(ServerOf(*manager), u"default");
    EXPECT_EQ(manager->FlushSettings(), tuva::sOk);
    EXPECT_EQ(ServerOf(*Start()), u"default");
}

TEST_F(ServiceManagerTest, KeepsADamagedRecordWhenReplacingItAfterAFailedFlush) {
    const tuva::variant_t damaged = tuva::variant_t::Bytes{1, 2};
    std::ignore = Start();
    tuva::InterfacePtr<tuva::IPersistentStorage> storage;
    tuva::Check(storages->Open(ClassId{1}, storage));
    const auto node = tuva::storage::OpenNode(*storage, "Vpn");
    tuva::Check(node->SetValue("Settings", damaged));
    tuva::Check(node->SetValue("Revision", 1u));
    tuva::Check(storage->Flush());

    const auto manager = Start();
    tuva::Check(storages->Open(ClassId{1}, storage));
    tuva::Check(storage->SetValue("other", 1));
    machine.Fail("WriteFile", {.error = 112});
    EXPECT_EQ(manager->FlushSettings(), tuva::eOutOfSpace);
    EXPECT_EQ(manager->SetServiceSettings(u"Vpn", any_struct_t(Settings{true, u"a"})), tuva::sOk);
    tuva::variant_t kept;
    EXPECT_EQ(tuva::storage::OpenNode(*storage, "Vpn")->GetValue("Damaged", kept), tuva::sOk);
    EXPECT_EQ(kept, damaged);
    EXPECT_EQ(ServerOf(*Start()), u"a");
}

TEST_F(ServiceManagerTest, SetsTheRecordMembersThatFlagsName) {
    const auto manager = Start();
    // The serializer doesn't know the type of `extra`, so it can't read this member.
    const any_struct_t stored(Settings{.extra = any_struct_t(Settings())});
    EXPECT_EQ(manager->SetServiceSettings(u"Vpn", stored), tuva::sOk);
    const auto sink = tuva::Make<Sink>();
    std::ignore = manager->Subscribe(sink.get());
    const auto set = [&](ClassId service, const tuva::vector_t<tuva::ServiceFlag>& flags) {
        tuva::InterfacePtr<tuva::ISettingsTransaction> transaction;
        tuva::Check(manager->CreateTransaction(transaction));
        const result_t result = transaction->SetFlags(Code(service), flags);
        EXPECT_EQ(transaction->Commit(), tuva::sOk);
        return result;
    };
    EXPECT_EQ(
        set(kVpn, {{u"enabled", u"false"}, {u"server", u"flagged"}, {u"days", u"30"}, {u"limit", u"5"}}),
        tuva::sOk);
    any_struct_t settings;
    EXPECT_EQ(manager->GetServiceSettings(u"Vpn", settings), tuva::sOk);
    EXPECT_FALSE(Cast<Settings>(settings).enabled);
    EXPECT_EQ(Cast<Settings>(settings).days, 30);
    EXPECT_EQ(Cast<Settings>(settings).limit, 5);
    EXPECT_TRUE(Cast<Settings>(settings).extra);

    EXPECT_EQ(set(kVpn, {{u"unknown", u"1"}, {u"server", u"next"}}), tuva::eNotFound);
    EXPECT_TRUE(Failed(set(kVpn, {{u"enabled", u"perhaps"}})));
    EXPECT_EQ(set(ClassId{0x78}, {{u"enabled", u"true"}}), tuva::eNotFound);
    EXPECT_EQ(sink->servers, (std::vector<tuva::string16_t>{u"flagged", u"next"}));
}

TEST_F(ServiceManagerTest, RejectsInvalidRequestsWithoutChanges) {
    const auto manager = Start();
    manager->Define(
        {.name = u"Fixed", .clsid = ClassId{0x78}, .defaults = any_struct_t(Settings{}), .constant = true});
    manager->Define({.name = u"Bare", .clsid = ClassId{0x79}});
    any_struct_t settings;
    EXPECT_EQ(manager->GetServiceSettings(u"None", settings), tuva::eNotFound);
    EXPECT_EQ(manager->SetServiceSettings(u"Fixed", any_struct_t(Settings{})), tuva::eServiceIsConstant);
    EXPECT_EQ(manager->SetServiceSettings(u"Vpn", {}), tuva::eWrongServiceSettings);
    EXPECT_EQ(manager->GetServiceConfig(u"Bare", settings), tuva::eServiceHasNoSettings);
    EXPECT_EQ(ServerOf(*manager), u"default");
}

}  // namespace
}  // namespace host
