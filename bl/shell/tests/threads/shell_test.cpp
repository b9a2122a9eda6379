#include <future>

#include "bl/core/message_dispatcher.h"
#include "bl/migration/settings_control.h"
#include "bl/notifications/task_saving.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/shell/shell_service_facade.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "ostrel/records/request.h"
#include "testing/schedule_test.h"
#include "tuva/host/bases_info.h"
#include "tuva/host/self_defence.h"
#include "tuva/host/settings_control.h"
#include "winapi/machine/processes.h"

namespace bl::shell {

extern const product_platform::LogicRegistryRecord kShellServiceFacade;

namespace {

using namespace huxwend_common::authentication;
using namespace product_platform;
using namespace std::chrono_literals;
using antimalware::AVBasesInfo;
using testing::HasSubstr;
using tuva::eAccessDenied;
using tuva::eUnexpected;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;

struct Neighbours final
    : tuva::Implements<IPHandler, IPasswordProtectionManager, pp::IUiSessionsProvider, IExit,
                       tuva::ISettingsControl, tuva::ISelfDefenceControl, antimalware::IAVBasesInfoProvider> {
    result_t CheckPassword(IAuthenticationToken*, Reason reason) override {
        return Note("check " + std::to_string(static_cast<int>(reason)), verdict);
    }
    result_t IsPasswordProtectionEnabled() override { return protection; }
    result_t GetPasswordProtectionMode(PasswordProtectionMode&) override { return tuva::eNotImplemented; }
    result_t GetLogin(tuva::string16_t&) override { return tuva::eNotImplemented; }

    result_t GetUiSessions(tuva::vector_t<UiSessionInfo>& sessions) override {
        sessions.resize(hasUi);
        return Note("sessions", sessionsResult);
    }

    result_t Exit(const ExitRequest* request) override {
        return Note("exit " + std::to_string(static_cast<int>(request->reason)));
    }
    result_t Lock() override { return tuva::eNotImplemented; }
    result_t Unlock() override { return tuva::eNotImplemented; }
    result_t Subscribe(IExitSink*) override { return tuva::eNotImplemented; }
    result_t Unsubscribe(IExitSink*) override { return tuva::eNotImplemented; }

    result_t Import(std::u16string_view) override { return Note("import"); }
    result_t Export(std::u16string_view) override { return tuva::eNotImplemented; }
    result_t Import(std::u16string_view, std::uint32_t) override { return tuva::eNotImplemented; }
    result_t Export(std::u16string_view, std::uint32_t) override { return tuva::eNotImplemented; }

    result_t RegisterInvisibleProcess(std::uint32_t) override { return tuva::eNotImplemented; }
    result_t RegisterProtectedProcess(std::uint32_t) override { return tuva::eNotImplemented; }
    result_t IsActive() override { return tuva::eNotImplemented; }
    result_t IsFileProtected(std::u16string_view) override { return tuva::eNotImplemented; }
    result_t FollowSettings(const bool& reserved, bool& changed) override {
        return changed = !reserved, Note("follow");
    }

    result_t GetBasesInfo(AVBasesInfo& info) override { return info = bases, sOk; }

    result_t Note(const std::string& call, result_t answer = sOk) {
        const std::scoped_lock lock(mutex);
        return calls += call + ";", answer;
    }

    std::mutex mutex;
    std::string calls;
    result_t verdict = sOk, protection = sOk, sessionsResult = sOk;
    bool hasUi = false;
    AVBasesInfo bases{.state = AVBasesInfo::State::Loaded};
};

ost::cProfileEx Profile(std::u16string_view name, bool persistent) {
    ost::cProfileEx profile;
    profile.name = name;
    profile.persistent = persistent;
    profile.cfg.enabled = 1;
    return profile;
}

struct ShellTest : vesp::ScheduleTest {
    ShellTest() {
        Put<IPHandler>(neighbours);
        Put<IPasswordProtectionManager>(neighbours);
        Put<pp::IUiSessionsProvider>(neighbours);
        Put<IExit>(neighbours);
        Put<tuva::ISettingsControl>(neighbours);
        Put<tuva::ISelfDefenceControl>(neighbours);
        Put<antimalware::IAVBasesInfoProvider>(neighbours);
        Register(kShellServiceFacade);
    }

    InterfacePtr<IShellServiceFacade> shell() { return Get<IShellServiceFacade>(); }
    InterfacePtr<IShellServiceFacadeExt> ext() { return Get<IShellServiceFacadeExt>(); }
    std::string TakeCalls() { return std::exchange(neighbours->calls, {}); }
    bool IsEnabled(std::string_view profile) {
        bool enabled = false;
        EXPECT_EQ(taskManager->QueryProfileFlag(profile, enabled), ost::sOk) << profile;
        return enabled;
    }
    ost::cBLSettings Settings() {
        ost::cBLSettings settings;
        EXPECT_EQ(taskManager->GetProfileInfo("Product", settings), ost::sOk);
        return settings;
    }

    const InterfacePtr<Neighbours> neighbours = tuva::Make<Neighbours>();
};

// --- Password

TEST_F(ShellTest, RunsCommandsOnlyWithAValidToken) {
    const auto facade = shell();
    const struct {
        std::string calls;
        std::function<result_t()> command;
    } commands[] = {
        {"check 45;", [&] { return facade->Stop("Protection", nullptr); }},
        {"check 38;import;", [&] { return facade->Import(u"C:\\a.cfg", nullptr); }},
        {"check 27;exit 2;", [&] { return facade->Exit(nullptr); }},
    };
    for (const result_t verdict : {eUnexpected, PasswordProtectionDisabled, sFalse, sOk}) {
        neighbours->verdict = verdict;
        for (const auto& [calls, command] : commands) {
            EXPECT_EQ(command(), verdict == sFalse ? eAccessDenied : verdict);
            EXPECT_EQ(TakeCalls(), verdict == sOk ? calls : calls.substr(0, calls.find(';') + 1));
        }
        EXPECT_EQ(IsEnabled("Protection"), verdict != sOk);
    }
}

TEST_F(ShellTest, RefusesRequestsWhenPasswordProtectionIsUnknown) {
    const struct {
        result_t protection, verdict, known, sent;
        const char* calls;
    } cases[] = {
        {sFalse, eUnexpected, PasswordProtectionDisabled, sOk, ""},
        {eUnexpected, sOk, eUnexpected, eUnexpected, ""},
        {sOk, tuva::eNotReady, sOk, tuva::eNotReady, "check 43;"},
        {sOk, sOk, sOk, sOk, "check 43;"},
    };
    int asked = 0;
    const auto user = context->dispatcher->RegisterHandler(
        MessageDispatcher::Mode::Deciding, MessageDispatcher::Target::TaskManager,
        ost::MessageClass::Questions, [&](const ost::Message&) { return ++asked, ost::sDecided; });
    for (const auto& [protection, verdict, known, sent, calls] : cases) {
        neighbours->protection = protection, neighbours->verdict = verdict;
        EXPECT_EQ(shell()->IsPasswordProtected(), known);
        EXPECT_EQ(shell()->SendItemPairRequest(u"a", u"b", true, nullptr), sent);
        EXPECT_EQ(TakeCalls(), calls);
    }
    EXPECT_EQ(asked, 2);
}

TEST_F(ShellTest, TerminatesTheServiceOnlyWithAValidToken) {
    winapi::DWORD exitCode = 0;
    machine.processes().OnServiceEnd([&](winapi::DWORD code) { exitCode = code; });
    const auto fail = [facade = ext()] { return facade->GenerateFastFail(nullptr); };
    for (const result_t refused : {sFalse, PasswordProtectionDisabled, eUnexpected}) {
        neighbours->verdict = refused;
        EXPECT_EQ(fail(), eAccessDenied);
    }
    EXPECT_EQ(exitCode, 0);
    neighbours->verdict = sOk;
    EXPECT_THROW(std::ignore = fail(), winapi::ProcessEnded);
    EXPECT_EQ(exitCode, 10);
}

// --- Tasks and settings

TEST_F(ShellTest, DisablesPersistentTasksInsteadOfStoppingThem) {
    framework->AddProfile("Protection", Profile(u"Firewall", true));
    framework->AddProfile("Protection", Profile(u"FirewallGroup", false));
    EXPECT_EQ(ext()->StopProfile("Firewall"), sOk);
    EXPECT_TRUE(IsEnabled("Firewall"));
    EXPECT_FALSE(IsEnabled("FirewallGroup"));
    EXPECT_EQ(ext()->StopProfile("Updater"), sFalse) << "the task isn't running";
    EXPECT_TRUE(IsEnabled("Updater"));
    EXPECT_EQ(ext()->StopProfile("Nothing"), tuva::eNotFound);
    EXPECT_EQ(ext()->StopProfile(""), tuva::eInvalidArgument);
}

TEST_F(ShellTest, StoresChangesOfProductSettings) {
    bool changed = true;
    EXPECT_EQ(ext()->EnableSelfProtection(true, changed), sFalse);
    EXPECT_FALSE(changed);
    EXPECT_EQ(TakeCalls(), "");
    EXPECT_EQ(ext()->EnableSelfProtection(false, changed), sOk);
    EXPECT_TRUE(changed);
    EXPECT_EQ(TakeCalls(), "follow;");
    EXPECT_EQ(shell()->SetProductSettingsFlag(true), sOk);
    const ost::cBLSettings settings = Settings();
    EXPECT_EQ(settings.selfProtection, 0);
    EXPECT_EQ(settings.selfProtectionOff, 1);
    EXPECT_EQ(settings.productFlag, 1);
}

// --- Questions and waiting

TEST_F(ShellTest, ForwardsQuestionsToClients) {
    std::string asked;
    const auto user = context->dispatcher->RegisterHandler(
        MessageDispatcher::Mode::Deciding, MessageDispatcher::Target::TaskManager,
        ost::MessageClass::Questions, [&](const ost::Message& message) {
            char id[16];
            std::snprintf(id, sizeof(id), "%x", static_cast<unsigned>(message.id));
            asked = id;
            if (const auto* const one = ost::Cast<ost::ItemRequest>(message.record()))
                asked += " " + ost::ToUtf8(one->item) + "/" + ost::ToUtf8(one->senderName);
            if (const auto* const pair = ost::Cast<ost::ItemPairRequest>(message.record()))
                asked += " " + ost::ToUtf8(pair->first + pair->second) + std::to_string(pair->flag);
            asked += " " + std::to_string(ost::Cast<ost::RequestHeader>(message.record())->callerProcessId);
            return ost::sDecided;
        });
    const winapi::DWORD client = machine.processes().Add({.path = u"C:\\qmx.com"});
    const auto ask = [&](auto operation, auto... arguments) {
        const winapi::ScopedRpcCall call(client);
        EXPECT_EQ((shell().get()->*operation)(arguments...), sOk);
        return asked.substr(0, asked.rfind(' ')) + (asked.ends_with(" " + std::to_string(client)) ? "" : "?");
    };
    using Shell = IShellServiceFacade;
    EXPECT_EQ(ask(&Shell::SendItemRequest, u"thing"), "130312 thing/");
    EXPECT_EQ(ask(&Shell::SendItemPairRequest, u"a", u"b", true, nullptr), "130a00 ab1");
    EXPECT_EQ(ask(&Shell::SendGuiRequest), "130300 /gui");
    EXPECT_EQ(ask(&Shell::SendSafeBankingRequest, 7), "130300 SafeBanking/");
    EXPECT_EQ(ask(&Shell::SendEmptyRequest), "130200 /");
    EXPECT_EQ(shell()->SendEmptyRequest(), sOk);
    EXPECT_THAT(asked, testing::EndsWith(" " + std::to_string(winapi::GetCurrentProcessId())));
}

TEST_F(ShellTest, PollsOnceASecondWhileWaiting) {
    const auto wait = [&](std::uint32_t seconds) {
        result_t result = sOk;
        machine.clock().RunThrough([&, facade = shell()] { result = facade->WaitForUiConnected(seconds); });
        return result;
    };
    EXPECT_EQ(wait(0), tuva::eOperationTimeout);
    EXPECT_EQ(TakeCalls(), "");
    const auto begin = machine.clock().Uptime();
    EXPECT_EQ(wait(3), tuva::eOperationTimeout);
    EXPECT_EQ(TakeCalls(), "sessions;sessions;sessions;");
    EXPECT_EQ(machine.clock().Uptime() - begin, 3s);
    neighbours->hasUi = true;
    EXPECT_EQ(wait(3), sOk);
    neighbours->sessionsResult = eUnexpected;
    EXPECT_EQ(wait(3), eUnexpected);

    EXPECT_EQ(ext()->WaitForBasesLoaded(), sOk);
    neighbours->bases = AVBasesInfo{.state = AVBasesInfo::State::Loaded, .result = eUnexpected};
    auto loaded = std::async(std::launch::async, [facade = ext()] { return facade->WaitForBasesLoaded(); });
    Restart();
    EXPECT_EQ(loaded.get(), tuva::eNotReady);
}

TEST_F(ShellTest, ReturnsErrorsForMissingServices) {
    tuva::string16_t text;
    EXPECT_EQ(shell()->ConnectToTolk("ann", "secret"), tuva::eNotSupported);
    EXPECT_EQ(ext()->GetServiceFilters(text), tuva::eNotSupported);
    EXPECT_EQ(ext()->GetProductHotfix(text), tuva::eNotSupported);
    EXPECT_EQ(shell()->CallDriversTraceControl(1), tuva::eInterfaceNotSupported);
    EXPECT_THAT(Traces(), testing::Not(HasSubstr("secret")));
}

}  // namespace
}  // namespace bl::shell
