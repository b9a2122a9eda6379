// The system state that the product reads from the host, and the options that it sets.
#pragma once

#include <atomic>

#include "tuva/host/hips_state.h"
#include "tuva/host/os_support.h"
#include "tuva/host/power_saving.h"
#include "tuva/host/uptime.h"
#include "winapi/machine/clock.h"

namespace host {

// Returned by host.Get<SystemState>(). Thread-safe.
struct SystemState final : tuva::Implements<system_services::ISystemUptime, tuva::IOsSupportService,
                                            tuva::IRemoteCallsState, app_ctrl::IHipsServiceStateController> {
    tuva::result_t GetUptime(std::uint64_t& uptime) override {
        uptime = static_cast<std::uint64_t>(winapi::Machine::Current().clock().Uptime().count());
        return tuva::sOk;
    }
    tuva::result_t GetFlags(std::uint32_t& flags) override { return flags = osSupportFlags, tuva::sOk; }
    tuva::result_t EnableRemoteCalls(bool enable) override { return remoteCalls = enable, tuva::sOk; }
    tuva::result_t SetOfflineControl(bool enabled) override { return offlineControl = enabled, tuva::sOk; }

    std::atomic<std::uint32_t> osSupportFlags = 1;
    std::atomic<bool> remoteCalls = true;
    std::atomic<bool> offlineControl = false;
};

}  // namespace host
