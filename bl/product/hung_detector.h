// Watches the thread that creates the detector, until the detector is destroyed. If the deadline passes
// without any activity, the detector requests dumps and terminates the process, or only stops watching if
// there was a jump in time.
#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "tuva/event_proxy.h"
#include "tuva/host/activity.h"
#include "tuva/host/dump_writer.h"
#include "tuva/windows/sync.h"

namespace bl::product {

struct HungDetectorParameters {
    static constexpr std::uint32_t kNoDeadline = 0xFFFFFFFF;

    bool writeLiveKernelDump = false;  // write a second dump
    std::uint32_t timeoutMs = 0;       // 0: don't watch this stop
    float gapFactor = 1.7f;            // a gap of more intervals than this is a jump in time
};
// Decides at random whether to watch this stop. The vendor's server sets the probability.
HungDetectorParameters ReadHungDetectorParameters(tuva::IServiceLocator& locator) noexcept;

// For debugging the dump. Debugger commands use these member names.
struct HangDiagnosis {
    struct ThreadStacks {
        std::vector<dump_writer::ThreadStack> samples;
        char viewStacksDebuggerCommand[400] = {};
    } m_threadStacks;
    std::string waitChainText;
    const char* m_displayWaitChainDebuggerCommandPtr = nullptr;
    const void* m_creationAddress = nullptr;
    char m_creationTimestamp[30] = {};
    char headerCommand[700] = {};  // shows the members above
    tuva::string16_t dumpText;     // what the dump writer reported about its dump
    std::atomic<std::uint32_t> activityCount = 0;
};

class HungDetector {
public:
    // Not inlined, to record the caller's address.
    [[gnu::noinline]] HungDetector(tuva::IServiceLocator& locator, const HungDetectorParameters& parameters);
    ~HungDetector();

    // Complete once the dumps are requested.
    const HangDiagnosis& diagnosis() const { return diagnosis_; }

private:
    class ActivitySink final : public tuva::Implements<tuva::IActivityEvent> {
    public:
        explicit ActivitySink(HungDetector& detector) : detector_(detector) {}
        tuva::result_t OnActivity(std::uint32_t kind, const void* data, std::u16string_view text) override;

    private:
        HungDetector& detector_;
    };
    class ActivityProxy final : public tuva::EventProxy<tuva::IActivityEvent> {
    public:
        using EventProxy::EventProxy;
        tuva::result_t OnActivity(std::uint32_t kind, const void* data, std::u16string_view text) override {
            return Forward(&IActivityEvent::OnActivity, kind, data, text);
        }
    };

    // A unique text in locked memory, which identifies this process in a kernel dump.
    class Marker {
    public:
        Marker();
        ~Marker();

    private:
        const tuva::string16_t text_;
    };

    void Watch();
    bool AwaitHang();
    void Sample();
    void Report(HangDiagnosis* ctx);
    void SignalHang();

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const HungDetectorParameters parameters_;
    const std::uint32_t threadId_;
    const std::uint32_t intervalMs_;
    const Marker marker_;

    // Used only by the watcher once it runs, except `activityCount`.
    std::optional<std::uint64_t> deadline_;
    HangDiagnosis diagnosis_;
    tuva::windows::Event hangEvent_;

    std::atomic<bool> activity_ = false;
    std::atomic<std::uint32_t> watcherId_ = 0;
    tuva::windows::Event stopEvent_;
    tuva::windows::Thread watcher_;
    const tuva::InterfacePtr<ActivitySink> sink_ = tuva::Make<ActivitySink>(*this);
    tuva::ProxiedSubscription<tuva::IActivitySubscription, ActivityProxy> subscription_;
};

}  // namespace bl::product
