// Tracks the processes that show prompts, and ends those that the product can't end.
#pragma once

#include <map>
#include <mutex>

#include "host/process/access_point.h"
#include "host/process/host.h"
#include "tuva/windows/sync.h"

namespace host::security {

inline constexpr std::uint32_t kPingInterval = 60'000;  // ms

class PromptHosts final : public tuva::Implements<tuva::ISessionChangeEvent> {
public:
    explicit PromptHosts(Host& host) : host_(host), admitted_(host.Get<PromptProcesses>()) {}

    tuva::result_t Add(std::uint32_t processId);
    void HeardOf(std::uint32_t processId);
    void Forget(std::uint32_t processId);
    // Ends only unresponsive processes. The product doesn't say which one has timed out, and prompts in other
    // sessions must stay open.
    tuva::result_t EndSilent();

    // Refuses open prompts, and prevents new ones.
    void Stop();
    bool isStopped() const { return stopped_ || !host_.isRunning(); }

    tuva::result_t OnSessionChange(std::uint8_t code, std::uint64_t sessionId) override;

private:
    struct Process {
        tuva::windows::WaitableHandle handle;  // not the ID, which another process may get later
        std::uint32_t session = 0;
        std::uint64_t lastHeard = 0;  // uptime in ms
    };

    tuva::result_t End(const std::function<bool(const Process&)>& chosen);

    Host& host_;
    PromptProcesses& admitted_;
    std::atomic<bool> stopped_ = false;
    std::mutex mutex_;
    std::map<std::uint32_t, Process> processes_;
};

}  // namespace host::security
