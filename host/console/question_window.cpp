/*
 * Queues the questions that the product pushes and settles them oldest first. PushRequest adds an
 * entry and hands out a Handle; revoking or destroying that handle removes the entry, while Answer
 * and Refuse take the front one and then call its callback. mutex_ guards only the queue and is
 * released before say_ or a callback runs, so these may call back into the window.
 */
#include "question_window.h"

#include <stdexcept>

#include "tuva/text.h"

namespace host {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;

class QuestionWindow::Handle final : public tuva::Implements<IActionRequest> {
public:
    explicit Handle(QuestionWindow* window) : window_(window) {}
    // Does nothing if the question has already been answered, since no entry matches then.
    ~Handle() override { window_->TakeDown(*this); }
    result_t Revoke() override { return window_->TakeDown(*this), tuva::sOk; }

private:
    const InterfacePtr<QuestionWindow> window_;
};

result_t QuestionWindow::PushRequest(UiSessionId, bool, std::uint32_t kind, const ActionRequest& request,
                                     IActionRequestCallback* callback, InterfacePtr<IActionRequest>& handle) {
    const auto made = tuva::Make<Handle>(this);
    {
        std::scoped_lock lock(mutex_);
        // The raw handle only identifies the entry. An owning pointer would keep the handle alive,
        // and its destructor could never take the question down.
        shown_.push_back({made.get(), request.payload, InterfacePtr(callback)});
    }
    handle = made;
    const auto* const plain = request.payload.As<PlainQuestion>();
    const tuva::string8_t text = plain ? plain->text
                                       : tuva::ToString(kind, {.base = 16, .showbase = true}) + " " +
                                             tuva::text::Utf16ToUtf8(request.key.queueName);
    say_("Question: " + text);
    return tuva::sOk;
}

void QuestionWindow::Answer(std::string_view text) {
    const Shown question = TakeOldest();
    if (auto* const plain = question.payload.As<PlainQuestion>()) plain->answer = text;
    std::ignore = question.callback->OnRequestCompleted(tuva::sOk, question.payload);
}

void QuestionWindow::Refuse() {
    std::ignore = TakeOldest().callback->OnRequestCompleted(tuva::eOperationCancelled, {});
}

QuestionWindow::Shown QuestionWindow::TakeOldest() {
    std::scoped_lock lock(mutex_);
    if (shown_.empty()) throw std::runtime_error("no question is shown");
    Shown oldest = std::move(shown_.front());
    shown_.erase(shown_.begin());
    return oldest;
}

void QuestionWindow::TakeDown(const Handle& handle) {
    std::scoped_lock lock(mutex_);
    std::erase_if(shown_, [&](const Shown& question) { return question.handle == &handle; });
}

}  // namespace host
