/*
 * Prints the balloons and notifications that are queued for a user interface session as console
 * lines. Opening a view subscribes it to its queue and shows what already waits there; later
 * events make it fetch more or report removals. Each view remembers the tags it has shown, and one
 * mutex guards them and the order of the output. The pointer returned to the caller holds the
 * subscription, which ends with its last copy. The commands at the end queue test balloons and
 * start silent mode.
 */
#include "host/notifications/balloons.h"

#include <set>

#include "bl/module/install_announcer.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/notifications/ui_notification_queue.h"
#include "host/console/console.h"
#include "tuva/text.h"

namespace host {

using namespace product_platform;

// Finds the text by the record's type. An unknown type gives an empty string, so the caller's line
// stays complete without it.
std::string Balloons::Texts::InBrackets(const tuva::any_struct_t& record) const {
    const auto text = byType.find(record.GetSerId());
    return text == byType.end() ? "" : " (" + text->second(record) + ")";
}

// Shows the items of one queue.
template <class Events, class Queue>
class Balloons::View : public tuva::Implements<Events> {
public:
    using Source = tuva::ISubscriptionTo<Events>;

    // Keeps its own copy of the texts, so record types described later are missing from a view
    // that is already open.
    View(tuva::IServiceLocator& product, UiSessionId ui, std::shared_ptr<Voice> voice, Texts texts)
        : queue_(tuva::Get<Queue>(product)), ui_(ui), voice_(std::move(voice)), texts_(std::move(texts)) {}

protected:
    // Takes the mutex itself, which is not recursive, so callers must not hold it.
    void TakeDown(std::string_view tag, const char* what) {
        std::scoped_lock lock(mutex_);
        // Erasing tells whether this view showed the tag. A removal of something unseen prints
        // nothing, and a second removal of the same tag is silent too.
        if (shownTags_.erase(std::string(tag)))
            voice_->Show(std::string(what).append(" \"").append(tag).append("\" is taken down."));
    }

    const tuva::InterfacePtr<Queue> queue_;
    const UiSessionId ui_;
    const std::shared_ptr<Voice> voice_;
    const Texts texts_;
    std::mutex mutex_;  // keeps the output in the order of the queue
    std::set<std::string> shownTags_;
};

class Balloons::Screen final : public View<IBalloonUiSink, IBalloonUiQueue> {
public:
    using View::View;

    tuva::result_t OnQueueNotEmpty() override {
        std::scoped_lock lock(mutex_);
        Balloon balloon;
        tuva::InterfacePtr<tuva::IObject> owner;
        // One event may stand for several items, so this goes on until the queue has none for this
        // session. The lock covers the whole loop, or items taken by two threads could be printed
        // in the wrong order.
        while (queue_->Pop({ui_}, balloon, owner) == tuva::sOk) {
            shownTags_.emplace(balloon.toast.tag);
            voice_->Show(LineOf(balloon));
        }
        return tuva::sOk;
    }
    tuva::result_t OnBalloonsRemoved(std::string_view tag) override {
        return TakeDown(tag, "Balloon"), tuva::sOk;
    }

private:
    // ID 0x40020 with the tag "t" and two news items gives: Balloon 0x40020 "t" (a, b) is listed.
    std::string LineOf(const Balloon& balloon) const {
        std::string line = "Balloon 0x" + std::string(tuva::ToString(balloon.notificationId, {.base = 16}));
        if (!balloon.toast.tag.empty()) line.append(" \"").append(balloon.toast.tag).append("\"");
        // Only ghosts are listed; forced balloons pop up like normal ones.
        return line + texts_.InBrackets(balloon.params) +
               (balloon.toast.displayMode == BalloonDisplayMode::Ghost ? " is listed." : " pops up.");
    }
};

class Balloons::Window final : public View<IUINotificationQueueEvents, IUINotificationClientQueues> {
public:
    using View::View;

    tuva::result_t OnQueueNotEmpty() override {
        std::scoped_lock lock(mutex_);
        UINotification notification;
        while (queue_->Pop({ui_}, notification) == tuva::sOk) {
            shownTags_.emplace(notification.tag);
            // Names the notification by its record type, for example "GenericNewsItem".
            voice_->Show("Notification " + std::string(notification.data.descriptor()->name) +
                         texts_.InBrackets(notification.data) + " opens.");
        }
        return tuva::sOk;
    }
    tuva::result_t OnNotificationRemoved(UiSessionId target, std::string_view tag) override {
        // The event names its target session, so removals meant for another session must be
        // skipped here.
        if (target == ui_ || target == UiSessionId::Any) TakeDown(tag, "Notification");
        return tuva::sOk;
    }
};

template <class View>
std::shared_ptr<void> Balloons::Open(UiSessionId ui) const {
    tuva::IServiceLocator& product = *console_.host.locator;
    const auto view = tuva::Make<View>(product, ui, console_.voice, texts_);
    const auto source = tuva::Get<typename View::Source>(product);
    // Subscribes before the first look at the queue. In the other order, an item queued between
    // the two steps would stay unnoticed until the next event.
    tuva::Check(source->Subscribe(view.get()));
    // A shared pointer runs its deleter even when it holds null, so this one serves only to
    // unsubscribe. The deleter also keeps the source and the view alive until then. Callers must
    // keep the pointer, but cannot test it for null.
    std::shared_ptr<void> end(nullptr,
                              [source, view](void*) { std::ignore = source->Unsubscribe(view.get()); });
    std::ignore = view->OnQueueNotEmpty();  // shows items that were queued before `Subscribe`
    return end;
}

std::shared_ptr<void> Balloons::ShowFor(UiSessionId ui) const {
    return Open<Screen>(ui);
}
std::shared_ptr<void> Balloons::ShowInWindowFor(UiSessionId ui) const {
    return Open<Window>(ui);
}

namespace notifications {
namespace {

void PushOrRevoke(Console& console, Arguments arguments) {
    tuva::InterfacePtr<IBalloonQueue> queue;
    const auto published = tuva::Get<IBalloonUiQueue>(*console.host.locator);
    // The locator offers the queue by its reading side; the side that accepts balloons is another
    // interface of the same object.
    tuva::Check(published->QueryInterface(IBalloonQueue::kIid, queue.PutVoid()));

    // The text serves as the tag, so "revoke" with the same text finds the balloon again.
    ToastInfo toast{tuva::string8_t(arguments[0])};
    const std::string how = arguments.size() == 2 ? arguments[1] : "";
    if (how == "revoke") return tuva::Check(queue->RemoveByToastTag(toast.tag));
    if (how == "ghost") toast.displayMode = BalloonDisplayMode::Ghost;
    if (how == "force") toast.displayMode = BalloonDisplayMode::ForceShow;
    // Without a second argument the toast keeps its default display mode.
    tuva::Check(queue->Push(kTestNotification, {}, 1, toast));
    console.Say("The balloon is queued.");
}

void SayOrBeginSilence(Console& console, Arguments arguments) {
    tuva::IServiceLocator& product = *console.host.locator;
    if (!arguments.empty())  // silent mode begins only after a silent update
        tuva::Check(tuva::Get<bl::module::IInstallAnnouncer>(product)->AnnounceInstallation(
            InstallReason::SilentUpdate));
    // Asked after the announcement, so "silent on" already reports the new state.
    console.Say(tuva::Get<IBalloonSilentMode>(product)->IsSilent() ? "Silent mode is on."
                                                                   : "Silent mode is off.");
}

}  // namespace

// Declared `extern` so that other source files can refer to the constant, which would otherwise be
// local to this one.
extern const Command kBalloon{
    "balloon", "TEXT [ghost|force|revoke]", "Show or revoke a test balloon", PushOrRevoke,
    "The balloon waits for a user interface and, unless forced, for the end of silent mode.\n"
    "A ghost is only listed. Put text that contains spaces in quotes."};
extern const Command kSilent{
    "silent", "[on]", "Show or start silent mode, as after a silent update", SayOrBeginSilence,
    "For an hour of running time, only forced balloons appear. \"clock +1h\" ends silent mode."};

}  // namespace notifications
}  // namespace host
