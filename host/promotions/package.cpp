// Promotions, surveys, and notices for the user, and the facts that the product reports to the vendor.
#include "host/process/package.h"

#include "bl/notifications/ui_notification_queue.h"
#include "bl/vpn_features/notices.h"
#include "bl/vpn_features/product_facts.h"
#include "bl/vpn_features/promotions.h"
#include "bl/vpn_features/user_survey.h"
#include "host/console/console.h"
#include "host/notifications/balloons.h"
#include "host/notifications/question_window.h"
#include "host/process/of_product.h"

namespace host::promotions {
namespace {

using namespace bl::vpn_features;
using namespace product_platform;

constexpr Variable kVariables[] = {{u"UseGDPR", u"0"}};

// Facts common to all users come first, without a prefix. Those of a user name their owner, as in
// "User 1, Theme: DefaultLight".
void ListFacts(Console& console, Arguments) {
    ProductFacts facts;
    Require(OfProduct<IProductFactsProvider>(console.host)->GetProductFacts(facts));
    const auto list = [&](const std::string& whose, const auto& some) {
        for (const ProductFact& fact : some)
            console.Say(whose + std::string(fact.Name) + ": " + std::string(fact.Value));
    };
    list("", facts.CommonFacts);
    for (const ProductPerUserFacts& user : facts.PerUserFacts)
        list("User " + std::to_string(user.SystemUserId) + ", ", user.Facts);
}

// Remembers whether the user interface has shown a survey.
class ShownSurvey final : public tuva::Implements<IUINotificationPopEvents> {
public:
    // Notifications of other types leave the flag alone. It is atomic, so setting it here and
    // taking it in a command need no lock.
    tuva::result_t OnNotificationPopped(const UINotification& notification, UiSessionId) override {
        if (notification.data.As<SurveyMessageBox>()) isShown_ = true;
        return tuva::sOk;
    }
    // Reads and clears in one step, so one shown survey allows one answer. A second "survey done"
    // is refused until a survey pops up again.
    bool Take() { return isShown_.exchange(false); }

private:
    std::atomic<bool> isShown_ = false;
};

void AnswerSurvey(Console& console, Arguments arguments) {
    const auto survey = OfProduct<IUserSurvey>(console.host);
    // The flag is taken before the answer is sent, so it is used up even if the product then
    // returns an error.
    Require(console.Get<ShownSurvey>().Take(), "no survey is open");
    Require(arguments[0] == "done" ? survey->OnSurveyCompleted() : survey->OnSurveyDeclined());
}

constexpr Command kCommands[] = {
    {"facts", "", "List the facts that the product reports to the vendor", ListFacts},
    {"survey", "done|decline", "Complete or decline the open survey", AnswerSurvey,
     "The vendor's server offers surveys. The product shows one after five successful connections in a row."},
};

// `text` is a plain function pointer, so the lambdas passed for it can't capture anything. Callers
// name Promotion explicitly, because it can't be deduced from a lambda. The answer handler is
// empty: it leaves the promotion as it is, whatever words it gets.
template <class Promotion>
void DescribePromotion(Console& console, std::string (*text)(const Promotion&)) {
    console.Get<QuestionWindow>().Describe<Promotion>(text, [](Promotion&, Arguments) {});
}

void DescribeAll(Console& console) {
    // The return type is spelled out because the conversion to a function pointer needs an exact
    // match; a bare literal would make the lambda return const char*.
    DescribePromotion<IpProtectionPromotion>(console, [](const auto&) -> std::string {
        return "IpProtection: connect the VPN to hide your address.";
    });
    DescribePromotion<OtherDevicesPromotion>(console, [](const auto&) -> std::string {
        return "OtherDevicesInstallation: install the product on your other devices, too.";
    });
    Balloons& balloons = console.Get<Balloons>();
    // For a `value` of 77, the balloon reads "device 77 joined your account".
    balloons.Describe<NewDeviceInAccountParams>(
        [](const auto& device) { return "device " + std::to_string(device.value) + " joined your account"; });
    balloons.Describe<NotificationSettingsResetParams>(
        [](const auto&) { return "all notifications are shown again"; });
    balloons.Describe<SwitchedZephSegmentParams>([](const auto& segment) { return segment.name; });
    // Only supplies the text of the survey. That it was shown is noted separately by ShownSurvey,
    // which "survey" depends on.
    balloons.Describe<SurveyMessageBox>([](const auto& survey) { return survey.text; });
}

}  // namespace

// Ties the feature to the host; the functions above are in an unnamed namespace and are reached
// through this table. `extern` is needed because a const at namespace scope has internal linkage
// by default.
extern const Package kPackage{
    .variables = kVariables,
    .subject = "Promotions",
    .commands = kCommands,
    .openConsole = DescribeAll,
    .listen =
        [](Console& console) {
            const auto source =
                tuva::Get<tuva::ISubscriptionTo<IUINotificationPopEvents>>(*console.host.locator);
            // Has to subscribe the same object that AnswerSurvey asks, so both get it from the
            // console. Without the subscription, "survey" would always say that no survey is open.
            tuva::Check(source->Subscribe(&console.Get<ShownSurvey>()));
        },
};

}  // namespace host::promotions
