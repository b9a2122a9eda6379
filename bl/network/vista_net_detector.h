// Receives connectivity changes from the network list manager.
#pragma once

#include <memory>

#include "tuva/trace.h"
#include "tuva/windows/com.h"
#include "tuva/windows/sync.h"
#include "winapi/network.h"

namespace bl::network {

using tuva::windows::ComPtr;

// For one thread, which has initialized COM.
class VistaNetDetector {
public:
    explicit VistaNetDetector(tuva::ITracer* tracer);
    ~VistaNetDetector();

    enum class Outcome { Listening, Unavailable, EventsRefused };
    Outcome Initialize();

    winapi::DWORD connectivity() const;
    winapi::HANDLE changed() const;  // an auto-reset event

private:
    class Sink;

    bool Worked(winapi::HRESULT result, const char* failure) const;

    tuva::ITracer* const tracer_;
    const ComPtr<Sink> sink_;
    ComPtr<winapi::IConnectionPoint> point_;  // set while the sink is advised
    winapi::DWORD cookie_ = 0;
};

}  // namespace bl::network
