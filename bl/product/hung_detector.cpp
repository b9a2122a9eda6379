#include "hung_detector.h"

#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <random>

#include "bl/core/product_info.h"
#include "bl/core/updatable_settings_reader.h"
#include "tuva/host/activity.h"
#include "tuva/host/environment.h"
#include "tuva/host/hang_observer.h"
#include "tuva/host/trace_control.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/principals.h"
#include "tuva/windows/registry.h"
#include "wait_chain.h"
#include "winapi/memory.h"
#include "winapi/processes.h"
#include "winapi/time.h"

namespace bl::product {
namespace {

using tuva::result_t;

constexpr std::uint32_t kLongestIntervalMs = 10'000;
constexpr std::uint32_t kGraceAfterActivityMs = 180'000;
constexpr std::uint32_t kMostReservedSamples = 8640;  // a day's worth at the longest interval
constexpr std::uint32_t kDumpCode = 0x42849FB1;
constexpr std::uint32_t kExitCode = 0xBAADBABE;
constexpr std::uint32_t kDumpActivity = 6, kLastActivity = 8;
constexpr std::int64_t kTicksPerMs = 10'000;
constexpr char16_t kHangEvent[] = u"Global\\HungDetector-F1815F00-4DF5-4C05-BC37-53AA92A05851";

constexpr char kViewStacksCommand[] =
    R"(.for (r $t0 = 0x%s, $t1 = 0x%s, $t3 = 0; @$t0 <= @$t1; r $t0 = @$t0 + 0x%x){ )"
    R"(.printf "Displaying stack for entry #%%d at address %%p\r\n", @$t3, @$t0; )"
    R"(dt DumpWriter!dump_writer::ThreadStack @$t0; )"
    R"(r $t2 = @@(@$t0 + sizeof(void*)*(((DumpWriter!dump_writer::ThreadStack *)@$t0)->framesCaptured) - 1); )"
    R"(.catch { dps @$t0 @$t2; }; r $t3 = @$t3 + 1;})";
constexpr char kHeaderCommand[] =
    R"(as /ma ${/v:ViewStacksDebuggerCommand} @@(ctx->m_threadStacks.viewStacksDebuggerCommand); )"
    R"(.block { ${ViewStacksDebuggerCommand}; }; .ecxr; .frame 2; )"
    R"(.printf /D "================== HungDetector was constructed at location )"
    R"(<link cmd=\".open -a 0x%%p\">%s</link> %%ma\n", )"
    R"(@@(ctx->m_creationAddress), @@(ctx->m_creationTimestamp); )"
    R"(.printf /D "================== Wait chain for hung thread <link cmd=\"~~[%x]s; kb\">0x%x</link>\n"; )"
    R"(as /ma ${/v:DisplayWaitChainDebuggerCommand} @@(ctx->m_displayWaitChainDebuggerCommandPtr); )"
    R"(.block { ${DisplayWaitChainDebuggerCommand}; }; )";

// Formats an address as Windows does: all digits, no "0x".
struct AddressText {
    explicit AddressText(const void* address) {
        std::snprintf(digits, sizeof(digits), "%0*" PRIXPTR, int{sizeof(digits) - 1},
                      reinterpret_cast<std::uintptr_t>(address));
    }
    char digits[2 * sizeof(void*) + 1];
};

// Excludes the time in which the system sleeps, if possible.
std::uint64_t MonotonicMs() {
    const auto query = winapi::GetExport<decltype(winapi::QueryUnbiasedInterruptTime)>(
        u"kernel32.dll", "QueryUnbiasedInterruptTime");
    if (!query) return winapi::GetTickCount();
    winapi::ULONGLONG ticks = 0;
    tuva::Check(query(&ticks) != winapi::FALSE);
    return ticks / kTicksPerMs;
}

// "Mon Jan  5 09:00:00 2026\n"
void WriteLocalTime(std::span<char> text) {
    const auto now = tuva::datetime::ToLocalTime(tuva::DateTime::Now());
    const std::tm fields{.tm_sec = now.second,
                         .tm_min = now.minute,
                         .tm_hour = now.hour,
                         .tm_mday = now.day,
                         .tm_mon = now.month,
                         .tm_year = now.year - 1900,
                         .tm_wday = now.dayOfWeek};
    std::strftime(text.data(), text.size(), "%a %b %e %H:%M:%S %Y\n", &fields);
}

bool OneIn(std::uint32_t count) {
    return count != 0 && std::random_device()() % count == 0;
}

bool IsDisabled() {
    return tuva::text::LeadingInteger(
               product_info::GetProductInfo().ReadEnvironmentValue(u"HungDetector_IsDisabled")) != 0;
}

void NotifyHostBeforeHangDumps(tuva::IServiceLocator& locator) {
    if (const auto observer = tuva::TryGet<tuva::IHangObserver>(locator))
        std::ignore = observer->OnBeforeHangDumps();
}

// The next run of the product reports the hang to the vendor.
void MarkHangInRegistry() {
    tuva::windows::RegKey key;
    if (Failed(key.Open(winapi::HKEY_LOCAL_MACHINE, product_info::GetProductInfo().GetProductDataKeyPath(),
                        winapi::KEY_WRITE)))
        return;
    const winapi::DWORD yes = 1;
    winapi::RegSetValueExW(key.get(), u"IsNeedToSendHungDetectorStat", 0, winapi::REG_DWORD,
                           reinterpret_cast<const winapi::BYTE*>(&yes), sizeof(yes));
}

}  // namespace

HungDetectorParameters ReadHungDetectorParameters(tuva::IServiceLocator& locator) noexcept try {
    const auto tuned =
        product_platform::UpdatableSettingsReader::FromHost(locator).FindChild("HungDetectorUpdatableParams");
    if (!tuned) return {};
    const std::uint32_t watched = tuned->ReadUInt32("ActivityProbability", 2);
    const std::uint32_t dumped = tuned->ReadUInt32("LiveKernelDumpProbability", 2);
    const std::uint64_t seconds = tuned->ReadUInt32("HungDetectTimeoutSec", 3600);

    HungDetectorParameters parameters;
    if (OneIn(watched))
        parameters.timeoutMs = std::min<std::uint64_t>(seconds * 1000, HungDetectorParameters::kNoDeadline);
    const auto environment = tuva::TryGet<tuva::IEnvironment>(locator);
    parameters.writeLiveKernelDump =
        tuva::GetEnvironmentValue(environment.get(), u"ForceWriteLiveKernelDump") != 0 || OneIn(dumped);
    return parameters;
} catch (...) {
    std::ignore = tuva::handle_current_exception(&locator);
    return {};
}

// --- Setup --------------------------------------------------------------------------------------------

HungDetector::Marker::Marker()
    : text_(tuva::text::Cast<tuva::string16_t>(tuva::FormatGuid(tuva::NewGuid()))) {
    winapi::VirtualLock(text_.c_str(), 2 * text_.size() + 2);
}

HungDetector::Marker::~Marker() {
    winapi::VirtualUnlock(text_.c_str(), 2 * text_.size() + 2);
}

HungDetector::HungDetector(tuva::IServiceLocator& locator, const HungDetectorParameters& parameters)
    : locator_(&locator),
      tracer_(tuva::TryGet<tuva::ITracer>(locator)),
      parameters_(parameters),
      threadId_(winapi::GetCurrentThreadId()),
      intervalMs_(std::clamp(parameters.timeoutMs / 4, 1u, kLongestIntervalMs)) {
    if (parameters.timeoutMs != HungDetectorParameters::kNoDeadline)
        deadline_ = MonotonicMs() + parameters.timeoutMs;
    if (IsDisabled()) return;
    diagnosis_.m_creationAddress = __builtin_return_address(0);
    WriteLocalTime(diagnosis_.m_creationTimestamp);
    diagnosis_.m_threadStacks.samples.reserve(
        std::min(parameters.timeoutMs / intervalMs_, kMostReservedSamples));

    if (Failed(stopEvent_.Create(false)) || Failed(watcher_.Start([this] { Watch(); }))) return;
    if (Failed(tuva::Guarded(tracer_.get(), [&] { return subscription_.Subscribe(locator, sink_.get()); }))) {
        TUVA_TRACE(tracer_.get(), 700) << "Subscription failed:  iid=" << tuva::IActivitySubscription::kIid
                                       << ". Subscription was optional";
    }
}

HungDetector::~HungDetector() {
    subscription_.Unsubscribe();
    if (stopEvent_) std::ignore = stopEvent_.Set();
    watcher_.Join();
}

result_t HungDetector::ActivitySink::OnActivity(std::uint32_t kind, const void* data,
                                                std::u16string_view text) {
    if (kind < kDumpActivity || kind > kLastActivity) return tuva::sOk;
    detector_.activity_ = true;
    ++detector_.diagnosis_.activityCount;
    const bool ofOwnDump = kind == kDumpActivity && winapi::GetCurrentThreadId() == detector_.watcherId_ &&
                           data && std::memcmp(data, &kDumpCode, sizeof(kDumpCode)) == 0;
    if (ofOwnDump && !text.empty()) detector_.diagnosis_.dumpText = text;
    return tuva::sOk;
}

// --- Watcher thread -----------------------------------------------------------------------------------

void HungDetector::Watch() try {
    watcherId_ = winapi::GetCurrentThreadId();
    if (AwaitHang()) Report(&diagnosis_);
} catch (const std::exception&) {
    // The detector's failure must not end the product.
}

bool HungDetector::AwaitHang() {
    bool timeJump = false;  // after the system slept, a missed deadline proves nothing
    for (std::optional<std::int64_t> previous;;) {
        const auto now = static_cast<std::int64_t>(tuva::DateTime::Now().ticks());
        Sample();
        if (previous && (now - *previous) / kTicksPerMs > parameters_.gapFactor * intervalMs_)
            timeJump = true;
        previous = now;

        if (stopEvent_.Wait(intervalMs_) != tuva::sFalse || winapi::IsDebuggerPresent()) return false;
        if (!deadline_ || MonotonicMs() < *deadline_) continue;
        if (!activity_.exchange(false)) return !timeJump;
        deadline_ = MonotonicMs() + kGraceAfterActivityMs;
        timeJump = false;
    }
}

void HungDetector::Sample() {
    const auto getStack = dump_writer::Find<dump_writer::GetThreadStack>("GetThreadStack");
    dump_writer::ThreadStack stack{};
    if (!getStack || !getStack(threadId_, &stack)) return;
    auto& [samples, command] = diagnosis_.m_threadStacks;
    samples.push_back(stack);
    std::snprintf(command, sizeof(command), kViewStacksCommand, AddressText(&samples.front()).digits,
                  AddressText(&samples.back()).digits, unsigned{sizeof(stack)});
}

// Debugger commands refer to `ctx` in this frame.
void HungDetector::Report(HangDiagnosis* ctx) {
    NotifyHostBeforeHangDumps(*locator_);
    ctx->waitChainText = DescribeWaitChain(threadId_, tracer_.get());
    ctx->m_displayWaitChainDebuggerCommandPtr = ctx->waitChainText.c_str();
    std::snprintf(ctx->headerCommand, sizeof(ctx->headerCommand), kHeaderCommand,
                  AddressText(ctx->m_creationAddress).digits, threadId_, threadId_);
    SignalHang();
    MarkHangInRegistry();

    using namespace dump_writer;
    if (const auto pulse = Find<PulseDumpWriteEventViaKldw>("PulseDumpWriteEventViaKldw")) pulse();
    if (const auto write = Find<WriteLiveKernelDump>("WriteLiveKernelDump")) {
        write(kDumpCode, threadId_, 0, 0);
        if (parameters_.writeLiveKernelDump) write(kDumpCode, threadId_, 0, 0);
    }
    if (const auto traces = tuva::TryGet<tuva::ITraceControl>(*locator_)) std::ignore = traces->FlushTraces();
    winapi::TerminateProcess(winapi::GetCurrentProcess(), kExitCode);
}

// Other processes can detect the hang by this event's existence.
void HungDetector::SignalHang() {
    tuva::security::AclBuilder acl;
    acl.AddAllowed(tuva::security::WellKnownPrincipal::Everyone, winapi::GENERIC_ALL);
    const tuva::security::SecurityAttributes attributes(acl.Build());
    if (attributes.get()) std::ignore = hangEvent_.CreateOrOpen(kHangEvent, true, attributes.get());
}

}  // namespace bl::product
