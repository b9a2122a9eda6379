// A fake that records requests.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "bl/core/reboot_manager.h"

namespace vesp {

struct FakeRebootManager final
    : tuva::Implements<product_platform::IRebootManager, product_platform::IProductRunInfo> {
    using DateTime = tuva::DateTime;

    std::vector<std::string> requests;  // "service 60", "silent 60", "os 60": seconds from now; "gui 0"
    std::atomic<int> postponed = 0;
    std::uint32_t reboots = 0;
    bool rebootRequested = false;

    void SetServiceRestartTime(DateTime time) override { Note("service ", time); }
    void SetServiceRestartTimeNoAsk(DateTime time) override { Note("silent ", time); }
    void SetOsRebootTime(DateTime time) override { Note("os ", time); }
    void FireRebootManagerEvent(std::uint32_t value) override {
        requests.push_back("gui " + std::to_string(value));
    }
    void PostponeReboot(bool postpone) override { postponed += postpone ? 1 : -1; }
    std::uint32_t GetRebootsSinceInstall() override { return reboots; }

    bool IsServiceRestartScheduled() override { return false; }
    void SetRebootServiceActivity(product_platform::RebootServiceActivity) override {}
    tuva::result_t AskUserToRebootOs(tuva::InterfacePtr<product_platform::IActionRequest>&,
                                     std::uint32_t) override {
        return tuva::eNotImplemented;
    }
    void SetRebootMarkName(std::string_view) override {}
    bool IsOsRebootRequested() override { return rebootRequested; }
    void GetStartInfo(bool&, product_platform::StartupType&) override {}
    void SetRebootsSinceInstall(std::uint32_t) override {}
    std::uint32_t GetRebootsInUserMode() override { return 0; }
    void SetRebootsInUserMode(std::uint32_t) override {}
    std::uint32_t IncrementRebootsInUserMode() override { return 0; }
    void GetFirstStartInUserMode(DateTime&) override {}
    void SetFirstStartInUserMode(DateTime) override {}

private:
    void Note(const std::string& what, DateTime time) {
        const auto ahead = static_cast<std::int64_t>(time.ticks() - DateTime::Now().ticks());
        requests.push_back(what + std::to_string(ahead / std::int64_t{DateTime::kPerSecond}));
    }
};

}  // namespace vesp
