// The product's user interface: a person types commands, and reads what the product would show.
#pragma once

#include <string>
#include <string_view>

#include "host/console/commands.h"
#include "host/console/prompts.h"
#include "host/console/user_interface.h"
#include "host/console/voice.h"
#include "host/process/host.h"
#include "tuva/events.h"
#include "winapi/machine/notices.h"

namespace host {

class Console {
public:
    // `errors` gets what a command complains of.
    Console(Host& host, Voice::Output output, Voice::Output errors);
    ~Console();

    // Starts the product, then its user interface. False when that went wrong; the reason is said.
    bool Start();
    // Runs one line. False when it went wrong; the reason is said. A command that waits at a prompt counts
    // for the line that ends it.
    bool Run(std::string_view line);
    void Stop();  // open prompts, the user interface, then the product

    // For a command that isn't declared with kMayPrompt, but may prompt from here on: this goes on as one
    // that is.
    void GoOnWithPrompt(std::string_view command, std::function<void()> action);

    void Say(std::string_view line) { voice->Say(line); }

    // A folder's object of this type. It ends after the user interface, and before the host's objects.
    template <class T>
    T& Get() {
        return objects_.Get<T>(*this);
    }
    // Subscribes a Teller to its events, of the module or of the host.
    template <class Sink>
    void Listen() {
        const auto source = tuva::Get<tuva::ISubscriptionTo<typename Sink::Heard>>(*host.locator);
        tuva::Check(source->Subscribe(tuva::Make<Sink>(voice).get()));
    }

    Host& host;
    const Commands commands;
    const std::shared_ptr<Voice> voice;
    const std::shared_ptr<Prompts> prompts = std::make_shared<Prompts>(voice);
    UserInterface ui;
    bool over = false;
    std::string startFailure;  // empty after a good start

private:
    bool Execute(std::string_view line);
    bool Attempt(std::string_view name, const std::function<void()>& action);
    std::string Explain(const std::exception& error);

    const winapi::NoticeListener notices_{[this](const std::string& line, winapi::NoticeKind kind) {
        kind == winapi::NoticeKind::Complaint ? voice->Warn(line) : voice->Show(line);
    }};
    OwnedObjects objects_;
};

}  // namespace host
