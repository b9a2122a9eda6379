// Turns trace channels on and off, and keeps them on across restarts. While the first channel is turned on
// this way, traces are also written to a log in %TraceRoot%.
#pragma once

#include <mutex>

#include "host/process/host.h"
#include "host/support/trace_levels.h"
#include "tuva/host/trace_control.h"
#include "tuva/host/trace_events.h"
#include "tuva/windows/handle.h"

namespace host::support {

class TraceControl final : public tuva::Implements<tuva::ITraceControl> {
public:
    explicit TraceControl(Host& host);

    // Starts a new log if the last run left the first channel on. Call this once %TraceRoot% is final.
    void Resume();

    tuva::result_t EnableChannel(std::uint32_t channel, std::uint32_t level) override;
    tuva::result_t DisableChannel(std::uint32_t channel) override;
    tuva::result_t GetChannelState(std::uint32_t channel, std::uint32_t& level, bool& enabled) override;
    tuva::result_t FlushTraces() override { return tuva::sOk; }  // the tracer doesn't buffer

private:
    static bool IsChannel(std::uint32_t channel) { return channel >= 1 && channel <= kLastChannel; }

    tuva::result_t Switch(std::uint32_t channel, std::uint32_t level);
    std::uint32_t LevelOf(std::uint32_t channel) const;

    struct Log {
        std::filesystem::path path;    // empty if there is no log
        tuva::windows::Handle file{};  // kept open so that the log can't be deleted
    };
    Log CreateLog() const;

    const tuva::InterfacePtr<Tracer> tracer_;
    const tuva::InterfacePtr<Environment> environment_;
    const tuva::InterfacePtr<tuva::IStorage> storage_;
    Events<tuva::ITraceChannelEvents>& events_;
    Events<tuva::IHostTracesEnabledEvent>& tracesEnabled_;

    std::mutex mutex_;
    TraceLevels stored_;
    std::uint32_t levelOfRun_;  // level of the first channel, set by "--trace"
    Log log_;
};

}  // namespace host::support
