/*
 * Prints the product's balloons as console lines, and has commands that push or revoke a test
 * balloon and begin a silent period. The queue signals a subscribed screen, which then pops the
 * balloons of its own user interface session and describes each. The screen remembers the tags it
 * has shown, so that it reports a removal just for those. The subscription lasts as long as the
 * pointer that `ShowBalloons` returns.
 */
#include "balloons.h"

#include <cstdio>
#include <set>

#include "bl/core/logic.h"
#include "bl/migration/init_mode.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/quiet_modes.h"
#include "console.h"

namespace host {
namespace {

using namespace product_platform;

constexpr std::uint32_t kTestNotification = 0x40000;  // not important, and no real one

std::string Describe(const Balloon& balloon) {
    // Eleven bytes: "0x", the eight digits that a 32-bit ID can have, and the terminating null.
    char id[sizeof("0x12345678")];
    std::snprintf(id, sizeof(id), "0x%X", balloon.notificationId);
    std::string line = std::string("Balloon ") + id;
    if (!balloon.toast.tag.empty()) line.append(" \"").append(balloon.toast.tag).append("\"");
    return line + (balloon.toast.displayMode == BalloonDisplayMode::Ghost ? " is listed." : " pops up.");
}

class Screen final : public tuva::Implements<IBalloonUiSink> {
public:
    Screen(tuva::InterfacePtr<IBalloonUiQueue> queue, UiSessionId ui, Console::Output show)
        : queue_(std::move(queue)), ui_(ui), show_(std::move(show)) {}

    tuva::result_t OnQueueNotEmpty() override {
        std::scoped_lock lock(mutex_);
        Balloon balloon;
        tuva::InterfacePtr<tuva::IObject> owner;
        // Empties the queue, because one signal may stand for several balloons. A call that finds
        // nothing prints nothing, so `ShowBalloons` can call this without a signal.
        while (queue_->Pop({ui_}, balloon, owner) == tuva::sOk) {
            shownTags_.emplace(balloon.toast.tag);
            show_(Describe(balloon));
        }
        return tuva::sOk;
    }
    tuva::result_t OnBalloonsRemoved(std::string_view tag) override {
        std::scoped_lock lock(mutex_);
        // A tag that this screen hasn't shown is passed over. Two balloons with the same tag share
        // one entry and give one line.
        if (shownTags_.erase(std::string(tag))) show_("Balloon \"" + std::string(tag) + "\" is taken down.");
        return tuva::sOk;
    }

private:
    const tuva::InterfacePtr<IBalloonUiQueue> queue_;
    const UiSessionId ui_;
    const Console::Output show_;
    std::mutex mutex_;  // keeps the lines in the order of the queue
    std::set<std::string> shownTags_;
};

void PushOrRevoke(Console& console, Arguments arguments) {
    if (arguments.empty() || arguments.size() > 2) throw std::runtime_error("say a text, such as hello");
    tuva::InterfacePtr<IBalloonQueue> queue;
    const auto published = tuva::Get<IBalloonUiQueue>(*console.host.locator);
    // The locator is asked for the interface that takes balloons out; the one that puts them in
    // comes from the same object.
    tuva::Check(published->QueryInterface(IBalloonQueue::kIid, queue.PutVoid()));

    // The text serves as the tag, so repeating it with "revoke" finds the balloon again.
    ToastInfo toast{tuva::string8_t(arguments[0])};
    const std::string how = arguments.size() == 2 ? arguments[1] : "";
    if (how == "revoke") return tuva::Check(queue->RemoveByToastTag(toast.tag));
    if (how == "ghost") {
        toast.displayMode = BalloonDisplayMode::Ghost;
    } else if (how == "force") {
        toast.displayMode = BalloonDisplayMode::ForceShow;
    } else if (!how.empty()) {
        throw std::runtime_error("say ghost, force or revoke; a text with blanks needs quotes");
    }
    tuva::Check(queue->Push(kTestNotification, {}, 1, toast));
    console.Say("The balloon is in the queue.");
}

// Nothing else begins a silent period.
void PretendSilentUpdate(tuva::IServiceLocator& product) {
    tuva::InterfacePtr<tuva::ISubscriptionTo<IPostInstallEvent>> subscribers;
    tuva::Check(product.GetInterface(tuva::kFiringIid<IPostInstallEvent>, 0, subscribers.PutVoid()));
    // The cast isn't checked at run time. It relies on the object behind the firing ID being the
    // `EventsHub` for this event.
    static_cast<EventsHub<IPostInstallEvent>&>(*subscribers)
        .Fire(&IPostInstallEvent::OnPostInstall, InstallReason::SilentUpdate);
}

void SayOrBeginSilence(Console& console, Arguments arguments) {
    tuva::IServiceLocator& product = *console.host.locator;
    if (!arguments.empty()) {
        if (arguments[0] != "on") throw std::runtime_error("say on; it ends by itself, try \"clock +1h\"");
        // Goes on to the report below, which then shows whether the event really began the
        // silence.
        PretendSilentUpdate(product);
    }
    console.Say(tuva::Get<IBalloonSilentMode>(product)->IsSilent() ? "Silent mode is on."
                                                                   : "Silent mode is off.");
}

}  // namespace

std::shared_ptr<void> ShowBalloons(tuva::IServiceLocator& product, UiSessionId ui, Console::Output show) {
    const auto queue = tuva::Get<IBalloonUiQueue>(product);
    const auto screen = tuva::Make<Screen>(queue, ui, std::move(show));
    // Subscribes before the first look at the queue. In the other order, a balloon pushed between
    // the two steps would stay unseen until the next signal.
    tuva::Check(queue->Subscribe(screen.get()));
    // The pointer is null, but its deleter still runs when the last copy goes. The captures keep
    // the queue and the screen alive until then.
    std::shared_ptr<void> end(nullptr,
                              [queue, screen](void*) { std::ignore = queue->Unsubscribe(screen.get()); });
    std::ignore = screen->OnQueueNotEmpty();  // those that waited were announced before it listened
    return end;
}

extern const Command kBalloon{"balloon", "TEXT [ghost|force|revoke]",
                              "pushes a test balloon, or takes it back", PushOrRevoke};
extern const Command kSilent{"silent", "[on]", "no balloons for an hour, as after a silent update",
                             SayOrBeginSilence};

}  // namespace host
