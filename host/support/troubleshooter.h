// Simulates the troubleshooter, the program for support sessions. It records nothing, and the console acts as
// its user.
#pragma once

#include <condition_variable>
#include <shared_mutex>

#include "bl/support/support_tools.h"
#include "host/process/host.h"

namespace winapi {
struct Program;
}

namespace host::support {

// Owned by the world, because its process outlives the service.
class Troubleshooter {
public:
    using Request = std::function<tuva::result_t(support_tools::ISupportToolsInfoCollector& product)>;

    Troubleshooter();

    // Sets the service to call. With null, waits until no call is in progress.
    void SetService(Host* host);

    // Both throw std::runtime_error if the troubleshooter isn't running.
    tuva::result_t Call(const Request& request) const;
    void Close() const;

    bool IsRunning() const;
    // Waits until all launched troubleshooters have started or ended, and are idle. Returns false at the
    // deadline.
    bool Settle(Deadline deadline) const;

private:
    class Shared;
    std::uint32_t RequireProcess() const;

    const std::shared_ptr<Shared> shared_;  // shared with the running processes
};

}  // namespace host::support
