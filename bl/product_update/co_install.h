// Offers the password manager along with a new version, and reports the user's choice.
#pragma once

#include <mutex>
#include <vector>

#include "tuva/host/product_setup.h"
#include "tuva/host/ui_statistics.h"
#include "tuva/service_locator.h"

namespace bl::product_update {

// Thread-safe. Pass null for services that the host doesn't provide.
class CoInstall {
public:
    explicit CoInstall(tuva::ITracer* tracer) : tracer_(tracer) {}

    // Returns true only for administrators and system services.
    bool IsOffered(tuva::ITarqPromoTrigger* trigger) const;
    void Choose(bool install, tuva::ITarqPromoTrigger* trigger);
    void Report(bool install);  // sent by the next `Send`
    void Send(IUiStatisticsSender* sender);

private:
    tuva::ITracer* const tracer_;
    std::mutex mutex_;
    std::vector<bool> choices_;
};

}  // namespace bl::product_update
