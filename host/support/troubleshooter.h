// The program that a user starts to get help. It records nothing; the console speaks for its user.
#pragma once

#include <condition_variable>
#include <shared_mutex>

#include "bl/support/support_tools.h"
#include "host/process/host.h"

namespace winapi {
struct Program;
}

namespace host::support {

// Of the world: its process outlives the service.
class Troubleshooter {
public:
    using Request = std::function<tuva::result_t(support_tools::ISupportToolsInfoCollector& product)>;

    Troubleshooter();

    // The service that it calls; null returns when no call is under way any more.
    void SetService(Host* host);

    // These throw std::runtime_error when it doesn't run.
    tuva::result_t Call(const Request& request) const;
    void Close() const;

    bool IsRunning() const;
    // Returns when those that were launched have started or left, and none has anything to do.
    bool Settle(Deadline deadline) const;

private:
    class Shared;
    std::uint32_t RequireProcess() const;

    const std::shared_ptr<Shared> shared_;  // with its processes
};

}  // namespace host::support
