// Shows the product's questions on the console. When the console opens, each folder describes its own records
// with console.Get<QuestionWindow>().Describe. For an example, see questions.cpp.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "bl/notifications/questions.h"
#include "host/console/console.h"

namespace host {

// Shows each question until the user answers or refuses it, or the product revokes or releases it.
class QuestionWindow final : public tuva::Implements<product_platform::IActionRequestResolver> {
public:
    explicit QuestionWindow(Console& console) : voice_(console.voice) {}

    // `text` returns the question. `answer` stores the user's words in the record. If they are invalid, it
    // throws a std::runtime_error that says what it expects, and the question stays open. `isGuarded` returns
    // true if these words require the product's password.
    template <class Record>
    void Describe(std::string (*text)(const Record&), void (*answer)(Record&, Arguments),
                  bool (*isGuarded)(Arguments) = nullptr) {
        forms_[Record::kSerId] = {
            [text](const tuva::any_struct_t& record) { return text(tuva::Cast<Record>(record)); },
            [answer](tuva::any_struct_t& record, Arguments words) {
                answer(tuva::Cast<Record>(record), words);
            },
            isGuarded};
    }
    // For questions whose answer is another record.
    template <class Record>
    void Describe(std::string (*text)(const Record&), std::function<tuva::any_struct_t(Arguments)> answer) {
        forms_[Record::kSerId] = {
            [text](const tuva::any_struct_t& record) { return text(tuva::Cast<Record>(record)); },
            [answer](tuva::any_struct_t& record, Arguments words) { record = answer(words); }};
    }

    tuva::result_t PushRequest(product_platform::UiSessionId, bool, std::uint32_t kind,
                               const product_platform::ActionRequest& request,
                               product_platform::IActionRequestCallback* callback,
                               tuva::InterfacePtr<product_platform::IActionRequest>& handle) override;

    // These functions answer or refuse the oldest question. Both throw std::runtime_error if none is open.
    // Records without a description are returned unchanged. If the answer requires the password, `Answer`
    // only returns the question's number for `AnswerApproved`.
    std::optional<std::uint64_t> Answer(Arguments words);
    void Refuse();
    // Throws if the question is no longer open, because the approval must not apply to another one.
    void AnswerApproved(std::uint64_t question, Arguments words);

private:
    class Handle;
    struct Shown {
        std::uint64_t number;
        const Handle* handle;
        tuva::any_struct_t payload;
        tuva::InterfacePtr<product_platform::IActionRequestCallback> callback;
    };

    struct Form {
        std::function<std::string(const tuva::any_struct_t&)> text;
        std::function<void(tuva::any_struct_t&, Arguments)> answer;
        bool (*isGuarded)(Arguments) = nullptr;
    };

    const Form* FormOf(const tuva::any_struct_t& payload) const;
    // Requires `mutex_` to be locked.
    std::vector<Shown>::iterator Oldest();
    // If the words are invalid, throws, and the question stays open.
    void Complete(std::unique_lock<std::mutex> lock, std::vector<Shown>::iterator question, Arguments words);
    bool TakeDown(const Handle& handle);  // returns false if it was already closed

    const std::shared_ptr<Voice> voice_;
    std::map<tuva::SerId, Form> forms_;
    std::mutex mutex_;
    std::vector<Shown> shown_;
    std::uint64_t lastNumber_ = 0;
};

}  // namespace host
