// Reads the cost of the connection on its own thread: at the start, after changes that the system reports,
// and on request.
#pragma once

#include <deque>
#include <functional>
#include <mutex>

#include "tuva/trace.h"
#include "tuva/windows/sync.h"
#include "winapi/winrt.h"

namespace bl::network {

class NetworkCostWatcher {
public:
    // Called on that thread after each successful reading.
    using OnCost = std::function<void(winapi::NetworkCostType type, bool force)>;

    NetworkCostWatcher(tuva::ITracer* tracer, OnCost onCost) : tracer_(tracer), onCost_(std::move(onCost)) {}
    ~NetworkCostWatcher() { Stop(); }

    tuva::result_t CreateEvents();  // must be called first
    void Start();                   // traces failures
    void Stop();                    // waits until the thread has ended

    // Requests a reading, even before the start, and passes `force` to the callback.
    void PushUpdate(bool force);

private:
    tuva::result_t UpdateNetworkStateThread();
    tuva::result_t Watch(winapi::INetworkInformationStatics& network);
    tuva::result_t WorkOffUpdates(winapi::INetworkInformationStatics& network);
    bool PopUpdate(bool& force);
    void UpdateNetworkState(winapi::INetworkInformationStatics& network, bool force);

    tuva::ITracer* const tracer_;
    const OnCost onCost_;
    tuva::windows::Event stop_, update_;
    std::mutex queueLock_;
    std::deque<bool> queue_;
    bool forcePending_ = false;  // used only by the thread; cleared by the next successful reading
    std::mutex threadLock_;
    tuva::windows::Thread thread_;
};

}  // namespace bl::network
