// Where the user interface shows the product's questions. A folder gives words to the records of its own
// when the console opens, with console.Get<QuestionWindow>().Describe, as questions.cpp does.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "bl/notifications/questions.h"
#include "host/console/console.h"

namespace host {

// A question stays until it is answered, or the product revokes it or lets go of it.
class QuestionWindow final : public tuva::Implements<product_platform::IActionRequestResolver> {
public:
    explicit QuestionWindow(Console& console) : voice_(console.voice) {}

    // `text` words the question. `answer` writes the user's words into it, or throws std::runtime_error with
    // what it expects; the question stays then. `isGuarded` names the words that need the product's password.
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
    // The same where the answer is a record of its own.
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

    // Of the oldest question. They throw std::runtime_error when none is shown. One that nobody has described
    // goes back as it came. One whose answer is guarded stays: its number comes back, for AnswerApproved.
    std::optional<std::uint64_t> Answer(Arguments words);
    void Refuse();
    // Throws when it is no longer shown: what the user has approved isn't for another one.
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
    // Under the lock:
    std::vector<Shown>::iterator Oldest();
    // It stays when the words don't fit.
    void Complete(std::unique_lock<std::mutex> lock, std::vector<Shown>::iterator question, Arguments words);
    bool TakeDown(const Handle& handle);  // false when it was gone already

    const std::shared_ptr<Voice> voice_;
    std::map<tuva::SerId, Form> forms_;
    std::mutex mutex_;
    std::vector<Shown> shown_;
    std::uint64_t lastNumber_ = 0;
};

}  // namespace host
