#pragma once

#include <map>
#include <mutex>

#include "internals.h"
#include "tuva/service_locator.h"

namespace bl::ipm {

// Answers requests with a callback: at once, or when the server has been asked. Callbacks are called outside
// the lock, so they may add and remove requests.
class IpmContentAsyncRequestsHandler {
public:
    explicit IpmContentAsyncRequestsHandler(tuva::IServiceLocator& locator)
        : environment_(locator, "IpmContentAsyncRequestsHandler") {}

    // After 0 the callback is called once, unless the request is removed. Throws when there is no engine to
    // ask the server with.
    tuva::result_t AddRequest(tuva::SerId type, const tuva::LocalePair& locale,
                              ::ipm::IContentAsyncCallback& callback, bool updated);
    // In every locale. 0x8000004C when there is none, or none any more.
    tuva::result_t RemoveRequest(tuva::SerId type, const ::ipm::IContentAsyncCallback* callback);
    void OnContentStatusChanged(IpmContentUpdateStatus status);
    void Shutdown();  // drops all requests without a word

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
