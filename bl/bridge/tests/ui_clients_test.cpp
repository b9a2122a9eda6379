#include <chrono>

#include "bridge_fixture.h"
#include "tuva/host/processes.h"
#include "tuva/host/storage.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/registry.h"
#include "winapi/sessions.h"

namespace bl::bridge {
namespace {

using namespace std::chrono_literals;
using tuva::InterfacePtr;
using Facade = InterfacePtr<ost::IOstrelTmFacade>;

struct FakeProcesses final : tuva::Implements<tuva::app_ctrl::IProcessProvider, tuva::app_ctrl::IProcess> {
    tuva::result_t EnumProcesses(InterfacePtr<tuva::app_ctrl::IProcessEnumerator>&) override {
        return tuva::eNotSupported;
    }
    tuva::result_t GetProcessByPID(std::uint32_t, InterfacePtr<tuva::app_ctrl::IProcess>& process) override {
        process = InterfacePtr<tuva::app_ctrl::IProcess>(this);
        return tuva::sOk;
    }
    tuva::result_t GetImagePath(tuva::string16_t&) override { return tuva::eNotSupported; }
    tuva::result_t GetApplication(InterfacePtr<tuva::app_ctrl::IApplication>&) override {
        return tuva::eNotSupported;
    }
    tuva::result_t GetHostApplication(InterfacePtr<tuva::app_ctrl::IApplication>&) override {
        return tuva::eNotSupported;
    }
    tuva::result_t GetInfo(tuva::app_ctrl::ProcessInfo& info) override {
        if (broken) throw std::runtime_error("no command line");
        info.commandLine = u"qmxui.exe -splash /x -splash";
        return tuva::sOk;
    }

    bool broken = false;
};

class UiClientsTest : public BridgeTest {
protected:
    UiClientsTest() {
        for (const auto* const program : {kUi, kOther})
            machine.processes().AddProgram(program, [](const winapi::Program&) { return 0; });
    }

    void Crash(std::u16string_view program = kUi) {
        const winapi::DWORD process = StartUi(1, program);
        Facade facade;
        ASSERT_EQ(Connect(process, facade), tuva::sOk);
        machine.processes().End(process, 77);
    }
    std::size_t Launches() { return machine.processes().Launches().size(); }
    std::map<std::u16string, std::u16string> Environment() {
        return machine.processes().Launches().back().environment;
    }

    static constexpr char16_t kOther[] = u"C:\\Program Files\\Product\\viewer.exe";
};

TEST_F(UiClientsTest, RestartsACrashedUserInterfaceInItsSession) {
    locator->Add<tuva::app_ctrl::IProcessProvider>(tuva::Make<FakeProcesses>());
    const auto user = machine.accounts().Find(u"User")->sid;
    const std::u16string key = u"HKU\\" + std::u16string(user.begin(), user.end()) + u"\\Environment";
    machine.registry().SetText(key, u"windir", u"C:\\Temp");
    machine.registry().SetText(key, u"DOTNET_STARTUP_HOOKS", u"x");
    machine.registry().SetText(key, u"Own", u"kept");

    Crash();
    ASSERT_EQ(Launches(), 1);
    const winapi::Program ui = machine.processes().Launches().front();
    EXPECT_EQ(ui.path, kUi);
    EXPECT_EQ(ui.commandLine, u"qmxui.exe -hidden /x -hidden");
    EXPECT_EQ(ui.session, 1);
    EXPECT_EQ(ui.user, machine.accounts().Find(u"User")->sid);
    EXPECT_EQ(ui.desktop, u"winsta0\\default");
    EXPECT_EQ(ui.flags, winapi::CREATE_UNICODE_ENVIRONMENT);
    EXPECT_EQ(Environment()[u"windir"], u"C:\\Windows");
    EXPECT_EQ(Environment()[u"Own"], u"kept");
    EXPECT_EQ(Environment()[u"DOTNET_MULTILEVEL_LOOKUP"], u"0");
    EXPECT_FALSE(Environment().contains(u"DOTNET_STARTUP_HOOKS"));

    machine.processes().SetInJob(true);
    Crash();
    EXPECT_EQ(machine.processes().Launches().back().flags,
              winapi::CREATE_UNICODE_ENVIRONMENT | winapi::CREATE_BREAKAWAY_FROM_JOB);
}

TEST_F(UiClientsTest, RestartsOtherProgramsWhenTheirSessionIsReady) {
    machine.Fail("CreateProcessAsUserW", {.error = 233});
    machine.clock().RunThrough([this] { Crash(kOther); });
    ASSERT_EQ(Launches(), 1);
    EXPECT_EQ(machine.processes().Launches().front().commandLine, std::u16string(u"\"") + kOther + u"\"");
    EXPECT_FALSE(Environment().contains(u"DOTNET_MULTILEVEL_LOOKUP"));
}

TEST_F(UiClientsTest, PausesAfterThreeRestartsInARow) {
    for (int crash = 0; crash < 4; ++crash) {
        Crash();
        machine.clock().Advance(9min);
    }
    EXPECT_EQ(Launches(), 3);
    machine.clock().Advance(11min);
    Crash();
    EXPECT_EQ(Launches(), 4);
}

TEST_F(UiClientsTest, DoesNotRestartClientsThatUnregister) {
    Facade facade = Ui();
    EXPECT_EQ(facade->RegisterClient(), tuva::sOk);
    EXPECT_EQ(facade->UnregisterClient(), tuva::sOk);
    facade.reset();
    EXPECT_EQ(Launches(), 0);
}

TEST_F(UiClientsTest, AllowsOneUserInterfaceForEachSession) {
    const winapi::DWORD first = StartUi();
    Facade facade, refused;
    ASSERT_EQ(Connect(first, facade), tuva::sOk);
    const auto processes = tuva::Make<FakeProcesses>();
    processes->broken = true;  // must not be queried for a refused client
    locator->Add<tuva::app_ctrl::IProcessProvider>(processes);
    EXPECT_EQ(Connect(first, refused), tuva::eAlreadyExists);
    EXPECT_EQ(Connect(StartUi(), refused), tuva::eAlreadyExists);
    EXPECT_EQ(refused, nullptr);
    EXPECT_EQ(Launches(), 0) << "a refused client doesn't count as crashed";

    facade.reset();
    EXPECT_EQ(Launches(), 1) << "the first client is still registered";
    EXPECT_EQ(Connect(12345, refused), tuva::eInvalidArgument) << "no such process";
}

TEST_F(UiClientsTest, RefusesUserInterfacesAfterTheShutdown) {
    Facade facade = Ui(), other;
    EXPECT_EQ(factory.As<tuva::IShutdown>()->Shutdown(), tuva::sOk);
    facade.reset();
    EXPECT_EQ(Launches(), 0);
    EXPECT_EQ(Connect(StartUi(), other), tuva::eProhibited);
    const auto remote = factory.As<ost::IOstrelTmRemoteUiFacadeFactory>();
    EXPECT_EQ(remote->CreateTmFacade(other), tuva::eProhibited);
    EXPECT_NE(Client(), nullptr);
}

TEST_F(UiClientsTest, TakesTheSessionOfARemoteClientFromItsCall) {
    const auto remote = factory.As<ost::IOstrelTmRemoteUiFacadeFactory>();
    Facade facade;
    EXPECT_EQ(remote->CreateTmFacade(facade), tuva::Result(0x80070000 | winapi::RPC_S_NO_CALL_ACTIVE));
    const winapi::ScopedRpcCall call(StartUi(1));
    ASSERT_EQ(remote->CreateTmFacade(facade), tuva::sOk);

    static ost::Object* connected;
    connected = nullptr;
    ost::ObjectPtr listener;
    EXPECT_EQ(framework.root().CreateObject(ost::kPlainReceiverClass, listener), ost::sOk);
    const ost::MessageProcedure note = [](ost::Object&, const ost::Message& message) {
        connected = std::get<ost::Object*>(message.data);
        return ost::sOk;
    };
    EXPECT_EQ(listener->SetProperty(ost::PropertyId::MessageProcedure, note), ost::sOk);
    EXPECT_EQ(listener->CompleteCreation(), ost::sOk);
    EXPECT_EQ(framework.taskManager().Subscribe(ost::MessageClass::Core, false, *listener), ost::sOk);
    EXPECT_EQ(facade->RegisterClient(), tuva::sOk);
    ASSERT_NE(connected, nullptr);
    std::uint64_t session = 0, type = 9;
    EXPECT_EQ(GetProperty(*connected, ost::PropertyId::SessionId, session), ost::sOk);
    EXPECT_EQ(GetProperty(*connected, ost::PropertyId::ClientType, type), ost::sOk);
    EXPECT_EQ(session, 1);
    EXPECT_EQ(type, 0);
}

}  // namespace
}  // namespace bl::bridge
