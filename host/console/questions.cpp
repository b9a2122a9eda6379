// Questions to the user, asked as a logic would.
#include "console.h"

namespace host {
namespace {

using namespace product_platform;

// Puts one space between words, so the words "a b" and "c" become "a b c".
std::string Join(Arguments words) {
    std::string text;
    for (const std::string& word : words) text += (text.empty() ? "" : " ") + word;
    return text;
}

// Receives the outcome after the command has returned. It holds the console by reference, so the
// console must outlive each pending question.
class Asker final : public tuva::Implements<IActionRequestCallback> {
public:
    Asker(Console& console, std::string_view text)
        : payload(PlainQuestion{tuva::string8_t(text)}), console_(console) {}

    tuva::result_t OnRequestCompleted(tuva::result_t result, const tuva::any_struct_t& answer) override {
        // The text is read from the record that comes back, which also carries the answer, and not
        // from payload.
        const auto& question = tuva::Cast<PlainQuestion>(answer);
        console_.Say(result == tuva::sOk
                         ? "The answer to \"" + question.text + "\" is \"" + question.answer + "\"."
                         : "\"" + question.text + "\" has no answer.");
        return tuva::sOk;
    }

    tuva::any_struct_t payload;

private:
    Console& console_;
};

}  // namespace

extern const Command kAsk{
    "ask", "TEXT", "the product asks its user", [](Console& console, Arguments arguments) {
        if (arguments.empty()) throw std::runtime_error("say what");
        // Counted by reference, because the receiver of the question may keep the callback longer
        // than this command runs.
        const auto asker = tuva::Make<Asker>(console, Join(arguments));
        tuva::InterfacePtr<IActionRequest> request;
        const auto sink = tuva::Get<IModernAlertsSink>(*console.host.locator);
        // This only hands the question over. The answer arrives later through OnRequestCompleted,
        // so a failure here means that it wasn't accepted.
        if (Failed(sink->ResolveAsync({u"Console", u"Console"}, asker->payload, asker.get(), request)))
            throw std::runtime_error("the product takes no questions");
        // Only a hint, not an error: the question has been accepted by now.
        if (!console.ui.IsRunning()) console.Say("The question waits for the user interface.");
    }};

// Without words, the answer is an empty text, which differs from a refusal.
extern const Command kAnswer{
    "answer", "[TEXT]", "answers the question that is shown",
    [](Console& console, Arguments arguments) { console.questions->Answer(Join(arguments)); }};

extern const Command kRefuse{"refuse", "", "or doesn't",
                             [](Console& console, Arguments) { console.questions->Refuse(); }};

}  // namespace host
