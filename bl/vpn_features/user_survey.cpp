// Offers one of the vendor's surveys after several successful connections, and stores whether the user
// completed or declined it.
#include "bl/vpn_features/user_survey.h"

#include <algorithm>
#include <atomic>

#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/ipm/ipm_service.h"
#include "bl/notifications/ui_notification_queue.h"
#include "bl/vpn/vpn_connection.h"
#include "tuva/expect.h"
#include "tuva/host/power.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using ipm::IIpmService;
using ipm::license_notification::LicenseNotification;
using ipm::license_notification::MessageBoxSettings;
using tuva::DateTime;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::string8_t;
using State = ConnectionState;
using Reason = ConnectionStateReason;

constexpr std::uint32_t kEndingsBeforeOffer = 5;
// Limits the silence if the user never answers. It is stored, so it also holds after a restart,
// which forgets that a survey is on screen.
constexpr std::chrono::hours kWhileShown{6};
constexpr std::chrono::days kAfterCompletion{120};
// Indexed by the number of earlier declines: the first decline waits 3 days, the third 6, the
// fifth 120. A sixth is past the end of the table and closes the survey.
constexpr std::chrono::days kAfterDeclines[] = {std::chrono::days(3), std::chrono::days(3),
                                                std::chrono::days(6), std::chrono::days(12),
                                                std::chrono::days(120)};

// Counts as a successful ending, but doesn't lead to an offer by itself. The count can therefore
// grow beyond the limit until an ending with `ClientRequest` follows.
constexpr Reason kUnnamedRequest{1};

struct Survey {
    InterfacePtr<ipm::IContent> content;
    string8_t id;  // empty if it can't be read
};

// Takes seconds, to which the hours and days above convert without loss, and adds them to the
// current time in ticks.
DateTime After(std::chrono::seconds delay) {
    return DateTime(DateTime::Now().ticks() + delay.count() * DateTime::kPerSecond);
}

class UserSurvey final
    : public Logic<UserSurvey, Requires<IUINotificationQueue, IIpmService>, Publishes<IUserSurvey>,
                   Follows<IVpnConnectionEvents, tuva::ISystemPowerEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0xC756B254};
    static constexpr char kName[] = "UserSurvey";

    using Logic::Logic;

    // Reacts only to changes into a disconnected state. The count is updated first, then the same
    // ending decides whether to offer a survey.
    result_t OnConnectionStateChanged(State before, const ConnectionInfo& now) override {
        return Guarded([&] {
            if (!IsDisconnected(now.state)) return;
            // Takes the flag and clears it in one step, so that a wake-up explains only the first
            // disconnection after it. Other state changes return earlier and leave the flag set.
            const bool byWakeUp = wokenUp_.exchange(false);
            const std::uint32_t endings = CountEnding(before, now.stateReason, byWakeUp);
            // The count alone isn't enough, because endings by a wake-up or a network error keep
            // it unchanged and could find it at the limit already. With 4 stored, a user's
            // disconnection makes it 5 and leads to an offer, while a network error leaves it at
            // 4.
            const bool isEnough = endings >= kEndingsBeforeOffer && !byWakeUp && IsConnected(before) &&
                                  now.stateReason == Reason::ClientRequest;
            // Starts again from zero before the offer is tried. If `Offer` then finds a pause or
            // no survey, five more endings are needed.
            endingsInRow_ = isEnough ? 0 : endings;
            TUVA_TRACE(tracer(), 700) << "SuccessfulVpnEndingsInRow: " << endingsInRow_.Get();
            if (!isEnough) return;
            TUVA_TRACE(tracer(), 700) << "OnConnectionStateChanged: try to notify UI";
            Offer();
        });
    }

    result_t OnSystemSuspending() override { return tuva::sFalse; }
    result_t OnSystemWakedUp() override {
        wokenUp_ = true;
        return tuva::sOk;
    }
    result_t OnSystemShutdown() override { return tuva::sFalse; }

    // The answer carries no ID, so it is taken to be for the survey in `incompleteId_`.
    result_t OnSurveyCompleted() override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            TUVA_TRACE(tracer(), 700) << "Survey completed";
            isOnScreen_ = false;
            CloseIncomplete();
            nextTime_ = After(kAfterCompletion);
        });
    }

    // A declined survey stays the incomplete one and is offered again after the delay, until the
    // table of delays is used up. With `declines_` at 0 the delay is 3 days and the count becomes
    // 1. With 5, the survey is closed, the delay is 120 days and the count returns to 0 for the
    // next survey.
    result_t OnSurveyDeclined() override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            isOnScreen_ = false;
            const std::uint32_t before = declines_;
            const bool isLast = before >= std::size(kAfterDeclines);
            const std::chrono::days delay = isLast ? kAfterCompletion : kAfterDeclines[before];
            if (isLast) CloseIncomplete();
            declines_ = isLast ? 0 : before + 1;
            TUVA_TRACE(tracer(), 700)
                << "Survey declined " << declines_.Get() << " times, nextDelay = " << delay.count();
            nextTime_ = After(delay);
        });
    }

private:
    // Returns the new number of successful connections in a row.
    std::uint32_t CountEnding(State before, Reason reason, bool byWakeUp) {
        const std::uint32_t endings = endingsInRow_;
        if (byWakeUp) {
            TUVA_TRACE(tracer(), 700) << "Successfully disconnect due to system waked up";
            return endings;
        }
        // A connection that was being restored neither adds to the row nor breaks it, whatever the
        // reason. This must come before the next check, which would reset the count if this state
        // isn't a connected one.
        if (before == State::Reconnecting) return endings;
        if (!IsConnected(before)) {
            TUVA_TRACE(tracer(), 700) << "Unexpected disconnect, reset SuccessfulVpnEndingsInRow";
            return 0;
        }
        if (reason == Reason::ClientRequest || reason == kUnnamedRequest) return endings + 1;
        if (reason == Reason::NetworkError) return endings;
        TUVA_TRACE(tracer(), 700) << "Unexpected disconnect reason, reset SuccessfulVpnEndingsInRow";
        return 0;
    }

    // Holds the lock until the survey is stored, or an answer could arrive first.
    void Offer() {
        if (IsStopping()) {
            TUVA_TRACE(tracer(), 700) << "Product is stopping, survey doesn't started";
            return;
        }
        std::scoped_lock lock(generalLock_);
        if (isOnScreen_) {
            TUVA_TRACE(tracer(), 700) << "Another survey in progress";
            return;
        }
        if (IsPause()) return;

        const std::vector<Survey> surveys = FindActualSurveys();
        if (surveys.empty()) {
            TUVA_TRACE(tracer(), 700) << "No survey IPM content";
            return;
        }
        // Prefers the survey that was offered before but not closed, so that the count of declines
        // goes on for the same survey. If it has vanished from the content, the first remaining
        // one takes its place.
        const string8_t incomplete = incompleteId_;
        const auto known = std::ranges::find_if(
            surveys, [&](const Survey& one) { return tuva::text::EqualsIgnoreCase(one.id, incomplete); });
        const Survey& survey = incomplete.empty() || known == surveys.end() ? surveys.front() : *known;

        SurveyMessageBox messageBox;
        if (!Read(*survey.content, messageBox)) {
            TUVA_TRACE(tracer(), 500) << "No survey data";
            return;
        }
        TUVA_TRACE(tracer(), 700) << "Found survey data, notify UI";
        Get<IUINotificationQueue>().PushOrReplace(tuva::any_struct_t(messageBox), survey.content.get(), "",
                                                  UiSessionId::Any);
        // Set only after the queue has been given the message. The early returns above change
        // neither the flag nor the stored ID, so a later offer can try again.
        isOnScreen_ = true;
        nextTime_ = After(kWhileShown);
        incompleteId_ = survey.id;
    }

    // Can write `nextTime_`, so the caller must hold the lock. An invalid time means that no pause
    // was ever set.
    bool IsPause() {
        const DateTime next = nextTime_, latest = After(kAfterCompletion);
        if (!next.IsValid() || next <= DateTime::Now()) return false;
        // No pause is longer than 120 days, so a later time can't be right. If it lies 400 days
        // ahead, it is cut to 120 days from now, and the pause goes on.
        if (next > latest) nextTime_ = latest;  // the clock was ahead when the pause began
        return true;
    }

    // Returns the surveys that aren't in the completed list.
    std::vector<Survey> FindActualSurveys() {
        // Stays null if the service fails. The count then stays 0 and the result is an empty list,
        // the same as for no content.
        InterfacePtr<ipm::IContentArray> contents;
        std::ignore = TUVA_TRY(tracer(), Get<IIpmService>().GetCustomizableContent(
                                             LicenseNotification::kSerId, nullptr, contents));
        std::uint32_t count = 0;
        if (contents) std::ignore = TUVA_TRY(tracer(), contents->GetCount(count));

        // An empty list splits into one empty ID, which matches surveys without a readable ID.
        const string8_t list = completedIds_;
        // The parts are views into `list`, so this local copy must live as long as they are used.
        const std::vector<std::string_view> completed = tuva::text::Split(list, ";");
        std::vector<Survey> surveys;
        for (std::uint32_t index = 0; index < count; ++index) {
            Survey survey;
            if (Failed(TUVA_TRY(tracer(), contents->GetItem(index, survey.content))) ||
                !tuva::Expect(tracer(), survey.content != nullptr, "content"))
                continue;
            // An unreadable ID isn't an error here: the survey goes on with an empty one.
            if (tuva::Guid id; Succeeded(survey.content->GetId(id))) survey.id = tuva::FormatGuid(id);
            if (std::ranges::none_of(completed, [&](std::string_view one) {
                    return tuva::text::EqualsIgnoreCase(one, survey.id);
                }))
                surveys.push_back(std::move(survey));
        }
        TUVA_TRACE(tracer(), 700) << "Actual survey content list size: " << surveys.size();
        return surveys;
    }

    // The vendor's content can have any type.
    bool Read(ipm::IContent& content, SurveyMessageBox& messageBox) {
        tuva::any_struct_t anyContent;
        if (Failed(TUVA_TRY(tracer(), content.GetContent(anyContent)))) return false;
        const auto& messageBoxSettings = tuva::Cast<LicenseNotification>(anyContent).messageBoxSettings;
        const auto* const settings = messageBoxSettings.As<MessageBoxSettings>();
        if (!tuva::Expect(tracer(), settings != nullptr, "messageBoxSettings.IsValid()")) return false;
        // Copies only the base part that the content describes. The fields that `SurveyMessageBox`
        // adds keep their initial values.
        static_cast<MessageBoxSettings&>(messageBox) = *settings;
        return true;
    }

    // Moves the current ID to the completed list, so that `FindActualSurveys` leaves it out from
    // now on. The caller must hold the lock. The list "A" with the incomplete ID "B" becomes
    // "A;B", and the ID must be read before it is cleared.
    void CloseIncomplete() {
        string8_t list = completedIds_;
        if (!list.empty() && !list.ends_with(';')) list += ';';
        completedIds_ = list + incompleteId_.Get();
        incompleteId_ = "";
    }

    // Used only while a connection change is handled, and not covered by the lock.
    PersistentParam<std::uint32_t> endingsInRow_{*this, "SuccessfulVpnEndingsCountInRow"};
    // Atomic, because the power event sets it and the connection event clears it, both without the
    // lock.
    std::atomic<bool> wokenUp_ = false;

    // Guarded by `generalLock_`:
    PersistentParam<std::uint32_t> declines_{*this, "SurveyDeclineCount"};
    PersistentParam<DateTime> nextTime_{*this, "NextSurveyTime", DateTime::Invalid()};
    PersistentParam<string8_t> incompleteId_{*this, "IncompleteSurveyId"};
    PersistentParam<string8_t> completedIds_{*this, "CompletedSurveyList"};
    // Not stored: after a restart nothing is on screen, and only `nextTime_` still holds back the
    // next offer.
    bool isOnScreen_ = false;
};

}  // namespace

extern const LogicRegistryRecord kUserSurvey = LogicRegistryRecord::Of<UserSurvey>();

}  // namespace bl::vpn_features
