#pragma once

#include <map>
#include <mutex>

#include "internals.h"
#include "tuva/service_locator.h"

namespace bl::ipm {

// Answers content requests by callback: immediately, or after an update from the server. Callbacks run
// outside the lock, so they may add and remove requests.
class IpmContentAsyncRequestsHandler {
public:
    explicit IpmContentAsyncRequestsHandler(tuva::IServiceLocator& locator)
        : environment_(locator, "IpmContentAsyncRequestsHandler") {}

    // Returns 0 if the callback will be called once, unless the request is removed or dropped. Throws if the
    // engine is unavailable for an update.
    tuva::result_t AddRequest(tuva::SerId type, const tuva::LocalePair& locale,
                              ::ipm::IContentAsyncCallback& callback, bool updated);
    // Covers all locales. Returns 0x8000004C if no such request is pending.
    tuva::result_t RemoveRequest(tuva::SerId type, const ::ipm::IContentAsyncCallback* callback);
    void OnContentStatusChanged(IpmContentUpdateStatus status);
    void Shutdown();  // drops all requests, and calls no callbacks

private:
    using Key = std::pair<tuva::SerId, tuva::LocalePair>;
    struct Entry {
        tuva::InterfacePtr<::ipm::IContentAsyncCallback> callback;
        bool updated;
    };
    using Requests = std::map<Key, std::vector<Entry>>;

    tuva::result_t TryInsertDelayedRequest(const Key& key, const Entry& entry);
    IpmContentUpdateStatus GetContentUpdateStatus(
        const tuva::InterfacePtr<IIpmServerRequestController>& controller);
    void ProcessRequest(const Key& key, std::span<const Entry> entries, IpmContentUpdateStatus status);
    tuva::ITracer* tracer() const { return environment_.tracer.get(); }

    const tuva::ObjectEnvironment environment_;
    std::mutex mutex_;
    IpmContentUpdateStatus lastStatus_ = IpmContentUpdateStatus::UpToDate;
    Requests pending_;
    bool shutDown_ = false;
};

}  // namespace bl::ipm
