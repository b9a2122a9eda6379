#include "hung_detector.h"

#include <future>

#include "host/framework/documents.h"
#include "testing/logic_test.h"
#include "tuva/host/activity.h"
#include "tuva/host/hang_observer.h"
#include "tuva/text.h"
#include "wait_chain.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/system.h"

namespace bl::product {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using Node = winapi::WAITCHAIN_NODE_INFO;

constexpr char16_t kDataKey[] = u"HKLM\\Software\\NorvaneLab\\QMX21.26\\data";

struct HungDetectorTest : vesp::LogicTest {
    HungDetectorTest() {
        current = this;
        PutEvents<tuva::IActivityEvent>();
        machine.registry().SetText(kDataKey, u"Other", u"");
        machine.processes().OnServiceEnd([this](winapi::DWORD code) { ended.set_value(code); });
    }

    void LoadDumpWriter() {
        const auto getStack = [](std::uint32_t threadId, dump_writer::ThreadStack* stack) {
            stack->framesCaptured = threadId;
            return true;
        };
        const auto pulse = [] { current->calls.emplace_back("pulse"); };
        const auto write = [](std::uint32_t code, std::uintptr_t threadId, std::uintptr_t, std::uintptr_t) {
            current->calls.push_back("dump " + std::to_string(code) + " " + std::to_string(threadId));
            current->Fire(&tuva::IActivityEvent::OnActivity, 6, &code, u"C:\\kernel.dmp");
        };
        machine.modules().Add(u"dumpwriter.dll", {{"GetThreadStack", +getStack},
                                                  {"PulseDumpWriteEventViaKldw", +pulse},
                                                  {"WriteLiveKernelDump", +write}});
        machine.modules().SetLoaded(u"dumpwriter.dll");
    }
    void LetPass(std::chrono::seconds each, int times) {
        for (int i = 0; i < times; ++i) {
            machine.clock().AwaitSleepers(1);
            machine.clock().Advance(each);
        }
    }
    // Lets the watcher check the elapsed time, and expects no report.
    void ExpectNoReport(std::optional<HungDetector>& detector, std::chrono::seconds last) {
        std::promise<void> woke;
        machine.clock().AwaitSleepers(1);
        machine.Before("IsDebuggerPresent", [&] { woke.set_value(); });
        machine.clock().Advance(last);
        woke.get_future().wait();
        detector.reset();
        EXPECT_EQ(machine.Calls("TerminateProcess"), 0);
    }
    HungDetectorParameters Read(const std::string& block) {
        machine.files().Write(u"C:\\settings.xml", "<Settings><" + block + "/></Settings>");
        Put<tuva::IUpdatableSettingsSource>(tuva::Make<host::UpdatableSettingsSource>(u"C:\\settings.xml"));
        return ReadHungDetectorParameters(*locator);
    }
    static Node Lock(int type, int status, std::u16string_view name) {
        Node node{Node::TYPE(type), Node::STATUS(status)};
        name.copy(node.LockObject.ObjectName, std::size(node.LockObject.ObjectName));
        return node;
    }

    static inline HungDetectorTest* current;
    const std::uint32_t threadId = winapi::GetCurrentThreadId();
    std::vector<std::string> calls;
    std::promise<winapi::DWORD> ended;
};

TEST_F(HungDetectorTest, ReadsItsParametersFromTheServersSettings) {
    EXPECT_EQ(ReadHungDetectorParameters(*locator).timeoutMs, 0u);
    EXPECT_EQ(Read("Other").timeoutMs, 0u);
    const std::string always = "HungDetectorUpdatableParams ActivityProbability='1' ";
    const std::pair<std::string, std::uint32_t> cases[] = {
        {"HungDetectorUpdatableParams ActivityProbability='0'", 0},
        {always, 3'600'000},
        {always + "HungDetectTimeoutSec='20'", 20'000},
        {always + "HungDetectTimeoutSec='4294968'", 0xFFFFFFFF},  // not the 704 ms of a 32-bit overflow
        {always + "LiveKernelDumpProbability='often'", 0},
    };
    for (const auto& [block, timeoutMs] : cases) EXPECT_EQ(Read(block).timeoutMs, timeoutMs) << block;

    EXPECT_TRUE(Read(always + "LiveKernelDumpProbability='1'").writeLiveKernelDump);
    EXPECT_FALSE(Read(always + "LiveKernelDumpProbability='0'").writeLiveKernelDump);
    machine.registry().SetText(u"HKLM\\SOFTWARE\\Product\\environment", u"ForceWriteLiveKernelDump", u"1");
    EXPECT_TRUE(Read(always + "LiveKernelDumpProbability='0'").writeLiveKernelDump);
}

TEST_F(HungDetectorTest, DiagnosesAHangAndTerminatesTheProcess) {
    struct Observer final : tuva::Implements<tuva::IHangObserver> {
        tuva::result_t OnBeforeHangDumps() override {
            const bool marked = winapi::Machine::Current().registry().GetNumber(
                                    kDataKey, u"IsNeedToSendHungDetectorStat") == 1u;
            current->calls.emplace_back(marked ? "too late" : "host");
            return tuva::eUnexpected;
        }
    };
    Put<tuva::IHangObserver>(tuva::Make<Observer>());
    LoadDumpWriter();
    const HungDetector detector(*locator, {.writeLiveKernelDump = true, .timeoutMs = 20'000});
    LetPass(5s, 4);
    EXPECT_EQ(ended.get_future().get(), 0xBAADBABE);

    const std::string dump = "dump " + std::to_string(0x42849FB1) + " " + std::to_string(threadId);
    EXPECT_THAT(calls, ElementsAre("host", "pulse", dump, dump));
    EXPECT_EQ(machine.registry().GetNumber(kDataKey, u"IsNeedToSendHungDetectorStat"), 1u);

    const HangDiagnosis& found = detector.diagnosis();
    const auto& [samples, viewStacks] = found.m_threadStacks;
    ASSERT_EQ(samples.size(), 4u);
    EXPECT_EQ(samples.back().framesCaptured, threadId);
    std::uintptr_t first = 0, last = 0;
    ASSERT_EQ(std::sscanf(viewStacks, ".for (r $t0 = 0x%lX, $t1 = 0x%lX", &first, &last), 2);
    EXPECT_EQ(first, reinterpret_cast<std::uintptr_t>(samples.data()));
    EXPECT_EQ(last, first + 3 * 160);
    EXPECT_THAT(viewStacks,
                HasSubstr(R"(0xa0){ .printf "Displaying stack for entry #%d at address %p\r\n")"));
    EXPECT_THAT(viewStacks, testing::EndsWith("r $t3 = @$t3 + 1;}"));

    const std::string id(tuva::ToString(threadId, {.base = 16}));
    EXPECT_THAT(found.headerCommand, HasSubstr("~~[" + id + R"(]s; kb\">0x)" + id + "</link>"));
    EXPECT_THAT(found.headerCommand, testing::EndsWith("${DisplayWaitChainDebuggerCommand}; }; "));
    EXPECT_THAT(found.m_displayWaitChainDebuggerCommandPtr, HasSubstr("[WctStatusRunning(2)]"));
    EXPECT_STREQ(found.m_creationTimestamp, "Mon Jan  5 09:00:00 2026\n");
    EXPECT_EQ(found.dumpText, u"C:\\kernel.dmp");
}

TEST_F(HungDetectorTest, ExtendsTheDeadlineByThreeMinutesAfterActivity) {
    const HungDetector detector(*locator, {.timeoutMs = 40'000});
    Fire(&tuva::IActivityEvent::OnActivity, 8, nullptr, u"");
    LetPass(10s, 4 + 17);
    machine.clock().AwaitSleepers(1);  // still watching
    Fire(&tuva::IActivityEvent::OnActivity, 5, nullptr, u"");
    LetPass(10s, 1);
    EXPECT_EQ(ended.get_future().get(), 0xBAADBABE);  // even without a dump writer
}

TEST_F(HungDetectorTest, ReportsNoHangAfterTheSystemHasSlept) {
    std::optional<HungDetector> detector(std::in_place, *locator,
                                         HungDetectorParameters{.timeoutMs = 20'000});
    LetPass(9s, 1);
    LetPass(5s, 2);
    ExpectNoReport(detector, 5s);
}

TEST_F(HungDetectorTest, ReportsNothingUnderADebuggerOrWithoutADeadline) {
    std::optional<HungDetector> detector;
    detector.emplace(*locator, HungDetectorParameters{.timeoutMs = HungDetectorParameters::kNoDeadline});
    EXPECT_LT(detector->diagnosis().m_threadStacks.samples.capacity(), 10'000u);
    ExpectNoReport(detector, 24h * 60);

    machine.processes().SetDebugged(true);
    detector.emplace(*locator, HungDetectorParameters{.timeoutMs = 2});
    ExpectNoReport(detector, 1s);
}

TEST_F(HungDetectorTest, StartsNoWatcherWhenDisabledInTheRegistry) {
    machine.registry().SetText(u"HKLM\\Software\\NorvaneLab\\QMX21.26\\environment",
                               u"HungDetector_IsDisabled", u"1");
    const int threads = machine.Calls("_beginthreadex");
    const HungDetector detector(*locator, {.timeoutMs = 1});
    EXPECT_EQ(machine.Calls("_beginthreadex"), threads);
}

TEST_F(HungDetectorTest, EscapesObjectNamesInWaitChainCommands) {
    Node thread{Node::WctThreadType, Node::WctStatusBlocked};
    thread.ThreadObject = {.ThreadId = 0x1AB};
    machine.processes().SetWaitChain(
        7, {thread, Lock(3, 6, u"\\Base\\Named"), Lock(13, 0, u"\"; .shell ${a} <b> %s\n")}, true);
    EXPECT_EQ(DescribeWaitChain(7, nullptr),
              R"x(.printf /D "Thread <link cmd=\"~~[1ab]s; kb\">0x1ab</link> [WctStatusBlocked(3)] -> \n"; )x"
              R"x(.printf /D "WctMutexType(3) [WctStatusOwned(6)) /Base/Named] -> \n"; )x"
              R"x(.printf /D "WctUnknownType(13) [WctStatusUnknown(0)) __ .shell __a_ _b_ _s_]\n"; )x"
              R"x(.printf "Cycle detected: 1\n"; )x");

    machine.processes().SetWaitChain(7, std::vector(17, thread), false);
    EXPECT_EQ(DescribeWaitChain(7, nullptr), R"(.printf "empty"; )");
    machine.modules().RemoveExport(u"advapi32.dll", "GetThreadWaitChain");
    EXPECT_EQ(DescribeWaitChain(7, nullptr), "");
}

TEST_F(HungDetectorTest, ReturnsNoWaitChainOnNewerSystems) {
    machine.facts().SetVersion(10, 0, 22631);
    EXPECT_EQ(DescribeWaitChain(threadId, tracer.get()), "");
    EXPECT_THAT(Traces(), HasSubstr("WctHelper initialization failed, rc: 0x80000042"));
}

}  // namespace
}  // namespace bl::product
