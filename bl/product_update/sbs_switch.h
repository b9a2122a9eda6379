// Switches side-by-side mode: the running version's protection is off while a new version is installed.
#pragma once

#include <functional>
#include <memory>

#include "tuva/host/product_setup.h"
#include "tuva/trace.h"

namespace bl::product_update {

// Not thread-safe.
class SbsSwitch {
public:
    explicit SbsSwitch(tuva::ITracer* tracer);
    ~SbsSwitch();

    // Calls `done` once unless canceled: on a thread of the host, or immediately if the switch can't start.
    void Start(tuva::ISideBySideProtectionSwitch& protection, tuva::SideBySide to,
               std::function<void(tuva::result_t)> done);
    void Cancel();
    void Forget();  // after the switch has ended

private:
    class Completion;

    struct Pending {
        tuva::InterfacePtr<tuva::ISideBySideProtectionSwitch> protection;
        tuva::InterfacePtr<Completion> completion;
        std::uint32_t cookie = 0;
    };

    tuva::ITracer* const tracer_;
    Pending pending_;
};

}  // namespace bl::product_update
