// Keeps news items from causing another balloon while theirs waits, and after it was shown.
#pragma once

#include <memory>
#include <mutex>
#include <set>

#include "tuva/trace.h"

namespace bl::ipm {

class ContentTagLocks : public std::enable_shared_from_this<ContentTagLocks> {
public:
    explicit ContentTagLocks(tuva::InterfacePtr<tuva::ITracer> tracer) : tracer_(std::move(tracer)) {}

    // Returns null if the tag is already locked. Releasing the returned pointer unlocks it.
    std::shared_ptr<void> TryLock(const tuva::string8_t& tag) {
        std::unique_lock lock(mutex_);
        if (!tags_.insert(tag).second) {
            TUVA_TRACE(tracer_.get(), 700) << "ipm content with tag " << tag << " is currently locked out";
            return nullptr;
        }
        TUVA_TRACE(tracer_.get(), 700) << "Lock ipm content with tag " << tag;
        lock.unlock();
        return {this, [self = shared_from_this(), tag](void*) { self->Unlock(tag); }};
    }

private:
    void Unlock(const tuva::string8_t& tag) {
        std::scoped_lock lock(mutex_);
        TUVA_TRACE(tracer_.get(), 700) << "Unlock ipm content with tag " << tag;
        tags_.erase(tag);
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    std::mutex mutex_;
    std::set<tuva::string8_t> tags_;
};

}  // namespace bl::ipm
