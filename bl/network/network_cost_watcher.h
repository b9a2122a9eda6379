// Reads what the connection costs, on a thread of its own: at its start, whenever the system reports a
// change, and when it is asked to. In between the thread sleeps.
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
    // On the thread, after every reading that worked.
    using OnCost = std::function<void(winapi::NetworkCostType type, bool force)>;

    NetworkCostWatcher(tuva::ITracer* tracer, OnCost onCost) : tracer_(tracer), onCost_(std::move(onCost)) {}
    ~NetworkCostWatcher() { Stop(); }

    tuva::result_t CreateEvents();  // before all else
    void Start();                   // failures are in the trace
    void Stop();                    // returns when the thread has ended

    // Asks for a reading, also before the start. `force` is handed on with it.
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
    bool forcePending_ = false;  // of the thread: a forced reading that fails leaves that to the next
    std::mutex threadLock_;
    tuva::windows::Thread thread_;
};

}  // namespace bl::network
