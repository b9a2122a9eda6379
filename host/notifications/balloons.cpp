#include "host/notifications/balloons.h"

#include <cstdio>
#include <set>

#include "bl/module/install_announcer.h"
#include "bl/notifications/quiet_modes.h"
#include "host/console/console.h"

namespace host {

using namespace product_platform;

class Balloons::Screen final : public tuva::Implements<IBalloonUiSink> {
public:
    Screen(tuva::InterfacePtr<IBalloonUiQueue> queue, UiSessionId ui, std::shared_ptr<Voice> voice,
           Texts texts)
        : queue_(std::move(queue)), ui_(ui), voice_(std::move(voice)), texts_(std::move(texts)) {}

    tuva::result_t OnQueueNotEmpty() override {
        std::scoped_lock lock(mutex_);
        Balloon balloon;
        tuva::InterfacePtr<tuva::IObject> owner;
        while (queue_->Pop({ui_}, balloon, owner) == tuva::sOk) {
            shownTags_.emplace(balloon.toast.tag);
            voice_->Show(LineOf(balloon));
        }
        return tuva::sOk;
    }
    tuva::result_t OnBalloonsRemoved(std::string_view tag) override {
        std::scoped_lock lock(mutex_);
        if (shownTags_.erase(std::string(tag)))
            voice_->Show("Balloon \"" + std::string(tag) + "\" is taken down.");
        return tuva::sOk;
    }

private:
    std::string LineOf(const Balloon& balloon) const {
        char id[sizeof("0x12345678")];
        std::snprintf(id, sizeof(id), "0x%X", balloon.notificationId);
        std::string line = std::string("Balloon ") + id;
        if (!balloon.toast.tag.empty()) line.append(" \"").append(balloon.toast.tag).append("\"");
        if (const auto text = texts_.find(balloon.params.GetSerId()); text != texts_.end())
            line += " (" + text->second(balloon.params) + ")";
        return line + (balloon.toast.displayMode == BalloonDisplayMode::Ghost ? " is listed." : " pops up.");
    }

    const tuva::InterfacePtr<IBalloonUiQueue> queue_;
    const UiSessionId ui_;
    const std::shared_ptr<Voice> voice_;
    const Texts texts_;
    std::mutex mutex_;  // keeps the lines in the order of the queue
    std::set<std::string> shownTags_;
};

std::shared_ptr<void> Balloons::ShowFor(UiSessionId ui) const {
    const auto queue = tuva::Get<IBalloonUiQueue>(*console_.host.locator);
    const auto screen = tuva::Make<Screen>(queue, ui, console_.voice, texts_);
    tuva::Check(queue->Subscribe(screen.get()));
    std::shared_ptr<void> end(nullptr,
                              [queue, screen](void*) { std::ignore = queue->Unsubscribe(screen.get()); });
    std::ignore = screen->OnQueueNotEmpty();  // those that waited were announced before it listened
    return end;
}

namespace notifications {
namespace {

void PushOrRevoke(Console& console, Arguments arguments) {
    tuva::InterfacePtr<IBalloonQueue> queue;
    const auto published = tuva::Get<IBalloonUiQueue>(*console.host.locator);
    tuva::Check(published->QueryInterface(IBalloonQueue::kIid, queue.PutVoid()));

    ToastInfo toast{tuva::string8_t(arguments[0])};
    const std::string how = arguments.size() == 2 ? arguments[1] : "";
    if (how == "revoke") return tuva::Check(queue->RemoveByToastTag(toast.tag));
    if (how == "ghost") toast.displayMode = BalloonDisplayMode::Ghost;
    if (how == "force") toast.displayMode = BalloonDisplayMode::ForceShow;
    tuva::Check(queue->Push(kTestNotification, {}, 1, toast));
    console.Say("The balloon is in the queue.");
}

void SayOrBeginSilence(Console& console, Arguments arguments) {
    tuva::IServiceLocator& product = *console.host.locator;
    if (!arguments.empty())  // nothing else begins a silent period
        tuva::Check(tuva::Get<bl::module::IInstallAnnouncer>(product)->AnnounceInstallation(
            InstallReason::SilentUpdate));
    console.Say(tuva::Get<IBalloonSilentMode>(product)->IsSilent() ? "Silent mode is on."
                                                                   : "Silent mode is off.");
}

}  // namespace

extern const Command kBalloon{
    "balloon", "TEXT [ghost|force|revoke]", "pushes a test balloon, or takes it back", PushOrRevoke,
    "It waits for a user interface, and unless forced for the end of silence. A ghost is only listed.\n"
    "A text with blanks needs quotes."};
extern const Command kSilent{"silent", "[on]", "no balloons for an hour, as after a silent update",
                             SayOrBeginSilence,
                             "It ends by itself after an hour of running time: try \"clock +1h\"."};

}  // namespace notifications
}  // namespace host
