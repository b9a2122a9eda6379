#include "host/notifications/question_window.h"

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
        shown_.push_back({made.get(), request.payload, InterfacePtr(callback)});
    }
    handle = made;
    voice_->Say("Question: " + text);
    return tuva::sOk;
}

const QuestionWindow::Form* QuestionWindow::FormOf(const tuva::any_struct_t& payload) const {
    const auto form = forms_.find(payload.GetSerId());
    return form == forms_.end() ? nullptr : &form->second;
}

void QuestionWindow::Answer(Arguments words) {
    const Shown question = TakeOldest([&](tuva::any_struct_t& payload) {
        if (const Form* const form = FormOf(payload)) form->answer(payload, words);
    });
    std::ignore = question.callback->OnRequestCompleted(tuva::sOk, question.payload);
}

void QuestionWindow::Refuse() {
    std::ignore = TakeOldest().callback->OnRequestCompleted(tuva::eOperationCancelled, {});
}

QuestionWindow::Shown QuestionWindow::TakeOldest(const std::function<void(tuva::any_struct_t&)>& fill) {
    std::scoped_lock lock(mutex_);
    if (shown_.empty()) throw std::runtime_error("no question is shown");
    Shown oldest = shown_.front();
    if (fill) fill(oldest.payload);
    shown_.erase(shown_.begin());
    return oldest;
}

bool QuestionWindow::TakeDown(const Handle& handle) {
    std::scoped_lock lock(mutex_);
    return std::erase_if(shown_, [&](const Shown& question) { return question.handle == &handle; }) != 0;
}

}  // namespace host
