#include <condition_variable>
#include <thread>

#include "bl/notifications/task_saving.h"
#include "bl/product/password_crypt.h"
#include "bridge_fixture.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/updater.h"
#include "ostrel/services.h"
#include "tuva/base64.h"
#include "tuva/windows/thread_priority.h"
#include "tuva/windows/token.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/registry.h"

namespace bl::bridge {
namespace {

using namespace ost;
using ost::error_t;
using product_platform::secure::crypt_mode;
using tuva::InterfacePtr;
using tuva::result_t;

bool IsImpersonating() {
    tuva::windows::AccessToken token;
    return Succeeded(tuva::windows::OpenCurrentThreadToken(token));
}

// "secret" is stored as "#secret", and sent as the bytes "!secret".
struct FakeCrypt final : tuva::Implements<product_platform::IPasswordCrypt> {
    result_t Crypt(tuva::string16_t& text, crypt_mode mode) override {
        if (mode == crypt_mode::Encrypt) return text.insert(0, u"#"), tuva::sOk;
        if (!text.starts_with(u"#")) return tuva::eInvalidArgument;
        return text.erase(0, 1), tuva::sOk;
    }
    result_t LegacyCryptoHelperCryptPassword(tuva::string16_t& text, crypt_mode mode) override {
        impersonated.push_back(IsImpersonating());
        return Crypt(text, mode);
    }
    result_t Protect(std::u16string_view text, tuva::vector_t<std::uint8_t>& bytes) override {
        if (!working) return tuva::eProhibited;
        bytes.assign(1, '!');
        bytes.insert(bytes.end(), text.begin(), text.end());
        return tuva::sOk;
    }
    result_t Unprotect(std::span<const std::uint8_t> bytes, tuva::string16_t& text) override {
        if (bytes.empty() || bytes[0] != '!') return tuva::eNotSupported;
        text.assign(bytes.begin() + 1, bytes.end());
        return tuva::sOk;
    }

    bool working = true;
    std::vector<bool> impersonated;
};

struct FakeController final : tuva::Implements<IOstrelTmFacadeSecurityController> {
    result_t Answer(const char* question) { return refused == question ? answer : tuva::sOk; }
    result_t IsSetProfileInfoApproved(std::string_view, const Serializable&) override {
        return Answer("set");
    }
    result_t IsGetProfileInfoApproved(std::string_view, const Serializable&) override {
        return Answer("get");
    }
    result_t IsCloneProfileApproved(std::string_view) override { return Answer("clone"); }
    result_t IsDeleteProfileApproved(std::string_view) override { return Answer("delete"); }
    result_t IsSetProfileStateApproved(std::string_view, TaskRequest) override { return Answer("state"); }
    result_t IsExitApproved() override { return Answer("exit"); }

    std::string_view refused;
    result_t answer = tuva::sFalse;
};

struct FakeExit final : tuva::Implements<product_platform::IExit> {
    result_t Exit(const product_platform::ExitRequest* request) override {
        reason = request->reason;
        return tuva::sOk;
    }
    result_t Lock() override { return tuva::sOk; }
    result_t Unlock() override { return tuva::sOk; }
    result_t Subscribe(product_platform::IExitSink*) override { return tuva::sOk; }
    result_t Unsubscribe(product_platform::IExitSink*) override { return tuva::sOk; }

    product_platform::ExitReason reason{};
};

struct Updater final : host::TaskRunner {
    error_t Run(const Serializable*, std::stop_token stop) override {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any().wait(lock, stop, [] { return false; });
        return sOk;
    }
};

class TmClientTest : public BridgeTest {
protected:
    TmClientTest() {
        framework.AddRunner("updater", std::make_shared<Updater>());
        locator->Add<product_platform::IPasswordCrypt>(crypt);
    }

    template <class T>
    T Stored(std::string_view profile) {
        T record;
        EXPECT_EQ(framework.taskManager().GetProfileInfo(profile, record), sOk);
        return record;
    }
    template <class T>
    T Get(IOstrelTmFacade& client, std::string_view profile) {
        Blob blob = ToBlob(T());
        EXPECT_EQ(client.GetProfileInfo(profile, blob), tuva::sOk);
        return FromBlob<T>(blob);
    }
    static cCfg WithPassword(std::string_view protectedText) {
        cCfg config(kRunAsMember);
        config.runAs.userName = u"somebody";
        config.runAs.password = String(tuva::text::EncodeBase64(
            {reinterpret_cast<const std::uint8_t*>(protectedText.data()), protectedText.size()}));
        return config;
    }

    const InterfacePtr<FakeCrypt> crypt = tuva::Make<FakeCrypt>();
};

TEST_F(TmClientTest, StoresPasswordsEncryptedAndSendsThemProtected) {
    const auto client = Client();
    const cCfg config = WithPassword("!secret");
    EXPECT_EQ(client->SetProfileInfo("Updater", ToBlob(config), 0), tuva::sOk);
    EXPECT_EQ(Stored<cCfg>("Updater").runAs.password, u"#secret");
    EXPECT_EQ(Get<cCfg>(*client, "Updater").runAs.password, config.runAs.password);
    const auto tree = Get<cProfileEx>(*client, "Product");
    const auto updater = std::ranges::find(tree.children, u"Updater", &cProfileEx::name);
    ASSERT_NE(updater, tree.children.end());
    EXPECT_EQ(updater->cfg.runAs.password, config.runAs.password);

    crypt->working = false;
    const Blob before = ToBlob(cCfg());
    Blob blob = before;
    EXPECT_EQ(client->GetProfileInfo("Updater", blob), tuva::eProhibited);
    EXPECT_EQ(blob, before);
}

TEST_F(TmClientTest, OmitsPasswordsThatCannotBeDecrypted) {
    cCfg config(kRunAsMember);
    config.runAs.password = u"damaged";
    ASSERT_EQ(framework.taskManager().SetProfileInfo("Updater", config, nullptr, 0), sOk);
    EXPECT_EQ(Get<cCfg>(*Client(), "Updater").runAs.password, u"");
}

TEST_F(TmClientTest, ConvertsPasswordsWithTheServicesIdentity) {
    const auto client = Client();
    machine.accounts().RunAs(u"User", [&] {
        EXPECT_EQ(
            client->SetProfileInfo("Updater", ToBlob(WithPassword("!secret")), ITaskManager::kStoreLater),
            tuva::sOk);
        Get<cCfg>(*client, "Updater");
        EXPECT_TRUE(IsImpersonating());
    });
    EXPECT_THAT(crypt->impersonated, testing::ElementsAre(false, false));
}

TEST_F(TmClientTest, SetsTheProfilesOfAListUntilOneFails) {
    cCfgEx list;
    for (const char16_t* const name : {u"Updater", u"Missing", u"RollbackUpdate"}) {
        cCfgEx& child = list.children.emplace_back(kRunAsMember);
        child.name = name;
        child.runAs.userName = u"somebody";
    }
    EXPECT_EQ(Client()->SetProfileInfo("", ToBlob(list), 0), tuva::eNotFound);
    EXPECT_EQ(Stored<cCfg>("Updater").runAs.userName, u"somebody");
    EXPECT_EQ(Stored<cCfg>("RollbackUpdate").runAs.userName, u"");
}

TEST_F(TmClientTest, ClonesAProfileWithANewConfiguration) {
    constexpr std::uint32_t kApplyConfig = 0x80000000;
    const auto client = Client();
    cProfile wanted;
    wanted.name = u"Second";
    wanted.cfg = WithPassword("!secret");
    Blob blob = ToBlob(wanted);
    EXPECT_EQ(client->CloneProfile("Updater", kApplyConfig | 1, blob), tuva::sOk);
    const auto clone = FromBlob<cProfile>(blob);
    EXPECT_EQ(clone.type, u"updater");
    EXPECT_EQ(clone.cfg.runAs.password, wanted.cfg.runAs.password);
    EXPECT_EQ(Stored<cCfg>("Second").runAs.password, u"#secret");

    // A failed request leaves the client's record unchanged, with its protected password.
    const Blob before = ToBlob(wanted);
    blob = before;
    EXPECT_EQ(client->CloneProfile("Updater", 0, blob), tuva::eAlreadyExists);
    EXPECT_EQ(blob, before);
    EXPECT_EQ(client->DeleteProfile("Second"), tuva::sOk);
    EXPECT_EQ(client->DeleteProfile("Second"), tuva::eNotFound);
}

TEST_F(TmClientTest, ReturnsClonesAsTheyAreStored) {
    constexpr std::uint32_t kApplyConfig = 0x80000000;
    cProfile wanted;
    wanted.cfg = Stored<cCfg>("Updater");
    wanted.cfg.enabled = 0;
    wanted.cfg.level += 1;
    wanted.cfg.schedule.type = 6;
    wanted.cfg.scheduleExtra.reserved5 = 7;
    Blob blob = ToBlob(wanted);
    ASSERT_EQ(Client()->CloneProfile("Updater", kApplyConfig, blob), tuva::sOk);
    EXPECT_EQ(ToBlob(FromBlob<cProfile>(blob).cfg), ToBlob(Stored<cCfg>("Updater$1")));
    EXPECT_EQ(Stored<cCfg>("Updater$1").schedule.type, 6);

    // Unlike cloning, setting a configuration can disable the task.
    EXPECT_EQ(Client()->SetProfileInfo("Updater$1", ToBlob(wanted.cfg), 0), tuva::sOk);
    EXPECT_EQ(ToBlob(Stored<cCfg>("Updater$1")), ToBlob(wanted.cfg));

    for (const SerializablePtr& unfit :
         {SerializablePtr(), SerializablePtr(std::make_unique<cBLSettings>())}) {
        wanted.cfg.settings = unfit;
        blob = ToBlob(wanted);
        EXPECT_TRUE(Failed(Client()->CloneProfile("Updater", kApplyConfig, blob)));
        EXPECT_EQ(Client()->DeleteProfile("Updater$2"), tuva::eNotFound);
    }
}

TEST_F(TmClientTest, RejectsMalformedRequestsWithoutChangingAnything) {
    const auto client = Client();
    const Blob good = ToBlob(cCfg()), store = ToBlob(Stored<cProfileEx>("Product"));
    Blob cut = good, tooLong = good, unknownType = good;
    cut.resize(cut.size() / 2);
    tooLong.push_back(0);
    unknownType[0] ^= 0x55;
    for (const Blob& bad : {Blob(), Blob(3, 0xFF), cut, tooLong, unknownType}) {
        const std::pair<const char*, result_t (*)(IOstrelTmFacade&, Blob&)> kRequests[] = {
            {"GetProfileInfo", [](auto& tm, auto& blob) { return tm.GetProfileInfo("Updater", blob); }},
            {"SetProfileInfo", [](auto& tm, auto& blob) { return tm.SetProfileInfo("Updater", blob, 0); }},
            {"CloneProfile", [](auto& tm, auto& blob) { return tm.CloneProfile("Updater", 0, blob); }},
            {"Exchange",
             [](auto& tm, auto& blob) { return tm.ExchangeProfileObject("Updater", -2, false, blob); }},
            {"GetTaskInfo", [](auto& tm, auto& blob) { return tm.GetTaskInfo(1, blob); }},
            {"SetTaskInfo", [](auto& tm, auto& blob) { return tm.SetTaskInfo(1, blob); }},
            {"AskAction",
             [](auto& tm, auto& blob) {
                 return blob.empty() ? tuva::eInvalidArgument : tm.AskAction(0, ActionId{1}, blob);
             }},
            {"SysSendMessage",
             [](auto& tm, auto& blob) {
                 return blob.empty() ? tuva::eInvalidArgument : tm.SysSendMessage({}, {}, blob);
             }},
        };
        for (const auto& [name, request] : kRequests) {
            Blob blob = bad;
            EXPECT_EQ(request(*client, blob), tuva::eInvalidArgument) << name << ", " << bad.size();
            EXPECT_EQ(blob, bad) << name;
        }
    }
    Blob noProfile = good;
    EXPECT_EQ(client->CloneProfile("Updater", 0, noProfile), tuva::eInvalidArgument);
    EXPECT_EQ(ToBlob(Stored<cProfileEx>("Product")), store);
}

TEST_F(TmClientTest, RefusesCallsThatTheSecurityControllerRejects) {
    const auto controller = tuva::Make<FakeController>();
    const auto exit = tuva::Make<FakeExit>();
    locator->Add<IOstrelTmFacadeSecurityController>(controller);
    locator->Add<product_platform::IExit>(exit);
    const auto ui = Ui();
    const Blob config = ToBlob(cCfg(kRunAsMember)), profile = ToBlob(cProfile());
    const std::pair<const char*, std::function<result_t()>> kRequests[] = {
        {"set", [&] { return ui->SetProfileInfo("Updater", config, 0); }},
        {"get", [&, blob = config]() mutable { return ui->GetProfileInfo("Updater", blob); }},
        {"clone", [&, blob = profile]() mutable { return ui->CloneProfile("Updater", 0, blob); }},
        {"delete", [&] { return ui->DeleteProfile("Updater$1"); }},
        {"state", [&] { return ui->SetProfileState("Updater", TaskRequest::Stop, 0, 0); }},
        {"exit", [&] { return ui->Exit(); }},
    };
    for (const result_t answer : {tuva::sFalse, tuva::eNotReady}) {
        controller->answer = answer;
        for (const auto& [name, request] : kRequests) {
            controller->refused = name;
            EXPECT_EQ(request(), answer == tuva::sFalse ? tuva::eProhibited : answer) << name;
        }
    }
    controller->refused = "state";
    EXPECT_EQ(ui->SetProfileStateAsync("Updater", TaskRequest::Stop, 0), tuva::eNotReady);
    EXPECT_EQ(Client()->SetProfileStateAsync("Updater", TaskRequest::Stop, 0), tuva::sFalse)
        << "the controller doesn't check this client";
    controller->refused = "";
    for (const auto& [name, request] : kRequests) EXPECT_GE(request(), tuva::sOk) << name;
    EXPECT_EQ(exit->reason, product_platform::ExitReason::AskedByUi);
    EXPECT_EQ(ui->UnregisterClient(), tuva::sOk);
}

TEST_F(TmClientTest, StartsSlowUpdatesWithLowPriority) {
    const auto client = Client();
    const auto handler = tuva::Make<FakeHandler>();
    EXPECT_EQ(client->RegisterTmMessageHandler(true, MessageClass::Profiles, handler.get()), tuva::sOk);
    const auto priorityOf = [&](const char16_t* fastUpdate, const std::function<result_t()>& request) {
        machine.registry().SetText(u"HKLM\\Software\\NorvaneLab\\QMX21.26\\environment", u"FastUpdate",
                                   fastUpdate);
        std::optional<int> priority;
        const auto caller = std::this_thread::get_id();
        handler->action = [&] {
            if (!priority && std::this_thread::get_id() == caller)
                priority = tuva::windows::GetNormalizedThreadPriority();
        };
        EXPECT_EQ(request(), tuva::sOk);
        EXPECT_EQ(client->SetProfileState("Updater", TaskRequest::Stop, 0, ~0u), tuva::sOk);
        handler->action = {};
        EXPECT_EQ(tuva::windows::GetNormalizedThreadPriority(), 0);
        return priority.value_or(99);
    };
    const auto start = [&] { return client->SetProfileState("Updater", TaskRequest::Start, 0, 0); };
    const auto open = [&] { return client->OpenTask(0, "Updater", 0); };
    const auto forUser = [&] { return client->SetProfileState("Updater", TaskRequest::StartForUser, 0, 0); };
    EXPECT_EQ(priorityOf(u"0", start), -1);
    EXPECT_EQ(priorityOf(u"0", open), -1);
    EXPECT_EQ(priorityOf(u"0", forUser), 0);
    EXPECT_EQ(priorityOf(u"1", start), 0);
}

TEST_F(TmClientTest, StartsTasksAndReportsTheirState) {
    const auto client = Client();
    EXPECT_EQ(client->OpenTask(0, "Missing", 0), tuva::eNotFound);
    EXPECT_EQ(client->OpenTask(0, "Updater", 0), tuva::sOk);
    const auto id = static_cast<std::uint32_t>(Get<cProfile>(*client, "Updater").taskId);
    TaskState state{};
    EXPECT_EQ(client->GetTaskState(id, state), tuva::sOk);
    EXPECT_EQ(state, TaskState::Running);
    Blob info = ToBlob(cProfileBase());
    EXPECT_EQ(client->GetTaskInfo(id, info), tuva::sOk);
    EXPECT_EQ(FromBlob<cProfileBase>(info).name, u"Updater");
    EXPECT_EQ(client->SetTaskInfo(id, ToBlob(UpdaterTaskSettings())), tuva::sOk);
    EXPECT_EQ(client->ReleaseTask(id), tuva::sOk);
    EXPECT_EQ(client->SetTaskState(id, TaskRequest{3}, 0), tuva::eInvalidArgument);
    EXPECT_EQ(client->SetTaskState(id, TaskRequest::Stop, 0), tuva::sOk);
    EXPECT_EQ(client->GetTaskState(99, state), tuva::eNotFound);

    bool enabled = true;
    EXPECT_EQ(client->EnableProfile("RollbackUpdate", false, false), tuva::sOk);
    EXPECT_EQ(client->QueryProfileFlag("RollbackUpdate", enabled), tuva::sOk);
    EXPECT_FALSE(enabled);
}

}  // namespace
}  // namespace bl::bridge
