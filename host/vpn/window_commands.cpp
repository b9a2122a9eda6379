// Commands for the product's windows and feedback requests.
#include <charconv>

#include "bl/vpn_features/feedback.h"
#include "bl/vpn_features/window_navigator.h"
#include "commands.h"
#include "host/console/console.h"

namespace host::vpn {
namespace {

using namespace vesp;
using tuva::result_t;

// --- Windows

class Windows final : public tuva::Implements<IUiWindowNavigator> {
public:
    explicit Windows(std::shared_ptr<Voice> voice) : voice_(std::move(voice)) {}

    // Shows a message in place of a window, and reports success for any window.
    result_t NavigateTo(UiWindow window) override {
        voice_->Show(NameOf(window) + " opens.");
        return tuva::sOk;
    }

private:
    // Windows without a name here are shown by their number, so new values need no change.
    static std::string NameOf(UiWindow window) {
        if (window == UiWindow::MainWindow) return "The main window";
        if (window == UiWindow::SettingsWindow) return "The settings window";
        return "Window " + std::to_string(static_cast<std::uint32_t>(window));
    }

    const std::shared_ptr<Voice> voice_;
};

// Needs one argument. Any word but "main" opens the settings window, so the words must be checked
// before this call.
void Open(Console& console, Arguments arguments) {
    const UiWindow window = arguments[0] == "main" ? UiWindow::MainWindow : UiWindow::SettingsWindow;
    Require(OfProduct<IUiWindowNavigator>(console.host)->NavigateTo(window));
    // The navigation has succeeded at this point; the hint explains why nothing may be seen yet.
    if (!console.ui.IsRunning()) console.Say("The product waits one minute for the user interface.");
}

// --- Feedback

std::string Describe(VpnFeedbackTrigger active) {
    if (active == VpnFeedbackTrigger::Undefined) return "Feedback: no trigger is active.";
    return "Feedback: \"" + std::string(GetName(active)) + "\" is active.";
}

// Announces changes in the same words that the command uses for its answer.
struct FeedbackTeller final : Teller<IVpnFeedbackControllerEvents> {
    using Teller::Teller;
    result_t OnActiveTriggerChanged(VpnFeedbackTrigger trigger) override { return Tell(Describe(trigger)); }
};

// Returns `Undefined` for invalid numbers, which the product rejects.
VpnFeedbackTrigger ParseTrigger(std::string_view word) {
    std::uint32_t number = 0;
    // The whole word must be a number: "2x" stops before its end, and a sign, an empty word, or a
    // number beyond 32 bits is an error. A number such as 7 passes, and is left for the product to
    // judge.
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    return error == std::errc() && end == word.data() + word.size() ? VpnFeedbackTrigger{number}
                                                                    : VpnFeedbackTrigger::Undefined;
}

// Without arguments it just shows the active trigger. Otherwise it needs both the action and the
// number, and takes any action but "hit" and "cancel" as "done".
void SayOrChangeFeedback(Console& console, Arguments arguments) {
    const auto feedback = OfProduct<IVpnFeedbackController>(console.host);
    if (!arguments.empty()) {
        const VpnFeedbackTrigger trigger = ParseTrigger(arguments[1]);
        const result_t result = arguments[0] == "hit"      ? feedback->IncrementTrigger(trigger)
                                : arguments[0] == "cancel" ? feedback->MarkFeedbackCanceled(trigger)
                                                           : feedback->MarkFeedbackCompleted(trigger);
        // Invalid triggers are told apart first, so that the user learns the valid numbers. The
        // second check covers the remaining failures.
        Require(result != tuva::eInvalidArgument, "expected 0, 1, or 2");
        Require(result, "this change can't be saved");
    }
    VpnFeedbackTrigger active{};
    // Read after the change, so the answer shows the trigger that is active now, which a hit or an
    // answer may have altered.
    Require(feedback->GetActiveTrigger(active));
    console.Say(Describe(active));
}

}  // namespace

void OfferWindows(Console& console) {
    // The conversion offers the object by its interface, so the product needn't know the class.
    console.ui.services->Add(tuva::InterfacePtr<IUiWindowNavigator>(tuva::Make<Windows>(console.voice)));
}

void TellOfFeedback(Console& console) {
    console.Listen<FeedbackTeller>();
}

const Command kOpen{"open", "main|settings", "Open a product window", Open};
const Command kFeedback{
    "feedback", "[hit|cancel|done N]", "Show or change the trigger for a feedback request",
    SayOrChangeFeedback,
    "N is 0 for visits to split tunneling, 1 for actions of Wi-Fi protection, or 2 for new favorite "
    "locations.\n"
    "The triggers become active after 2, 15, and 2 hits, but not within 30 days after an answer.\n"
    "\"hit\" counts a hit; \"cancel\" and \"done\" answer the request for feedback.\n"
    "Feedback is off until \"flag vesp.bl.VpnFeedbackEnabledLocaleRegexList en-.*\" matches the product's "
    "language."};

}  // namespace host::vpn
