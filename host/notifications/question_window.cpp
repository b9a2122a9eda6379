#include "host/notifications/question_window.h"

#include <algorithm>
#include <stdexcept>

#include "tuva/text.h"

namespace host {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;

class QuestionWindow::Handle final : public tuva::Implements<IActionRequest> {
public:
    Handle(QuestionWindow* window, std::string text) : window_(window), text_(std::move(text)) {}
    ~Handle() override { window_->TakeDown(*this); }
    result_t Revoke() override {
        if (window_->TakeDown(*this)) window_->voice_->Say("Question withdrawn: " + text_);
        return tuva::sOk;
    }

private:
    const InterfacePtr<QuestionWindow> window_;
    const std::string text_;
};

result_t QuestionWindow::PushRequest(UiSessionId, bool, std::uint32_t kind, const ActionRequest& request,
                                     IActionRequestCallback* callback, InterfacePtr<IActionRequest>& handle) {
    const Form* const form = FormOf(request.payload);
    const std::string text = form ? form->text(request.payload)
                                  : std::string(tuva::ToString(kind, {.base = 16, .showbase = true}) + " " +
                                                tuva::text::Utf16ToUtf8(request.key.queueName));
    const auto made = tuva::Make<Handle>(this, text);
    {
        std::scoped_lock lock(mutex_);
        shown_.push_back({++lastNumber_, made.get(), request.payload, InterfacePtr(callback)});
    }
    handle = made;
    voice_->Say("Question: " + text);
    return tuva::sOk;
}

const QuestionWindow::Form* QuestionWindow::FormOf(const tuva::any_struct_t& payload) const {
    const auto form = forms_.find(payload.GetSerId());
    return form == forms_.end() ? nullptr : &form->second;
}

std::optional<std::uint64_t> QuestionWindow::Answer(Arguments words) {
    std::unique_lock lock(mutex_);
    const auto oldest = Oldest();
    const Form* const form = FormOf(oldest->payload);
    if (form && form->isGuarded && form->isGuarded(words)) return oldest->number;
    Complete(std::move(lock), oldest, words);
    return std::nullopt;
}

void QuestionWindow::AnswerApproved(std::uint64_t question, Arguments words) {
    std::unique_lock lock(mutex_);
    const auto shown = std::ranges::find(shown_, question, &Shown::number);
    if (shown == shown_.end()) throw std::runtime_error("the question is no longer open");
    Complete(std::move(lock), shown, words);
}

void QuestionWindow::Refuse() {
    std::unique_lock lock(mutex_);
    const auto oldest = Oldest();
    const auto callback = oldest->callback;
    shown_.erase(oldest);
    lock.unlock();
    std::ignore = callback->OnRequestCompleted(tuva::eOperationCancelled, {});
}

std::vector<QuestionWindow::Shown>::iterator QuestionWindow::Oldest() {
    if (shown_.empty()) throw std::runtime_error("no question is open");
    return shown_.begin();
}

void QuestionWindow::Complete(std::unique_lock<std::mutex> lock, std::vector<Shown>::iterator question,
                              Arguments words) {
    tuva::any_struct_t payload = question->payload;
    if (const Form* const form = FormOf(payload)) form->answer(payload, words);
    const auto callback = question->callback;
    shown_.erase(question);
    lock.unlock();
    std::ignore = callback->OnRequestCompleted(tuva::sOk, payload);
}

bool QuestionWindow::TakeDown(const Handle& handle) {
    std::scoped_lock lock(mutex_);
    return std::erase_if(shown_, [&](const Shown& question) { return question.handle == &handle; }) != 0;
}

}  // namespace host
