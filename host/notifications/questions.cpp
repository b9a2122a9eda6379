// Commands to ask the user questions, as a logic would, and to answer them.
#include "host/console/console.h"
#include "host/notifications/question_window.h"
#include "host/security/approval.h"

namespace host::notifications {
namespace {

using namespace product_platform;

// A question from the command "ask".
struct PlainQuestion {
    tuva::string8_t text;
    tuva::string8_t answer;
    TUVA_RECORD(PlainQuestion, 0x51A7E0C3, text, answer)
};

class Asker final : public tuva::Implements<IActionRequestCallback> {
public:
    Asker(std::shared_ptr<Voice> voice, std::string_view text)
        : payload(PlainQuestion{tuva::string8_t(text)}), voice_(std::move(voice)) {}

    tuva::result_t OnRequestCompleted(tuva::result_t result, const tuva::any_struct_t& answer) override {
        const auto& question = tuva::Cast<PlainQuestion>(answer);
        voice_->Say(result == tuva::sOk
                        ? "The answer to \"" + question.text + "\" is \"" + question.answer + "\"."
                        : "\"" + question.text + "\" has no answer.");
        return tuva::sOk;
    }

    tuva::any_struct_t payload;

private:
    const std::shared_ptr<Voice> voice_;
};

void Ask(Console& console, Arguments arguments) {
    const auto asker = tuva::Make<Asker>(console.voice, Join(arguments));
    tuva::InterfacePtr<IActionRequest> request;
    const auto sink = tuva::Get<IModernAlertsSink>(*console.host.locator);
    if (Failed(sink->ResolveAsync({u"Console", u"Console"}, asker->payload, asker.get(), request)))
        throw std::runtime_error("the product doesn't accept questions");
    if (!console.ui.IsRunning()) console.Say("The question waits for the user interface.");
}

void Answer(Console& console, Arguments arguments) {
    if (console.prompts->Answer(arguments)) return;
    QuestionWindow& window = console.Get<QuestionWindow>();
    const auto guarded = window.Answer(arguments);
    if (!guarded) return;
    const std::vector<std::string> words(arguments.begin(), arguments.end());
    console.GoOnWithPrompt("answer", [&console, &window, question = *guarded, words] {
        RequireApproval(console, huxwend_common::secure_desktop_request_reason::ChangeSettings);
        window.AnswerApproved(question, words);
    });
}

void Refuse(Console& console, Arguments) {
    if (!console.prompts->Refuse()) console.Get<QuestionWindow>().Refuse();
}

}  // namespace

void DescribePlainQuestion(Console& console) {
    console.Get<QuestionWindow>().Describe<PlainQuestion>(
        [](const PlainQuestion& question) { return std::string(question.text); },
        [](PlainQuestion& question, Arguments words) { question.answer = Join(words); });
}

extern const Command kAsk{"ask", "TEXT...", "Ask the user a question, as the product would", Ask,
                          "Without a user interface, the question waits until one starts."};
extern const Command kAnswer{
    "answer", "[TEXT...]", "Answer the open prompt or question", Answer,
    "A prompt is answered before a question. A question that accepts only certain words shows them."};
extern const Command kRefuse{"refuse", "", "Refuse the open prompt or question", Refuse};

}  // namespace host::notifications
