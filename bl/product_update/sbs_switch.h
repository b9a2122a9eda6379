// Switches the protection of the running version off while a new one is installed beside it.
#pragma once

#include <functional>
#include <memory>

#include "tuva/host/product_setup.h"
#include "tuva/trace.h"

namespace bl::product_update {

// For one thread at a time.
class SbsSwitch {
public:
    explicit SbsSwitch(tuva::ITracer* tracer);
    ~SbsSwitch();

    // `done` comes once, unless it is cancelled: on a thread of the host, or at once with a failure.
    void Start(tuva::ISideBySideProtectionSwitch& protection, tuva::SideBySide to,
               std::function<void(tuva::result_t)> done);
    void Cancel();
    void Forget();  // it has ended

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
