// Which trace channels are on. What was switched on stays so over a restart; while that holds for the first
// channel, the traces also go into a log in %TraceRoot%.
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

    // Goes on with a new log where the last run left the first channel on; once %TraceRoot% is settled.
    void Resume();

    tuva::result_t EnableChannel(std::uint32_t channel, std::uint32_t level) override;
    tuva::result_t DisableChannel(std::uint32_t channel) override;
    tuva::result_t GetChannelState(std::uint32_t channel, std::uint32_t& level, bool& enabled) override;
    tuva::result_t FlushTraces() override { return tuva::sOk; }  // the tracer keeps nothing back

private:
    static bool IsChannel(std::uint32_t channel) { return channel >= 1 && channel <= kLastChannel; }

    tuva::result_t Switch(std::uint32_t channel, std::uint32_t level);
    std::uint32_t LevelOf(std::uint32_t channel) const;

    struct Log {
        std::filesystem::path path;    // empty: none
        tuva::windows::Handle file{};  // so that nobody deletes it while it grows
    };
    Log CreateLog() const;

    const tuva::InterfacePtr<Tracer> tracer_;
    const tuva::InterfacePtr<Environment> environment_;
    const tuva::InterfacePtr<tuva::IStorage> storage_;
    Events<tuva::ITraceChannelEvents>& events_;
    Events<tuva::IHostTracesEnabledEvent>& tracesEnabled_;

    std::mutex mutex_;
    TraceLevels stored_;
    std::uint32_t levelOfRun_;  // of the first channel, by "--trace"
    Log log_;
};

}  // namespace host::support
