// Stores the trace options that the product sets. They have no effect, because this host has no drivers with
// traces and doesn't rotate trace files.
#pragma once

#include <array>
#include <atomic>

#include "tuva/host/trace_control.h"

namespace host::shell {

// Returned by host.Get<TraceOptions>(). Thread-safe.
struct TraceOptions final : tuva::Implements<tuva::IDriversTraceControl, tuva::IRotateTraceControl> {
    tuva::result_t SetDriversTraceLevel(std::uint32_t level) override {
        return driversLevel = level, tuva::sOk;
    }
    tuva::result_t SetRotation(std::uint32_t first, std::uint32_t second) override {
        return rotation = {first, second}, tuva::sOk;
    }

    std::atomic<std::uint32_t> driversLevel = 0;
    std::atomic<std::array<std::uint32_t, 2>> rotation = std::array<std::uint32_t, 2>{};
};

}  // namespace host::shell
