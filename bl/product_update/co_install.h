// The password manager may be offered along with a new version. What the user chooses goes to the statistics
// of the user interface.
#pragma once

#include <mutex>
#include <vector>

#include "tuva/host/product_setup.h"
#include "tuva/host/ui_statistics.h"
#include "tuva/service_locator.h"

namespace bl::product_update {

// Null for what the host doesn't have. Any thread.
class CoInstall {
public:
    explicit CoInstall(tuva::ITracer* tracer) : tracer_(tracer) {}

    // Only to an administrator.
    bool IsOffered(tuva::ITarqPromoTrigger* trigger) const;
    void Choose(bool install, tuva::ITarqPromoTrigger* trigger);
    void Report(bool install);  // with the next Send
    void Send(IUiStatisticsSender* sender);

private:
    tuva::ITracer* const tracer_;
    std::mutex mutex_;
    std::vector<bool> choices_;
};

}  // namespace bl::product_update
