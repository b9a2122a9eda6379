// The console, in which people type commands and read what the product would show.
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
    Console(Host& host, Voice::Output output, Voice::Output errors);
    ~Console();

    // Starts the product, then its user interface. On failure, prints the reason and returns false.
    bool Start();
    // Runs one line, and reports failures like Start. Returns true for a command that waits at a prompt; the
    // line that ends it also returns its result.
    bool Run(std::string_view line);
    void Stop();  // first the prompts, then the user interface, and the product

    // Continues a command that isn't declared with kMayPrompt, but may open prompts from here on.
    void GoOnWithPrompt(std::string_view command, std::function<void()> action);

    void Say(std::string_view line) { voice->Say(line); }

    // Returns a folder's object, which is destroyed after the user interface and before the host's objects.
    template <class T>
    T& Get() {
        return objects_.Get<T>(*this);
    }
    // Subscribes a Teller to its events, which the module or the host may fire.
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
    std::string startFailure;  // empty after a successful start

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
