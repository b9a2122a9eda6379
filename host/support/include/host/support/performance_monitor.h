// Simulates the host's performance monitor. It measures nothing, and only tests turn its traces on.
#pragma once

#include <mutex>

#include "host/process/host.h"
#include "tuva/host/trace_events.h"

namespace host {

class PerformanceMonitor final : public tuva::Implements<tuva::IPerfmonLogic> {
public:
    explicit PerformanceMonitor(Host& host) : events_(host.Get<Events<tuva::IPerformanceTracesEvents>>()) {}

    tuva::result_t GetSettings(tuva::PerfmonSettings& settings) override {
        std::scoped_lock lock(mutex_);
        settings = settings_;
        return tuva::sOk;
    }

    void Set(const tuva::PerfmonSettings& settings) {
        using Sink = tuva::IPerformanceTracesEvents;
        // A unique_lock, because the mutex must be released before the event is fired. A sink that
        // calls GetSettings from its handler would otherwise block on it.
        std::unique_lock lock(mutex_);
        // The first element alone decides whether traces are on. Going from {0} to {1} fires the
        // enabled event, while {1} to {2} stores the new value and fires nothing.
        const bool wasOn = std::exchange(settings_, settings)[0] != 0, isOn = settings[0] != 0;
        lock.unlock();
        if (isOn != wasOn)
            events_.Fire(isOn ? &Sink::OnPerformanceTracesEnabled : &Sink::OnPerformanceTracesDisabled);
    }

private:
    Events<tuva::IPerformanceTracesEvents>& events_;
    std::mutex mutex_;
    tuva::PerfmonSettings settings_{};
};

}  // namespace host
