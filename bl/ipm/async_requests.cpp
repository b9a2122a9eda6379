/*
 * Parks callbacks that wait for a content update and answers them with what the content service
 * holds. A request that needs no update is handled before AddRequest returns. One that asks for an
 * update stays in the pending map until OnContentStatusChanged reports a status other than
 * Updating, which empties the whole map. One mutex guards that map, the last status and the
 * shutdown flag, and it is released before content is fetched or callbacks run.
 */
#include "async_requests.h"

namespace bl::ipm {

using tuva::result_t;
using tuva::sOk;
using Status = IpmContentUpdateStatus;

result_t IpmContentAsyncRequestsHandler::AddRequest(tuva::SerId type, const tuva::LocalePair& locale,
                                                    ::ipm::IContentAsyncCallback& callback, bool updated) {
    const Key key{type, locale};
    const Entry entry{tuva::InterfacePtr(&callback), updated};
    if (updated) {
        TUVA_TRACE(tracer(), 700) << "AddRequest: try to insert delayed request";
        const result_t result = TryInsertDelayedRequest(key, entry);
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 700) << "AddRequest: insert request failed, rc: " << result;
        }
        // A success code other than sOk, such as sFalse, means that the entry was not queued, so
        // the request goes on to the local content.
        if (Failed(result) || result == sOk) return result;
    }
    TUVA_TRACE(tracer(), 700) << "AddRequest: get local content";
    ProcessRequest(key, {&entry, 1}, Status::UpToDate);
    return sOk;
}

result_t IpmContentAsyncRequestsHandler::TryInsertDelayedRequest(const Key& key, const Entry& entry) {
    tuva::InterfacePtr<IIpmServerRequestController> controller;
    if (const result_t found = tuva::GetInterfaceNoThrow(*environment_.locator, controller); Failed(found))
        return TraceFailure(tracer(), found,
                            "tuva::GetInterface(GetServiceLocator(), requestInitiator.Ref())");

    // Held during UpdateContent, so that OnContentStatusChanged can't miss the new request.
    std::scoped_lock lock(mutex_);
    if (shutDown_) return sOk;  // dropped, as in Shutdown
    // UpdateContent must not report a status on this thread before it returns, since
    // OnContentStatusChanged locks the same non-recursive mutex.
    const result_t result = controller->UpdateContent(key.first);
    TUVA_TRACE(tracer(), 700) << "Try to poke new request, rc: " << result;
    // sFalse alone doesn't tell whether a status change is still to come, so the status is asked:
    // with Updating the entry is queued, with UpToDate it might wait for nothing, and sFalse goes
    // back to AddRequest.
    const bool waits =
        result == sOk || (result == tuva::sFalse && GetContentUpdateStatus(controller) == Status::Updating);
    if (!waits) return result;
    TUVA_TRACE(tracer(), 700) << "Add callback to new request";
    // Duplicates are kept, so a callback added twice for a key is called twice.
    pending_[key].push_back(entry);
    return sOk;
}

// Requires `mutex_`.
Status IpmContentAsyncRequestsHandler::GetContentUpdateStatus(
    const tuva::InterfacePtr<IIpmServerRequestController>& controller) {
    const auto provider = controller.As<IIpmContentUpdateStatusProvider>();
    if (Status status{}; provider && Succeeded(provider->GetContentUpdateStatus(status))) return status;
    TUVA_TRACE(tracer(), 500) << "GetContentUpdateStatus: failed to get ipm content update status";
    // Until the first status change this is UpToDate, so an unknown status doesn't make a request
    // wait.
    return lastStatus_;
}

// Matches by address and removes duplicates too. Requests already taken by OnContentStatusChanged
// are no longer in the map, so their callbacks may still run after this returns eNotFound.
result_t IpmContentAsyncRequestsHandler::RemoveRequest(tuva::SerId type,
                                                       const ::ipm::IContentAsyncCallback* callback) {
    TUVA_TRACE(tracer(), 700) << "RemoveRequest: serid " << InTrace(type) << ", callback " << callback;
    tuva::InterfacePtr<::ipm::IContentAsyncCallback> removed;  // released after unlocking
    std::scoped_lock lock(mutex_);
    for (auto& [key, entries] : pending_) {
        if (key.first != type) continue;
        const auto isMeant = [&](const Entry& entry) { return entry.callback.get() == callback; };
        if (const auto found = std::ranges::find_if(entries, isMeant); found != entries.end())
            removed = found->callback;
        std::erase_if(entries, isMeant);
    }
    return removed ? sOk : tuva::eNotFound;
}

void IpmContentAsyncRequestsHandler::OnContentStatusChanged(Status status) {
    TUVA_TRACE(tracer(), 700) << "Content status has been updated: " << InTrace(status);
    std::unique_lock lock(mutex_);
    lastStatus_ = status;
    if (status == Status::Updating) return;
    // Taking the whole map in one step keeps an entry from being answered twice. A request added
    // by a callback lands in the new map and waits for the next status.
    const Requests taken = std::exchange(pending_, {});
    lock.unlock();
    for (const auto& [key, entries] : taken) ProcessRequest(key, entries, status);
}

void IpmContentAsyncRequestsHandler::Shutdown() {
    TUVA_TRACE(tracer(), 700) << "Shutdown";
    Requests dropped;  // released after unlocking
    std::scoped_lock lock(mutex_);
    // Set under the lock that TryInsertDelayedRequest holds, so no entry can be queued after the
    // map is emptied.
    shutDown_ = true;
    dropped.swap(pending_);
}

void IpmContentAsyncRequestsHandler::ProcessRequest(const Key& key, std::span<const Entry> entries,
                                                    Status status) {
    tuva::InterfacePtr<::ipm::IIpmService> service;
    if (Failed(TraceFailure(tracer(), tuva::GetInterfaceNoThrow(*environment_.locator, service),
                            "tuva::GetInterface(GetServiceLocator(), ipmService.Ref())")))
        return;
    ContentArrayPtr contents;
    const bool gotContent = service->GetCustomizableContent(key.first, &key.second, contents) == sOk;
    TUVA_TRACE(tracer(), 700) << "ProcessRequest: gotContent = " << gotContent
                              << ", requested serid = " << InTrace(key.first)
                              << ", number of callbacks: " << entries.size();
    for (const Entry& entry : entries) {
        TUVA_TRACE(tracer(), 700) << "ProcessRequest: tryToUpdateContent = " << entry.updated
                                  << ", lastUpdateStatus = " << InTrace(status);
        // With content found, `updated` set and a status other than UpToDate, the callback is told
        // the status instead of being given the old content.
        const bool ready = gotContent && (!entry.updated || status == Status::UpToDate);
        TUVA_TRACE(tracer(), 700) << "ProcessRequest: call "
                                  << (ready ? "OnContentReady" : "OnContentIsNotAvailable") << " to "
                                  << entry.callback.get();
        // One callback's exception must not stop the others.
        std::ignore = tuva::Guarded(tracer(), [&] {
            return ready ? entry.callback->OnContentReady(contents.get())
                         : entry.callback->OnContentIsNotAvailable(status);
        });
    }
}

}  // namespace bl::ipm
