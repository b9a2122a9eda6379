// Questions to the user. Each is shown by one user interface, and moves to another one if the first
// disconnects, or if another user takes over the screen. Questions that are only for one user interface never
// move.
#include <algorithm>
#include <future>
#include <set>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/notifications/questions.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/notifications/ui_sessions.h"
#include "tuva/host/serialization.h"
#include "tuva/host/sessions.h"
#include "tuva/windows/sessions.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::any_struct_t;
using tuva::InterfacePtr;
using tuva::result_t;

// Keeps a list of open questions and hands each to one user interface at a time. PushRequest,
// Resolve and ResolveAsync go through Ask, which adds a Request to open_ and queues a Review.
// Review runs on the pipeline, picks a user interface and calls Show; the reply comes back through
// Answer to OnAnswered, and Complete removes the request and calls the callback. Connections,
// disconnections, activities and Windows session changes lead to another Review. generalLock_
// guards open_ and stopping_, and is not held during calls to a user interface or a callback.
constexpr std::uint32_t kLongestAnswer = 0x10000;  // bytes; names, passwords, and flags need far less

struct Question {
    // Invalid stands for a user interface at the screen, Any for the first one listed, and another
    // value for just that one.
    UiSessionId selector;
    // If false, the question fails with eNotFound when no user interface fits; if true, it stays
    // in open_ until one does.
    bool wait;
    std::uint32_t kind;
    ActionRequest request;
    any_struct_t* callersPayload;  // receives the answer; null if the answer is a separate record
};

struct Ui {
    UiSessionId id;
    InterfacePtr<IActionRequestResolver> resolver;
};

bool IsAtScreen(UiSessionId ui) {
    return tuva::windows::IsSessionActive(WindowsSessionOf(ui));
}

// With Any, the active Windows session is preferred because GetLocators lists it first, but a user
// interface away from the screen will do if there is no other. The result points into `uis`, so it
// is valid only as long as that vector; with a temporary, it may only be tested for null.
const Ui* Choose(const std::vector<Ui>& uis, UiSessionId selector) {
    const auto fits = [&](const Ui& ui) {
        if (selector == UiSessionId::Invalid) return IsAtScreen(ui.id);
        return selector == UiSessionId::Any || selector == ui.id;
    };
    const auto found = std::ranges::find_if(uis, fits);
    return found == uis.end() ? nullptr : &*found;
}

// Lets Resolve block until the answer comes. Wait can be called once, since a promise gives out
// its future only once. A second completion would make set_value throw, but Close lets a request
// end only once.
class Waiter final : public tuva::Implements<IActionRequestCallback> {
public:
    result_t OnRequestCompleted(result_t result, const any_struct_t&) override {
        result_.set_value(result);
        return tuva::sOk;
    }
    result_t Wait() { return result_.get_future().get(); }

private:
    std::promise<result_t> result_;
};

class ModernAlertsSink final
    : public Logic<ModernAlertsSink, Requires<IUiServiceLocatorProvider, IBusyUserNotificationsControl>,
                   Uses<tuva::ISerializerFactory>, Publishes<IModernAlertsSink, IActionRequestResolver>,
                   Listens<IUiSessionEvents, IActivitiesSink, tuva::ISessionChangeEvent>,
                   CreatedBy<IGoingToStopEvent>, WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId{IActionRequestResolver::kServiceKey};
    static constexpr char kName[] = "ModernAlertsSink";

    explicit ModernAlertsSink(Context context) : Logic(std::move(context)) {
        // Create the locator registry, so that it is notified of disconnections first.
        std::ignore = Get<IUiServiceLocatorProvider>();
        tuva::Check(Subscribe<IUiSessionEvents>());
        tuva::Check(Subscribe<tuva::ISessionChangeEvent>());
        std::ignore = Subscribe<IActivitiesSink>();
    }

    // Blocks the calling thread. It mustn't be called on the pipeline, because Review and Complete
    // run there and the wait would never end.
    result_t Resolve(const RequestQueueKey& key, any_struct_t& payload) override {
        return Guarded([&] {
            const auto waiter = tuva::Make<Waiter>();
            InterfacePtr<IActionRequest> request;
            const result_t asked = Ask(InPayload(key, payload, false), waiter.get(), request);
            // If Ask fails, nobody will ever call the waiter, so waiting would hang.
            return Failed(asked) ? asked : waiter->Wait();
        });
    }
    // The answer is written into `payload` itself, so the record has to live at least until the
    // callback is called or the request is revoked.
    result_t ResolveAsync(const RequestQueueKey& key, any_struct_t& payload, IActionRequestCallback* callback,
                          InterfacePtr<IActionRequest>& request) override {
        return Guarded([&] { return Ask(InPayload(key, payload, true), callback, request); });
    }
    result_t PushRequest(UiSessionId selector, bool wait, std::uint32_t kind, const ActionRequest& request,
                         IActionRequestCallback* callback, InterfacePtr<IActionRequest>& handle) override {
        return Guarded([&] { return Ask({selector, wait, kind, request, nullptr}, callback, handle); });
    }

    result_t OnUiConnected(const UiSessionInfo&) override { return ReviewLater(); }
    result_t OnUiDisconnected(const UiSessionInfo& ui) override {
        // TakeBack comes first, so that Review sees these questions as not shown and can give them
        // to another user interface.
        return PushSequentialTask("UiLeft", [this, ui = ui.guiId] {
            TakeBack(ui);
            Review();
        });
    }
    result_t OnActivitiesChanged() override { return ReviewLater(); }
    result_t OnSessionChange(std::uint8_t, std::uint64_t) override { return ReviewLater(); }
    result_t OnGoingToStop() override {
        // With the flag set under the lock, Ask has either added its request before, and CancelAll
        // finds it, or it sees stopping_ and refuses.
        std::scoped_lock lock(generalLock_);
        stopping_ = true;
        return PushSequentialTask("CancelRequests", [this] { CancelAll(); });
    }

private:
    // A question, and its caller's handle.
    class Request final : public tuva::Implements<IActionRequest> {
    public:
        Request(std::weak_ptr<LogicBase> sink, Question asked, IActionRequestCallback* callback)
            : question(std::move(asked)), callback(callback), sink_(std::move(sink)) {}

        result_t Revoke() override {
            if (const auto sink = std::static_pointer_cast<ModernAlertsSink>(sink_.lock()))
                sink->Revoke(*this);
            return tuva::sOk;
        }

        const Question question;
        const InterfacePtr<IActionRequestCallback> callback;

    private:
        // Weak, because open_ in the sink holds the requests, and a strong pointer back would keep
        // both alive. A handle may also outlive the sink; Revoke then does nothing.
        const std::weak_ptr<LogicBase> sink_;
    };
    using RequestPtr = InterfacePtr<Request>;

    struct OpenRequest {
        RequestPtr request;
        UiSessionId shownBy = UiSessionId::Invalid;
        InterfacePtr<IActionRequest> shown;
    };

    struct Waiting {
        RequestPtr request;
        bool isNext;   // the first in its queue
        bool isShown;  // to a user who has left the screen
    };

    // Receives the answer of one user interface, on any thread.
    class Answer final : public tuva::Implements<IActionRequestCallback> {
    public:
        Answer(std::weak_ptr<LogicBase> sink, RequestPtr request, UiSessionId ui)
            : sink_(std::move(sink)), request_(std::move(request)), ui_(ui) {}

        result_t OnRequestCompleted(result_t result, const any_struct_t& answer) override {
            const auto sink = std::static_pointer_cast<ModernAlertsSink>(sink_.lock());
            if (!sink) return tuva::sOk;
            return sink->PushSequentialTask(
                "RequestAnswered", [sink = sink.get(), request = request_, ui = ui_, result, answer] {
                    sink->OnAnswered(*request, ui, result, answer);
                });
        }

    private:
        const std::weak_ptr<LogicBase> sink_;
        const RequestPtr request_;
        const UiSessionId ui_;
    };

    static Question InPayload(const RequestQueueKey& key, any_struct_t& payload, bool wait) {
        const auto kind = static_cast<std::uint32_t>(payload.GetSerId());
        return {UiSessionId::Invalid, wait, kind, {payload, key}, &payload};
    }

    result_t Ask(Question question, IActionRequestCallback* callback, InterfacePtr<IActionRequest>& handle) {
        handle.reset();
        if (!callback || !question.request.payload) return tuva::eInvalidArgument;
        if (IsStopping()) return tuva::eNotReady;
        // An early answer for questions that can't wait. The user interface may still leave before
        // Review runs, which therefore tests the same condition again.
        if (!question.wait && !Choose(FindUis(), question.selector)) return tuva::eNotFound;
        const auto request = tuva::Make<Request>(GetWeakSelf(), std::move(question), callback);
        {
            // The review is queued before the request is in open_, but GetWaiting needs the same
            // lock, so it can't look too early. If queueing fails, nothing has been added and the
            // callback is never called.
            std::scoped_lock lock(generalLock_);
            if (stopping_ || ReviewLater() != tuva::sOk) return tuva::eNotReady;
            open_.push_back({request});
        }
        handle = request;
        return tuva::sOk;
    }

    void Revoke(Request& request) {
        // Under one lock, so that Show can't store a handle in between that is never revoked.
        std::unique_lock lock(generalLock_);
        // The handle has to be taken before Close, which erases the entry that holds it. A request
        // that is revoked ends without a call to its callback.
        const InterfacePtr<IActionRequest> shown = TakeShown(request);
        if (!Close(request)) return;
        lock.unlock();
        if (shown) std::ignore = shown->Revoke();
        std::ignore = ReviewLater();
    }

    // --- On the pipeline, except ReviewLater and FindUis

    result_t ReviewLater() {
        return PushSequentialTask("ReviewRequests", [this] { Review(); });
    }

    // Shows all questions that can be shown now.
    void Review() {
        // These copies keep the requests alive when Complete or Revoke removes them from open_
        // during the loop.
        const auto waiting = GetWaiting();
        if (waiting.empty()) return;
        const std::vector<Ui> uis = FindUis();
        for (const auto& [request, isNext, isShown] : waiting) {
            const Question& question = request->question;
            const Ui* const ui = Choose(uis, question.selector);
            // If a question for Any is shown in session 1 and session 2 is now active, `ui` is the
            // one in session 2 and the question moves. If the choice isn't at the screen either,
            // the question stays where it is.
            if (isShown && !(ui && IsAtScreen(ui->id))) continue;  // no other user is there
            if (!ui && !question.wait) Complete(*request, tuva::eNotFound, {});
            if (!ui || !isNext || ShouldHold(question, *ui)) continue;
            // Close it in the old user interface first, so that it isn't open in two of them.
            if (const auto shown = TakeShown(*request)) std::ignore = shown->Revoke();
            Show(request, *ui);
        }
    }

    std::vector<Ui> FindUis() {
        tuva::vector_t<UiServiceLocator> locators;
        std::ignore = Get<IUiServiceLocatorProvider>().GetLocators(IActionRequestResolver::kIid, 0, locators);
        std::vector<Ui> uis;
        for (const UiServiceLocator& ui : locators)
            if (auto resolver = tuva::TryGet<IActionRequestResolver>(*ui.locator))
                uis.push_back({ui.ui, std::move(resolver)});
        return uis;
    }

    // Returns the requests that no user at a screen sees.
    std::vector<Waiting> GetWaiting() {
        std::vector<Waiting> waiting;
        std::set<std::u16string_view> queues;
        std::scoped_lock lock(generalLock_);
        for (const OpenRequest& open : open_) {
            const std::u16string_view queue = open.request->question.request.key.queueName;
            // Each request with a queue name enters it here, shown or not, so one that is on the
            // screen holds back later ones with that name. With the names A, A and an empty one,
            // isNext is true, false, true.
            const bool isNext = queue.empty() || queues.insert(queue).second;
            const bool isShown = open.shownBy != UiSessionId::Invalid;
            if (!isShown || !IsAtScreen(open.shownBy)) waiting.push_back({open.request, isNext, isShown});
        }
        return waiting;
    }

    bool ShouldHold(const Question& question, const Ui& ui) {
        const tuva::SerId id = question.request.payload.GetSerId();
        return Get<IBusyUserNotificationsControl>().ShouldHold(static_cast<std::uint32_t>(id), ui.id);
    }

    void Show(const RequestPtr& request, const Ui& ui) {
        {
            std::scoped_lock lock(generalLock_);
            OpenRequest* const open = FindOpen(*request);
            if (!open) return;
            open->shownBy = ui.id;
        }
        TUVA_TRACE(tracer(), 700) << "Request " << tuva::trace::WriteHex64{request->question.kind}
                                  << " goes to UI " << ui.id;
        InterfacePtr<IActionRequest> shown;
        const auto answer = tuva::Make<Answer>(GetWeakSelf(), request, ui.id);
        const result_t result = ui.resolver->PushRequest(ui.id, false, request->question.kind,
                                                         request->question.request, answer.get(), shown);
        if (Failed(result)) return OnNotShown(*request, ui.id, result);
        {
            std::scoped_lock lock(generalLock_);
            // Normally this stores the new handle and leaves `shown` null, because Review has
            // taken the old one. If the entry is gone, `shown` keeps the handle and is revoked
            // below.
            if (OpenRequest* const open = FindOpen(*request)) std::swap(open->shown, shown);
        }
        if (shown) std::ignore = shown->Revoke();  // the request was revoked meanwhile
    }

    void OnNotShown(Request& request, UiSessionId ui, result_t result) {
        // If the user interface is still listed, its failure ends the question, as another try
        // could fail forever. Otherwise the question goes back to waiting and a new review looks
        // for another user interface.
        if (Choose(FindUis(), ui)) return Complete(request, result, {});
        TakeBack(ui);  // disconnected after it was chosen
        std::ignore = ReviewLater();
    }

    void OnAnswered(Request& request, UiSessionId ui, result_t result, const any_struct_t& answer) {
        InterfacePtr<IActionRequest> closed;  // not revoked: the user interface has closed it
        {
            std::scoped_lock lock(generalLock_);
            OpenRequest* const open = FindOpen(request);
            if (!open || open->shownBy != ui) return;  // ended, or moved to another user interface
            // With the handle taken out, TakeShown in Complete returns null and nothing is
            // revoked.
            std::swap(open->shown, closed);
        }
        if (result == tuva::sOk && !IsAcceptable(request.question, answer)) result = tuva::eInvalidArgument;
        Complete(request, result, result == tuva::sOk ? answer : any_struct_t());
    }

    // Answers come from other processes.
    bool IsAcceptable(const Question& question, const any_struct_t& answer) {
        // Complete moves the answer into the caller's record with the operations of the record's
        // own type, so an answer of another type would corrupt memory.
        if (question.callersPayload && answer.GetSerId() != question.request.payload.GetSerId()) return false;
        if (!answer) return true;
        InterfacePtr<tuva::IBufferSerializer> serializer;
        tuva::IBufferSerializer::Error error;
        std::uint32_t size = 0;
        return Succeeded(Get<tuva::ISerializerFactory>().CreateSerializer(serializer)) &&
               Succeeded(serializer->CalculateBufferSize(answer.view(), size, error)) &&
               size <= kLongestAnswer;
    }

    // The request stays open during the call to another process, so that Revoke still works.
    void Complete(Request& request, result_t result, any_struct_t answer) {
        if (const auto shown = TakeShown(request)) std::ignore = shown->Revoke();
        any_struct_t* const payload = request.question.callersPayload;
        {
            std::scoped_lock lock(generalLock_);
            // Whoever removes the entry ends the request. If Revoke came first, neither the record
            // nor the callback is touched.
            if (!Close(request)) return;
            // In place, because the caller may hold a reference to its record.
            if (payload && result == tuva::sOk)
                payload->descriptor()->operations->Move(answer.get(), payload->get());
        }
        std::ignore = Guarded(
            [&] { return request.callback->OnRequestCompleted(result, payload ? *payload : answer); });
        TUVA_TRACE(tracer(), 700) << "Request " << tuva::trace::WriteHex64{request.question.kind}
                                  << " completed: " << result;
        std::ignore = ReviewLater();
    }

    void CancelAll() {
        // Works on a copy, because Complete erases from open_ and has to call out without the
        // lock.
        const auto all = [&] {
            std::scoped_lock lock(generalLock_);
            return open_;
        }();
        for (const OpenRequest& open : all) Complete(*open.request, tuva::eOperationCancelled, {});
    }

    // Lets the questions of this user interface wait again.
    void TakeBack(UiSessionId ui) {
        // Declared before the lock, so that the handles are released after it is unlocked.
        std::vector<InterfacePtr<IActionRequest>> gone;
        std::scoped_lock lock(generalLock_);
        for (OpenRequest& open : open_) {
            if (open.shownBy != ui) continue;
            open.shownBy = UiSessionId::Invalid;
            gone.push_back(std::move(open.shown));
        }
    }

    // --- On any thread

    // Under the lock. Returns null if the request has ended.
    OpenRequest* FindOpen(const Request& request) {
        const auto found = std::ranges::find(
            open_, &request, [](const OpenRequest& open) -> const Request* { return open.request.get(); });
        return found == open_.end() ? nullptr : &*found;
    }

    // Takes the user interface's handle for the request, or returns null.
    InterfacePtr<IActionRequest> TakeShown(const Request& request) {
        // Revoke already holds the lock when it calls this, so the lock has to be recursive. The
        // move leaves null behind, so that a handle is revoked only once.
        std::scoped_lock lock(generalLock_);
        OpenRequest* const open = FindOpen(request);
        return open ? std::move(open->shown) : nullptr;
    }

    // Under the lock. Returns false if the request has ended.
    bool Close(const Request& request) {
        // Erasing moves the later entries, so pointers from FindOpen are invalid afterwards.
        return std::erase_if(open_,
                             [&](const OpenRequest& open) { return open.request.get() == &request; }) != 0;
    }

    std::vector<OpenRequest> open_;  // in order of arrival
    bool stopping_ = false;
};

}  // namespace

// `extern` is needed, because a const object at namespace scope is otherwise visible only in its
// own source file.
extern const LogicRegistryRecord kModernAlertsSink = LogicRegistryRecord::Of<ModernAlertsSink>();

}  // namespace bl::notifications
