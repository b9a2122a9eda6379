#pragma once

#include <shared_mutex>

#include "host/framework/events.h"
#include "host/partner/suite.h"

namespace host::partner {

// Everything that the suite keeps for a registered product.
struct Suite::Session {
    // Returns 0x80000063 after `End`.
    template <class Call>
    tuva::result_t Use(Call call) {
        std::shared_lock lock(inUse);
        return product ? call(*product) : tuva::eNotReady;
    }

    // Waits for calls in progress.
    void End() {
        std::scoped_lock lock(inUse);
        product.reset();
        antiBanner.reset();
        antiTracking.reset();
    }

    tuva::InterfacePtr<vesp::IVespFacade> product;
    tuva::InterfacePtr<Events<vesp::IHuxAntiBannerEvents>> antiBanner =
        tuva::Make<Events<vesp::IHuxAntiBannerEvents>>();
    tuva::InterfacePtr<Events<vesp::IHuxAntiTrackingEvents>> antiTracking =
        tuva::Make<Events<vesp::IHuxAntiTrackingEvents>>();
    std::shared_mutex inUse = {};
};

}  // namespace host::partner
