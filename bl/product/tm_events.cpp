// Turns the task manager's calls and messages into events.
#include "bl/core/tm_events.h"

#include "alert_session.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/message_dispatcher.h"
#include "bl/notifications/settings_by_ui.h"
#include "ostrel/records/request.h"
#include "ostrel/text_writer.h"
#include "sleeping_mode.h"
#include "tuva/host/service_settings.h"

namespace bl::product {
namespace {

using namespace product_platform;
using ost::ActionId;
using ost::error_t;
using tuva::result_t;

// The only legacy request that is announced with IAlertShowingEvent.
constexpr ActionId kShowGuiRequest{0x13030B};

// The texts serve only the trace lines of AskTaskAction. An id that isn't listed gives UNKNOWN and
// is then answered there with eNotHandled, so a new action needs a case in both switches.
const char* NameOf(ActionId action) {
    switch (action) {
        case ActionId::ScheduledStart:
            return "PREPROCESS_SHEDULED_EVENT";
        case ActionId::StartTask:
            return "PREPROCESS_START_TASK";
        case ActionId::RestartTask:
            return "PREPROCESS_RESTART_TASK";
        case ActionId::SleepingMode:
            return "PREPROCESS_SLEEPING_MODE";
        case ActionId::ContinueTask:
            return "PREPROCESS_CONTINUE_TASK";
        case ActionId::StartService:
            return "PREPROCESS_START_SERVICE";
    }
    return "UNKNOWN";
}

// Has no fields of its own: what a call needs comes in its arguments or is fetched on the spot.
// Notifications go out through Fire. Questions go through FirstAnswer, AnyYes or AllYes, which
// differ in how they join several answers and in what they return when there is no hub.
class TmEvents final
    : public Logic<
          TmEvents, Requires<ISettingsChangedByUiEmulator, pp::IUiSessionsProvider>, Serves<ITmCallbacks>,
          Publishes<ITmEvents, ITmAlertCallbacks>,
          Listens<tuva::ISettingsChangedEvent, tuva::IServiceSettingsEvents>,
          Fires<ITmServiceRequestEvent, ILegacyAskActionEvent, IAlertDefaultActionChangeEvent,
                IAlertShowDecisionEvent, IAlertDefaultActionEvent, IAlertAppearanceEvent, IAlertShowingEvent,
                IAlertShownToGuiEvent, ITaskStartingEvent, ITaskStartDecidedEvent, IScheduledStartEvent,
                IScheduledStartDecidedEvent, ICustomizeSettingsEvent, ICustomizeNamedSettingsEvent,
                ICustomizeProfileEvent, IFilterTaskMessageEvent, ICustomizeServiceSettingsEvent,
                IServiceSettingsNotificationEvent, ISettingsChangedRelayEvent, ITaskStateChangedEvent,
                ITaskFinishedOrBasesUpdatedEvent, IProfileMessage1002Event, IProfileMessage1003Event,
                IProfileModifiedEvent, IProfileSettingsChangedEvent, IProfileMessage1009Event>> {
public:
    static constexpr tuva::ClassId kClassId{0x3C33001C};
    static constexpr char kName[] = "TmEvents";

    explicit TmEvents(Context context);

    // ITmCallbacks
    error_t CustomizeSettings(std::string_view profile, ost::Serializable& settings, std::int32_t level,
                              ost::CustomizeReason reason, void* extra) override;
    error_t QueryService(std::uint32_t, std::uint32_t, std::string_view service, void** out) override {
        // An error other than eNotHandled is an answer as well and ends the question. Nothing is
        // written to out here, that is left to the subscribers.
        return FirstAnswer(&ITmServiceRequestEvent::OnServiceRequest, service, out);
    }
    error_t AskAction(const ost::cProfile* task, ActionId action, ost::Serializable* information,
                      ost::GuiId* gui, std::uint32_t* waitForGui) override;
    error_t FilterTaskMessage(std::uintptr_t a1, std::uintptr_t a2, std::uintptr_t a3, std::uintptr_t a4,
                              std::uintptr_t a5) override {
        TUVA_TRACE(tracer(), 700) << "FilterTaskMessage: entered";
        // Subscribers are only told: whatever they do, the caller gets eUnspecifiedError.
        Fire(&IFilterTaskMessageEvent::OnFilterTaskMessage, a1, a2, a3, a4, a5);
        return ost::eUnspecifiedError;
    }

    // ITmEvents
    result_t OnTaskStarting(const ost::cProfileBase& task, const ost::cTaskStartInfo* start) override;
    result_t OnScheduledStart(const ost::cProfileBase& task, const ost::cTaskStartInfo* start) override;

    // ITmAlertCallbacks
    result_t AskAction(ost::Serializable& alert, ActionId action, ost::GuiId* gui,
                       std::uint32_t* waitForGui) override;

    // Events of the host's settings
    result_t OnSettingsChanged(tuva::ClassId service, std::uint32_t,
                               const tuva::any_struct_t& settings) override {
        Fire(&ISettingsChangedRelayEvent::OnSettingsChanged, service, settings);
        return tuva::sOk;
    }
    result_t OnServiceSettingsChanged(std::u16string_view) override { return tuva::eNotImplemented; }
    result_t OnServiceStarted(std::u16string_view) override { return tuva::sOk; }
    result_t OnServiceStopped(std::u16string_view) override { return tuva::sOk; }
    result_t OnServiceSettingsNotification(std::uint32_t a, std::uint32_t b) override {
        Fire(&IServiceSettingsNotificationEvent::OnServiceSettingsNotification, a, b);
        return tuva::sOk;
    }
    result_t CustomizeServiceSettings(std::u16string_view service, tuva::any_struct_t& settings) override;

private:
    // --- Combining answers of several subscribers. After the stop, there may be no hub.
    template <class E, class... Parameters, class... Arguments>
    error_t FirstAnswer(error_t (E::*question)(Parameters...), Arguments&&... arguments) {
        // eNotHandled means that a subscriber has nothing to say, so it is passed over, while an
        // error counts as an answer. Of eNotHandled, eInvalidArgument and sOk the result is
        // eInvalidArgument. When nobody answers, the result is eNotHandled; without a hub it is
        // eUnexpected.
        const auto answers = [](error_t answer) { return answer != ost::eNotHandled; };
        EventsHub<E>* const hub = Hub<E>();
        // The arguments are passed as lvalues and not forwarded, because several subscribers get
        // the same ones and a value moved into the first would be gone for the next.
        return hub ? hub->FirstAnswer(answers, question, arguments...).value_or(ost::eNotHandled)
                   : ost::eUnexpected;
    }
    // True when at least one subscriber says true. The hub returns an optional, and what counts is
    // whether it holds an answer, not the answer itself. With no subscribers or no hub the result
    // is false.
    template <class E, class... Parameters, class... Arguments>
    bool AnyYes(bool (E::*question)(Parameters...), Arguments&&... arguments) {
        EventsHub<E>* const hub = Hub<E>();
        return hub && hub->FirstAnswer(std::identity(), question, arguments...);
    }
    // Looks for a false answer, and finding one makes the result false: true, false, true gives
    // false, and no subscribers at all gives true. Without a hub the result is false, so after the
    // stop nothing is agreed to.
    template <class E, class... Parameters, class... Arguments>
    bool AllYes(bool (E::*question)(Parameters...), Arguments&&... arguments) {
        EventsHub<E>* const hub = Hub<E>();
        return hub && !hub->FirstAnswer(std::logical_not(), question, arguments...);
    }

    error_t AskTaskAction(const ost::cProfile& task, ActionId action, ost::Serializable* information);
    error_t CheckSleepingMode(ost::Serializable* information);
    void ShowAlert(ost::Serializable& alert, ost::Serializable& received, ActionId action, ost::GuiId* gui,
                   std::uint32_t* waitForGui);
    void TellSettingsChangedByUi(std::string_view profile, const ost::Serializable& settings,
                                 std::int32_t level);
    void OnProfileMessage(const ost::Message& message);
};

TmEvents::TmEvents(Context context) : Logic(std::move(context)) {
    tuva::Check(Subscribe<tuva::IServiceSettingsEvents>());
    tuva::Check(Subscribe<tuva::ISettingsChangedEvent>());
    // The handler captures a plain this, so a weak reference to the object is registered along
    // with it. It returns sOk for each message, whatever OnProfileMessage makes of it.
    AddConnection(this->context().dispatcher->RegisterHandler(
        MessageDispatcher::Mode::Listening, MessageDispatcher::Target::TaskManager,
        ost::MessageClass::Profiles,
        [this](const ost::Message& message) {
            OnProfileMessage(message);
            return ost::sOk;
        },
        GetWeakSelf()));
}

// --- Tasks --------------------------------------------------------------------------------------------

error_t TmEvents::AskTaskAction(const ost::cProfile& task, ActionId action, ost::Serializable* information) {
    TUVA_TRACE(tracer(), 700) << NameOf(action) << " for " << task.name << " received";
    // Not checked here: when information isn't a cTaskStartInfo, the subscribers of both start
    // events get a null start and have to allow for it.
    const auto* const start = ost::Cast<ost::cTaskStartInfo>(information);
    // Stays sOk for restart, continue and service start, which are allowed without asking anyone.
    error_t answer = ost::sOk;
    switch (action) {
        case ActionId::ScheduledStart:
            // The subscribers' side speaks result_t and the task manager error_t, so the decision
            // is converted before it goes back.
            answer = ost_tuva::TuvaResultToOstrelError(OnScheduledStart(task, start));
            break;
        case ActionId::StartTask:
            answer = ost_tuva::TuvaResultToOstrelError(OnTaskStarting(task, start));
            break;
        case ActionId::SleepingMode:
            answer = CheckSleepingMode(information);
            break;
        case ActionId::RestartTask:
        case ActionId::ContinueTask:
        case ActionId::StartService:
            break;
        default:
            TUVA_TRACE(tracer(), 300) << "Unknown TM action";
            return ost::eNotHandled;
    }
    TUVA_TRACE(tracer(), 700) << NameOf(action) << " returned result: " << tuva::Result(Code(answer));
    return answer;
}

// The first failure becomes the decision: after sOk and eNotReady it is eNotReady. If nobody
// refuses it is sOk. Without a hub the initial eUnexpected stays, so a task isn't allowed to start
// after the stop. AskTaskAction and users of ITmEvents both come through here.
result_t TmEvents::OnTaskStarting(const ost::cProfileBase& task, const ost::cTaskStartInfo* start) {
    result_t decision = tuva::eUnexpected;
    if (auto* const hub = Hub<ITaskStartingEvent>()) {
        const auto refuses = [](result_t answer) { return tuva::Failed(answer); };
        decision =
            hub->FirstAnswer(refuses, &ITaskStartingEvent::OnTaskStarting, task, start).value_or(tuva::sOk);
    }
    // Fired for a refusal too, and only once the answers are joined, so the subscribers learn the
    // final decision and can't change it any more.
    Fire(&ITaskStartDecidedEvent::OnTaskStartDecided, task, start, decision);
    return decision;
}

// One subscriber that says false is enough to cancel the start. AllYes is also false without a
// hub, so scheduled starts are cancelled after the stop. The decided event carries the outcome in
// both cases and comes before the return.
result_t TmEvents::OnScheduledStart(const ost::cProfileBase& task, const ost::cTaskStartInfo* start) {
    const bool allowed = AllYes(&IScheduledStartEvent::OnScheduledStart, task, start);
    Fire(&IScheduledStartDecidedEvent::OnScheduledStartDecided, task, start, allowed);
    if (allowed) return tuva::sOk;
    TUVA_TRACE(tracer(), 700) << "Task type " << task.type << ", name " << task.name << " cancelled by BL";
    return tuva::eOperationCancelled;
}

// The information must be a cSleepingModeInfo, anything else is eInvalidArgument. The request is
// handed on as a mutable object to the search for running applications, whose result is the
// answer.
error_t TmEvents::CheckSleepingMode(ost::Serializable* information) {
    auto* const request = ost::Cast<ost::cSleepingModeInfo>(information);
    if (!request) return ost::eInvalidArgument;
    // Looked up at each request and not named in Requires, so a provider that can't be had costs
    // only this answer, which is then eNotReady.
    tuva::InterfacePtr<tuva::app_ctrl::IProcessProvider> processes;
    if (const result_t result = tuva::GetInterfaceNoThrow(*context().locator, processes);
        tuva::Failed(result)) {
        TUVA_TRACE(tracer(), 300) << "Failed to get process monitor, err = " << result;
        return ost::eNotReady;
    }
    return FindRunningApplications(*processes, *request);
}

void TmEvents::OnProfileMessage(const ost::Message& message) {
    const auto* const profile = ost::Cast<ost::cProfileBase>(message.record());
    // A message whose record isn't a profile is dropped, since each event below hands out a
    // profile reference.
    if (!profile) return;
    switch (message.id) {
        case ost::kProfileStateChanged:
            Fire(&ITaskStateChangedEvent::OnTaskStateChanged, *profile);
            // A finished task gives two events for one message, the state change first.
            // Subscribers to both may rely on that order.
            if (HasFinished(*profile))
                Fire(&ITaskFinishedOrBasesUpdatedEvent::OnTaskFinishedOrBasesUpdated, *profile);
            return;
        case ost::kProfileCreated:
            return Fire(&IProfileMessage1002Event::OnProfileMessage1002, *profile);
        case ost::kProfileDeleted:
            return Fire(&IProfileMessage1003Event::OnProfileMessage1003, *profile);
        case ost::kProfileModified:
            return Fire(&IProfileModifiedEvent::OnProfileModified, *profile);
        case ost::kProfileSettingsChanged:
            return Fire(&IProfileSettingsChangedEvent::OnProfileSettingsChanged, *profile);
        case ost::kProfileMessage1009:
            return Fire(&IProfileMessage1009Event::OnProfileMessage1009, *profile);
        default:
            return;
    }
}

// --- Settings -----------------------------------------------------------------------------------------

error_t TmEvents::CustomizeSettings(std::string_view profile, ost::Serializable& settings, std::int32_t level,
                                    ost::CustomizeReason reason, void* extra) {
    // A level other than 0 needs a profile name. An empty name with level 0 is accepted and goes
    // on to the subscribers.
    if (profile.empty() && level != 0) return ost::eInvalidArgument;
    switch (reason) {
        case ost::CustomizeReason::Named:
            // These subscribers get neither the level nor the extra pointer, only the name and the
            // settings to change.
            Fire(&ICustomizeNamedSettingsEvent::OnCustomizeNamedSettings, profile, settings);
            break;
        case ost::CustomizeReason::Profile: {
            // For this reason the settings must be a whole profile. The cast gives a typed view of
            // the caller's object and no copy, so changes by subscribers reach the caller.
            auto* const whole = ost::Cast<ost::cProfileBase>(&settings);
            if (!whole) {
                std::ignore = tuva::TraceFailure(tracer(), tuva::eInvalidArgument,
                                                 "settings->isBasedOn(cProfileBase::eIID)");
                return ost::eInvalidArgument;
            }
            Fire(&ICustomizeProfileEvent::OnCustomizeProfile, *whole);
            break;
        }
        default:
            // Takes all the other reasons. The subscribers come first, so for a settings change
            // the emulator is then given the settings as they have left them. A change without a
            // profile name isn't told to it, because the old settings are looked up by name.
            Fire(&ICustomizeSettingsEvent::OnCustomizeSettings, profile, settings, level, reason, extra);
            if (reason == ost::CustomizeReason::SettingsChange && !profile.empty())
                TellSettingsChangedByUi(profile, settings, level);
    }
    // A failure while telling the emulator doesn't get here, so it can't make the customization
    // fail.
    return ost::sOk;
}

void TmEvents::TellSettingsChangedByUi(std::string_view name, const ost::Serializable& newCfg,
                                       std::int32_t newLevel) {
    // The old settings are read from the task manager for comparison with the new ones. If it
    // can't give them, the change isn't told at all.
    ost::cCfg oldCfg;
    if (Failed(context().container->GetTaskManager()->GetProfileInfo(name, oldCfg))) return;
    // A string_view needn't end with a zero, and the callee takes a C string, hence the copy. It
    // has to outlive the call below.
    const std::string profile(name);
    std::ignore = TUVA_TRY(tracer(), Get<ISettingsChangedByUiEmulator>().OnSettingsChangedByUi(
                                         profile.c_str(), oldCfg, newCfg, newLevel));
}

// The dot belongs to the prefix: a service named bl.Tasks is passed over, while one named blocker
// would be announced. The result is sOk either way.
result_t TmEvents::CustomizeServiceSettings(std::u16string_view service, tuva::any_struct_t& settings) {
    // The product's own services and the host's resolver need no customization.
    if (!service.starts_with(u"bl.") && service != u"dns_client.HostResolver")
        Fire(&ICustomizeServiceSettingsEvent::OnCustomizeServiceSettings, service, settings);
    return tuva::sOk;
}

// --- Questions to the user ----------------------------------------------------------------------------

error_t TmEvents::AskAction(const ost::cProfile* task, ActionId action, ost::Serializable* information,
                            ost::GuiId* gui, std::uint32_t* waitForGui) {
    // A task means a decision about that task. The two GUI outputs are then neither used nor
    // written.
    if (task) return AskTaskAction(*task, action, information);
    const auto id = static_cast<std::uint32_t>(action);
    TUVA_TRACE(tracer(), 700) << "AskAction: received action id " << id;
    // Legacy subscribers are asked before anything else and may get a null information. Any answer
    // but eNotHandled is final, even an error. After the stop FirstAnswer gives eUnexpected, so
    // the alert path below isn't reached.
    const error_t answer = FirstAnswer(&ILegacyAskActionEvent::OnAskAction, action, information);
    if (answer != ost::eNotHandled) {
        TUVA_TRACE(tracer(), 700) << "AskAction: legacy BL service returns error: "
                                  << tuva::Result(Code(answer));
        return answer;
    }
    // From here on information is dereferenced, so a null has to leave here.
    if (!information) {
        TUVA_TRACE(tracer(), 300) << "AskAction: alert without action info";
        return ost::eNotHandled;
    }

    // A user question and the two item requests go the legacy GUI way at the end. Everything else
    // is an alert, which can be decided without the user.
    const bool isQuestion = ost::Cast<ost::UserQuestion>(information);
    if (!isQuestion && !ost::Cast<ost::ItemRequest>(information) &&
        !ost::Cast<ost::ItemPairRequest>(information)) {
        // Passing a reference instead of a task pointer selects the ITmAlertCallbacks overload.
        const result_t decision = AskAction(*information, action, gui, waitForGui);
        // Done after the alert call, because subscribers may have set the GUI themselves by then.
        // Only a value that still is kChooseGui is replaced with a session.
        if (gui && *gui == ost::kChooseGui)
            *gui = ChooseAlertSession(Get<pp::IUiSessionsProvider>(), tracer());
        // Only kAlertDecided tells the task manager that the matter is settled. An sOk for a shown
        // alert and an error for a wrapper without an alert both become eNotHandled.
        return decision == kAlertDecided ? ost::sDecided : ost::eNotHandled;
    }

    TUVA_TRACE(tracer(), 700) << "AskAction: legacy GUI action, actionId is " << id << ", actionInfo is "
                              << ost::SerializableToString(information) << ", guiId is " << (gui ? "not" : "")
                              << " null";
    if (isQuestion && action == kShowGuiRequest)
        Fire(&IAlertShowingEvent::OnAlertShowing, *information, action);
    // Nothing is decided for these requests: subscribers hear of the GUI, if there is one, and the
    // result stays eNotHandled.
    if (gui) Fire(&IAlertShownToGuiEvent::OnAlertShownToGui, *information, gui);
    return ost::eNotHandled;
}

result_t TmEvents::AskAction(ost::Serializable& received, ActionId action, ost::GuiId* gui,
                             std::uint32_t* waitForGui) {
    const auto id = static_cast<std::uint32_t>(action);
    TUVA_TRACE(tracer(), 700) << "AskAction: alert, actionId is " << id << ", actionInfo is "
                              << ost::SerializableToString(&received);
    // For a cancelable request the nested alert is what subscribers decide on, but the wrapper is
    // kept in received, because ShowAlert hands that one to the GUI event. The wrapper still owns
    // the nested object, so alert is valid only as long as received is.
    ost::Serializable* alert = &received;
    if (const auto* const cancelable = ost::Cast<ost::cCancelableAskAction>(&received)) {
        alert = cancelable->nestedAskAction.get();
        if (!alert) return tuva::eInvalidArgument;
        TUVA_TRACE(tracer(), 700) << "cCancelableAskAction nestedAskAction iid: "
                                  << static_cast<std::uint32_t>(alert->GetTypeId());
    }

    // Asked before the two questions below, so that a changed default action is already in the
    // alert when they see it. The answer itself only controls the trace line.
    if (AnyYes(&IAlertDefaultActionChangeEvent::OnChangeDefaultAction, action, *alert)) {
        if (const auto* const changed = ost::Cast<ost::cAskAction>(alert)) {
            TUVA_TRACE(tracer(), 700)
                << "Default action for actionId - " << id << " is changed on " << changed->defaultAction;
        }
    }
    // One refusal hides the alert, but only if somebody then takes the default action. In that
    // case the result is kAlertDecided, which the other AskAction turns into sDecided. If nobody
    // does, the alert is shown in spite of the refusal, so that it doesn't stay without an answer.
    if (!AllYes(&IAlertShowDecisionEvent::OnDecideToShow, action, *alert)) {
        TUVA_TRACE(tracer(), 700) << "Alert will not be shown, looking for default action";
        if (AnyYes(&IAlertDefaultActionEvent::OnTakeDefaultAction, action, *alert)) return kAlertDecided;
        TUVA_TRACE(tracer(), 300) << "Unknown alert, no answer was set, lets show it";
    }
    ShowAlert(*alert, received, action, gui, waitForGui);
    return tuva::sOk;
}

// The order matters: subscribers first adjust the appearance, the GUI and the wait flag, and only
// then is the alert announced. The announcement gets the alert itself, while the GUI event gets
// the object as received, which may be the cancelable wrapper.
void TmEvents::ShowAlert(ost::Serializable& alert, ost::Serializable& received, ActionId action,
                         ost::GuiId* gui, std::uint32_t* waitForGui) {
    TUVA_TRACE(tracer(), 700) << "Alert will be shown, adjusting appearance";
    // Stays false unless a subscriber to the appearance event changes it.
    bool wait = false;
    Fire(&IAlertAppearanceEvent::OnAdjustAppearance, alert, action, gui, wait);
    Fire(&IAlertShowingEvent::OnAlertShowing, alert, action);
    if (gui) {
        Fire(&IAlertShownToGuiEvent::OnAlertShownToGui, received, gui);
        // This can still be kChooseGui, as the session is picked only after the return to the task
        // manager's AskAction.
        TUVA_TRACE(tracer(), 700) << "Alert will be shown to gui " << *gui;
    }
    // Both outputs are optional, and either one may be null without the other.
    if (waitForGui) {
        *waitForGui = wait;
        TUVA_TRACE(tracer(), 700) << "Alert should wait for GUI: " << (wait ? "yes" : "no");
    }
}

}  // namespace

// A const object at namespace scope is local to its source file by default; extern makes the
// record visible to the linker under its name.
extern const LogicRegistryRecord kTmEvents = LogicRegistryRecord::Of<TmEvents>();

}  // namespace bl::product
