/*
 * Tests how the sessions manager starts, shares and ends the prompt hosts, using simulated
 * processes and a simulated clock. Create blocks until a host registers, so it runs on another
 * thread while the test thread plays the started program and registers a FakeHost for it. The
 * semaphores tell the test when a program runs and when a second request has named its thread.
 * Timeouts pass when a test advances the clock.
 */
#include <future>
#include <semaphore>

#include "secure_desktop_fixture.h"
#include "tuva/windows/sync.h"
#include "winapi/machine/accounts.h"

namespace huxwend_common::secure_desktop {
namespace {

using namespace std::chrono_literals;
using Session = InterfacePtr<ISecureDesktopSession>;
using KeepAlive = InterfacePtr<ISecureDesktopSessionKeepAlive>;
using tuva::windows::WaitableHandle;

// The started program only runs; the test registers for it.
struct SessionsManagerTest : SecureDesktopFixture {
    struct Request {
        result_t result;
        Session session;
    };
    // Holds an open process handle, so the exit code can still be read after the process has
    // ended.
    struct Registered {
        InterfacePtr<FakeHost> host = tuva::Make<FakeHost>();
        KeepAlive keepAlive;
        winapi::DWORD id;
        WaitableHandle process;

        winapi::DWORD ExitCode() const {
            winapi::DWORD code = 0;
            return winapi::GetExitCodeProcess(process.get(), &code), code;
        }
    };

    SessionsManagerTest() {
        machine.processes().AddProgram(u"C:\\Product\\qmxui.exe", [this](const winapi::Program& program) {
            // The policy must know the id before the program runs; RegisterNext relies on this
            // when it reads started.
            EXPECT_EQ(policy->started, program.id);
            runs.release();
            // A process is signaled when it ends, so waiting for itself keeps the program running
            // until something terminates it.
            winapi::WaitForSingleObject(winapi::GetCurrentProcess(), winapi::INFINITE);
            return 0;
        });
    }
    // Runs after the locals of the test are gone, so a token, process or thread handle still open
    // now was leaked.
    ~SessionsManagerTest() override {
        Settle();
        for (const char* kind : {"Token", "Process", "Thread"})
            EXPECT_THAT(machine.OpenHandles(), testing::Each(testing::Not(testing::HasSubstr(kind))));
    }

    std::future<Request> Create(SessionId id, std::function<void()> before = [] {}) {
        return std::async(std::launch::async, [sessions = Service<ISecureDesktopSessions>(), id, before] {
            before();
            Request request;
            request.result = sessions->Create(id, request.session);
            return request;
        });
    }
    // Creates a second request, and returns when it waits.
    std::future<Request> Enqueue(SessionId id) {
        auto request = Create(id, [this] {
            winapi::SetThreadDescription(winapi::GetCurrentThread(), u"Second");
            named.release();
        });
        // The thread must have its name before AwaitIdle looks for it. Once it is idle, the
        // request is waiting inside Create.
        named.acquire();
        EXPECT_TRUE(machine.clock().AwaitIdle(u"Second", std::chrono::steady_clock::now() + 30s));
        return request;
    }
    result_t Register(winapi::DWORD process, ISecureDesktopSession* host, KeepAlive& keepAlive) {
        // The registry tells hosts apart by the calling process, so the registration has to look
        // like a call from it.
        const winapi::ScopedRpcCall call(process);
        return Service<ISecureDesktopSessionRegistry>()->RegisterSession(host, keepAlive);
    }
    // Registers a host for the next process, which exits when the host is canceled.
    Registered RegisterNext() {
        runs.acquire();
        Registered next{.id = policy->started};
        next.process =
            WaitableHandle(winapi::OpenProcess(winapi::PROCESS_ALL_ACCESS, winapi::FALSE, next.id));
        // Exit code 5 marks a host that ended because it was canceled, as opposed to one the
        // manager had to terminate.
        next.host->onCancel = [this, id = next.id] { machine.processes().End(id, 5); };
        EXPECT_EQ(Register(next.id, next.host.get(), next.keepAlive), sOk);
        return next;
    }
    static result_t Prompt(const Session& session) {
        std::int32_t verdict;
        return session->RequestSecureDesktopWithAdminPassword(verdict, false);
    }

    std::counting_semaphore<> runs{0}, named{0};
};

TEST_F(SessionsManagerTest, SharesOneHostAmongTheRequestsOfASession) {
    auto first = Create(1);
    const Registered started = RegisterNext();
    Session session = first.get().session;
    auto second = Enqueue(1);
    // The second request waits while the first holds the session. Releasing it must pass the same
    // host on instead of ending it; the single launch checked below confirms this.
    session.reset();
    session = second.get().session;
    EXPECT_EQ(Prompt(session), sOk);
    EXPECT_EQ(started.host->asked, "admin");

    KeepAlive none;
    const auto intruder = tuva::Make<FakeHost>();
    // A strange process is denied in session 1, where a host is expected from the started program,
    // and finds nothing to register for in session 2.
    EXPECT_EQ(Register(machine.processes().Add({u"C:\\x.exe", {}, 1}), intruder.get(), none),
              tuva::eAccessDenied);
    EXPECT_EQ(Register(machine.processes().Add({u"C:\\x.exe", {}, 2}), intruder.get(), none),
              tuva::eNotFound);
    for (int minute = 0; minute < 4; ++minute, Advance(1min)) EXPECT_EQ(started.keepAlive->Ping(), sOk);
    EXPECT_EQ(started.ExitCode(), winapi::STILL_ACTIVE);

    session.reset();
    EXPECT_EQ(started.ExitCode(), 5u);
    EXPECT_EQ(started.keepAlive->Ping(), tuva::eNotFound);
    EXPECT_EQ(started.keepAlive->UnregisterSession(), tuva::eNotFound);
    ASSERT_EQ(machine.processes().Launches().size(), 1u);
    const winapi::Program program = machine.processes().Launches().front();
    EXPECT_EQ(program.commandLine, u"\"C:\\Product\\qmxui.exe\" -securedesktop");
    EXPECT_EQ(std::tuple(program.flags, program.desktop, program.user, program.session),
              std::tuple(0x404u, u"winsta0\\default", "S-1-5-18", 1u));
}

TEST_F(SessionsManagerTest, StartsAnotherHostIfTheFirstNeverRegisters) {
    auto first = Create(1);
    runs.acquire();
    // Saved now because the next launch overwrites started.
    const winapi::DWORD absent = policy->started;
    auto second = Enqueue(1);
    // The first request gives up after two minutes without a registration. The second, already
    // waiting, then starts a program of its own, while the silent first one is left running.
    Advance(2min);
    EXPECT_EQ(first.get().result, tuva::eUnexpected);
    EXPECT_EQ(policy->timeouts, 1u);
    const Registered next = RegisterNext();
    EXPECT_EQ(second.get().result, sOk);
    EXPECT_TRUE(machine.processes().Find(absent));
}

TEST_F(SessionsManagerTest, TerminatesAHungHostWithoutBlockingOtherSessions) {
    auto request = Create(1);
    const Registered hung = RegisterNext();
    std::binary_semaphore hangs{0};
    // The cancel call cannot return before the process has ended, which is how a hung host
    // behaves.
    hung.host->onCancel = [&] { hangs.release(), std::ignore = hung.process.Wait(); };
    // Releasing the session blocks in that cancel call, so it is done on another thread, and
    // session 2 must still be served meanwhile.
    const std::jthread ends([session = request.get().session]() mutable { session.reset(); });
    hangs.acquire();

    request = Create(2);
    const Registered other = RegisterNext();
    EXPECT_EQ(Prompt(request.get().session), sOk);
    EXPECT_EQ(other.ExitCode(), 5u);

    machine.clock().Advance(2min);
    machine.clock().AwaitSleepers(1);  // until the manager waits for the process to exit
    EXPECT_EQ(hung.ExitCode(), winapi::STILL_ACTIVE);
    // Two minutes end the wait for the cancel call, and ten more seconds the wait for the process
    // to exit. It is then terminated with 0xFFFFFFFF, not the 5 of a canceled host.
    machine.clock().Advance(10s);
    EXPECT_EQ(hung.process.Wait(), sOk);
    EXPECT_EQ(hung.ExitCode(), 0xFFFFFFFF);
}

TEST_F(SessionsManagerTest, EndsTheHostAndAllRequestsOfARemovedSession) {
    const auto sessions = Service<ISecureDesktopSessions>();
    auto request = Create(1);
    const Registered started = RegisterNext();
    Session first = request.get().session;
    auto second = Enqueue(1);
    auto unserved = Create(2);
    // Takes the signal of the program started for session 2, which never registers, so that
    // request stays pending until RemoveSessions.
    runs.acquire();

    EXPECT_EQ(sessions->RemoveSession(3), sOk);
    // An unknown session is no error, but a remote id is rejected here.
    EXPECT_EQ(sessions->RemoveSession(kRemoteSession | 1), tuva::eBadCast);
    EXPECT_EQ(sessions->RemoveSession(1), sOk);
    EXPECT_EQ(started.ExitCode(), 5u);
    // The waiting request gets its turn only after this release. It does receive a session, but
    // prompting through it fails because the host has ended.
    first.reset();
    EXPECT_EQ(Prompt(second.get().session), tuva::eInvalidState);
    EXPECT_EQ(sessions->RemoveSessions(), sOk);
    EXPECT_EQ(unserved.get().result, tuva::eUnexpected);
}

TEST_F(SessionsManagerTest, TerminatesAHostThatCannotBeResumed) {
    machine.Fail("ResumeThread", {.error = winapi::ERROR_ACCESS_DENIED});
    EXPECT_EQ(Create(1).get().result, tuva::eAccessDenied);
    // The process had been created before resuming it failed, so it must not be left behind
    // suspended.
    EXPECT_FALSE(machine.processes().Find(policy->started));
    for (const char* call :
         {"CreateRestrictedToken", "SetTokenInformation", "CreateEnvironmentBlock", "CreateProcessAsUserW"}) {
        machine.Fail(call, {.error = winapi::ERROR_ACCESS_DENIED});
        EXPECT_EQ(Create(1).get().result, tuva::eAccessDenied) << call;
    }
    // The program releases runs as soon as it executes, so none of the failed attempts got that
    // far.
    EXPECT_FALSE(runs.try_acquire());
}

TEST_F(SessionsManagerTest, KeepsTheHostOfARemoteSessionForAnHour) {
    locator->Add<ost::IRemoteCallState>(tuva::Make<FakeRemoteCall>());
    constexpr SessionId kFar = kRemoteSession | 7;
    // For a remote session no program is started, so a request fails until a host has registered
    // by itself.
    EXPECT_EQ(Create(kFar).get().result, tuva::eUnexpected);
    const auto host = tuva::Make<FakeHost>();
    int cancelled = 0;
    host->onCancel = [&] { ++cancelled; };
    KeepAlive keepAlive;
    ASSERT_EQ(Register(0, host.get(), keepAlive), sOk);
    // Each use renews the hour. The prompts come at minutes 0 and 59, so the host is still there
    // at 118 and is canceled at 119, sixty minutes after the last one.
    for (int i = 0; i < 2; ++i, Advance(59min)) EXPECT_EQ(Prompt(Create(kFar).get().session), sOk);
    EXPECT_EQ(cancelled, 0);
    Advance(1min);
    EXPECT_EQ(cancelled, 1);
    EXPECT_EQ(keepAlive->Ping(), tuva::eNotFound);

    // The same host may register again after it has expired, and can then leave by itself before
    // the hour is over.
    ASSERT_EQ(Register(0, host.get(), keepAlive), sOk);
    EXPECT_EQ(keepAlive->UnregisterSession(), sOk);
    EXPECT_EQ(keepAlive->Ping(), tuva::eNotFound);
    EXPECT_EQ(policy->timeouts, 0u);
    EXPECT_TRUE(machine.processes().Launches().empty());
}

}  // namespace
}  // namespace huxwend_common::secure_desktop
