// Stores the page heap setting that the product requests. The emulated machine has no page heap.
#pragma once

#include <mutex>
#include <optional>

#include "tuva/exception.h"
#include "tuva/host/page_heap.h"

namespace host {

// Returned by host.Get<PageHeap>(). Thread-safe.
class PageHeap final : public tuva::Implements<tuva::IPageHeapControl> {
public:
    struct Setting {
        std::uint32_t until = 0, probability = 0;
        bool operator==(const Setting&) const = default;
    };

    // Empty if the product has set nothing since the service started.
    std::optional<Setting> lastSetting() const {
        std::scoped_lock lock(mutex_);
        return last_;
    }

    tuva::result_t SetPageHeap(std::uint32_t until, std::uint32_t probability) override {
        std::scoped_lock lock(mutex_);
        last_ = Setting{until, probability};
        return tuva::sOk;
    }
    tuva::result_t OnDiagnosticEvent(std::uint32_t) override { return tuva::sOk; }

private:
    mutable std::mutex mutex_;
    std::optional<Setting> last_;
};

}  // namespace host
