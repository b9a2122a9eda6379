// Tests the user interface and other clients with the whole product.
#include <future>
#include <semaphore>

#include "bl/product/password_crypt.h"
#include "host/process/access_point.h"
#include "ostrel/records/profile.h"
#include "testing/product/launches.h"
#include "testing/product/product_test.h"
#include "tuva/base64.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/processes.h"

namespace host {
namespace {

using testing::ContainsRegex;
using testing::Not;
using tuva::result_t;

struct Idler final : TaskRunner {
    ost::error_t Run(const ost::Serializable*, std::stop_token stop) override {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any().wait(lock, stop, [] { return false; });
        return ost::sOk;
    }
};

struct BridgeTest : ProductTest {
    BridgeTest() {
        host().framework->AddRunner("updater", std::make_shared<Idler>());
        Start();
    }
    // Connects as a program of the product that isn't the user interface.
    tuva::InterfacePtr<ost::IOstrelTmFacade> Connect() {
        const winapi::ScopedRpcCall call(
            machine.processes().Add({.path = u"C:\\Program Files\\Product\\qmx.com", .session = 1}));
        tuva::InterfacePtr<ost::IOstrelTmFacade> facade;
        tuva::Check(AccessPoint(host()).OpenTasks(nullptr, facade));
        return facade;
    }
    static ost::Blob ToBlob(const ost::Serializable& record) {
        ost::Blob blob;
        ost::PutToBlob(record, blob);
        return blob;
    }
    template <class T>
    T Stored(std::string_view profile) {
        T record;
        EXPECT_EQ(host().framework->taskManager().GetProfileInfo(profile, record), ost::sOk);
        return record;
    }
};

TEST_F(BridgeTest, RestartsACrashedUserInterfaceInItsSession) {
    Run("events");
    Run("task RollbackUpdate off");
    EXPECT_THAT(Run("tasks"), ContainsRegex("Updater +not run yet\nRollbackUpdate +turned off"));
    console().Run("task Updater start");
    Await("Task Updater: running");

    const winapi::Program first = LastLaunchForUser(machine);
    EXPECT_THAT(Run("ui crash"), HasSubstr("The user interface is running."));
    const winapi::Program second = LastLaunchForUser(machine);
    EXPECT_NE(second.id, first.id);
    EXPECT_EQ(second.session, first.session);
    EXPECT_EQ(second.path, first.path);
    EXPECT_THAT(Traces(), HasSubstr("Restarting client  " + std::to_string(first.id) + ", try number 0"));

    console().Run("task Updater stop");
    Await("Task Updater: stopped");
    EXPECT_THAT(Run("ui off"), HasSubstr("The user interface is off."));
    EXPECT_EQ(LastLaunchForUser(machine).id, second.id);
}

TEST_F(BridgeTest, ContinuesWhenAClientHangs) {
    struct Hanging final : tuva::Implements<ost::IOstrelMessageHandler> {
        result_t HandleMessage(ost::MessageClass, ost::MessageId, std::int64_t, ost::Blob&, bool&) override {
            begun.release();
            end.acquire();
            end.release();
            return tuva::sOk;
        }
        std::counting_semaphore<> begun{0}, end{0};
    };
    const auto hanging = tuva::Make<Hanging>();
    auto client = Connect();
    tuva::Check(client->RegisterTmMessageHandler(false, ost::MessageClass::Profiles, hanging.get()));
    auto started = std::async(std::launch::async, [&] { return Run("task Updater start"); });
    hanging->begun.acquire();
    machine.clock().Advance(std::chrono::seconds(5));
    EXPECT_EQ(started.get(), "");
    EXPECT_THAT(Run("tasks"), ContainsRegex("Updater +running"));
    client.reset();
    Stop();
    hanging->end.release();
}

TEST_F(BridgeTest, LetsAClientDisconnectInItsMessageHandler) {
    struct Leaving final : tuva::Implements<ost::IOstrelMessageHandler> {
        result_t HandleMessage(ost::MessageClass, ost::MessageId, std::int64_t, ost::Blob&, bool&) override {
            facade.reset();
            return tuva::sOk;
        }
        tuva::InterfacePtr<ost::IOstrelTmFacade> facade;
    };
    const auto leaving = tuva::Make<Leaving>();
    leaving->facade = Connect();
    tuva::Check(leaving->facade->RegisterTmMessageHandler(false, ost::MessageClass::Profiles, leaving.get()));
    EXPECT_EQ(Run("task Updater start"), "");
    EXPECT_THAT(Run("tasks"), ContainsRegex("Updater +running"));
}

TEST_F(BridgeTest, ReleasesAnUnregisteredMessageHandler) {
    struct Holder final : tuva::Implements<ost::IOstrelMessageHandler> {
        explicit Holder(bool& gone) : gone(gone) {}
        ~Holder() override { gone = true; }
        result_t HandleMessage(ost::MessageClass, ost::MessageId, std::int64_t, ost::Blob&, bool&) override {
            return tuva::sOk;
        }
        tuva::InterfacePtr<ost::IOstrelTmFacade> facade;
        bool& gone;
    };
    bool gone = false;
    auto holder = tuva::Make<Holder>(gone);
    holder->facade = Connect();
    const auto client = holder->facade;
    tuva::Check(client->RegisterTmMessageHandler(true, ost::MessageClass::Profiles, holder.get()));
    tuva::Check(client->RegisterMessageHandler(true, ost::MessageClass::Core, holder.get()));
    tuva::Check(client->UnregisterMessageHandler(ost::MessageClass::Profiles, holder.get()));
    tuva::Check(client->UnregisterMessageHandler(ost::MessageClass::Core, holder.get()));
    holder.reset();
    EXPECT_TRUE(gone);
}

TEST_F(BridgeTest, SendsPasswordsOnlyEncrypted) {
    struct Listener final : tuva::Implements<ost::IOstrelMessageHandler> {
        result_t HandleMessage(ost::MessageClass, ost::MessageId, std::int64_t, ost::Blob& parameter,
                               bool&) override {
            ost::SerializablePtr record;
            ost::GetFromBlob(parameter, record);
            EXPECT_EQ(record.As<ost::cProfile>()->cfg.runAs.password, u"");
            return ++heard, tuva::sOk;
        }
        std::atomic<int> heard = 0;
    };
    const auto listener = tuva::Make<Listener>();
    tuva::InterfacePtr<ost::IOstrelTmFacade> client;
    tuva::Check(Get<ost::IOstrelTmShellExFacadeFactory>()->CreateTmFacade(client));
    tuva::Check(client->RegisterTmMessageHandler(true, ost::MessageClass::Profiles, listener.get()));
    const auto crypt = Get<product_platform::IPasswordCrypt>();
    const auto passwordIn = [](const ost::Blob& blob) {
        ost::SerializablePtr record;
        ost::GetFromBlob(blob, record);
        return ost::ToUtf8(record.As<ost::cCfg>()->runAs.password);
    };

    tuva::vector_t<std::uint8_t> bytes;
    tuva::Check(crypt->Protect(u"open sesame", bytes));
    ost::cCfg config(ost::kRunAsMember);
    config.runAs.password = ost::String(tuva::text::EncodeBase64(bytes));
    ASSERT_EQ(client->SetProfileInfo("Updater", ToBlob(config), 0), tuva::sOk);
    EXPECT_GT(listener->heard, 0);

    tuva::string16_t text(Stored<ost::cCfg>("Updater").runAs.password);
    EXPECT_NE(text, u"open sesame");
    tuva::Check(crypt->LegacyCryptoHelperCryptPassword(text, product_platform::secure::crypt_mode::Decrypt));
    EXPECT_EQ(text, u"open sesame");

    ost::Blob blob = ToBlob(ost::cCfg());
    tuva::Check(client->GetProfileInfo("Updater", blob));
    text.clear();
    tuva::Check(crypt->Unprotect(tuva::text::DecodeBase64(passwordIn(blob), {}), text));
    EXPECT_EQ(text, u"open sesame");

    tuva::Check(client->OpenTask(0, "Updater", 0));
    tuva::Check(client->GetTaskInfo(Stored<ost::cProfile>("Updater").taskId, blob));
    EXPECT_EQ(passwordIn(blob), "");
    EXPECT_THAT(Traces(), Not(HasSubstr("sesame")));
}

TEST_F(BridgeTest, RejectsTruncatedRequests) {
    const ost::Blob before = ToBlob(Stored<ost::cProfileEx>("Product"));
    ost::cProfileEx changed = Stored<ost::cProfileEx>("Product");
    changed.children.front().cfg.enabled = false;
    console().ui.Call([&](ost::IOstrelTmFacade& tasks) {
        for (ost::Blob cut = ToBlob(changed); !cut.empty();) {
            cut.resize(cut.size() * 9 / 10);
            EXPECT_EQ(tasks.SetProfileInfo("", cut, 0), tuva::eInvalidArgument) << cut.size();
            EXPECT_EQ(tasks.CloneProfile("Updater", 0, cut), tuva::eInvalidArgument) << cut.size();
        }
    });
    EXPECT_EQ(ToBlob(Stored<ost::cProfileEx>("Product")), before);
    EXPECT_THAT(Run("status"), HasSubstr("started"));
}

}  // namespace
}  // namespace host
