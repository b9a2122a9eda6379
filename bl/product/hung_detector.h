// Watches the thread that makes it, as long as it lives. When the time is over and nothing shows progress, it
// has dumps written and ends the process.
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

    bool writeLiveKernelDump = false;  // a second one
    std::uint32_t timeoutMs = 0;       // 0: this stop isn't watched
    float gapFactor = 1.7f;            // a pause of so many intervals is a jump of the time
};
// The maker's server says which share of all stops is watched: every call draws anew.
HungDetectorParameters ReadHungDetectorParameters(tuva::IServiceLocator& locator) noexcept;

// For whoever opens the dump. Debugger commands find the members by these names.
struct HangDiagnosis {
    struct ThreadStacks {
        std::vector<dump_writer::ThreadStack> samples;
        char viewStacksDebuggerCommand[400] = {};
    } m_threadStacks;
    std::string waitChainText;
    const char* m_displayWaitChainDebuggerCommandPtr = nullptr;
    const void* m_creationAddress = nullptr;
    char m_creationTimestamp[30] = {};
    char headerCommand[700] = {};  // shows all the rest
    tuva::string16_t dumpText;     // what the dump writer said of its dump
    std::atomic<std::uint32_t> activityCount = 0;
};

class HungDetector {
public:
    // Not inlined: it notes who calls it.
    [[gnu::noinline]] HungDetector(tuva::IServiceLocator& locator, const HungDetectorParameters& parameters);
    ~HungDetector();

    // Complete once the dumps are asked for.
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

    // A text that no other process has, in pages that stay in memory: it finds this one in a kernel dump.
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

    // The watcher's, once it runs.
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
