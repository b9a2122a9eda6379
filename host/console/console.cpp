#include "host/console/console.h"

#include <algorithm>

#include "host/process/require.h"

namespace host {

Console::Console(Host& host, Voice::Output output, Voice::Output errors)
    : host(host),
      commands(host.packages),
      voice(std::make_shared<Voice>(std::move(output), std::move(errors))),
      ui(host, voice) {
    for (const Package* package : host.packages)
        if (package->openConsole) package->openConsole(*this);
}

Console::~Console() {
    prompts->AbandonAll();
    ui.Close();
    objects_.Clear();
    voice->FallSilent();
}

bool Console::Run(std::string_view line) {
    voice->BeginCommand();
    bool worked = prompts->AwaitCommand();  // a waiting command ends if its prompt is withdrawn
    worked &= Execute(line);
    worked &= prompts->AwaitCommand();
    voice->EndCommand();
    return worked;
}

bool Console::Execute(std::string_view line) {
    const std::vector<std::string> words = Split(line);
    if (words.empty()) return true;
    const auto forms = commands.Find(words[0]);
    if (forms.empty()) {
        voice->Complain("Unknown command \"" + words[0] + "\". Try \"help\".");
        return false;
    }
    const Arguments arguments = std::span(words).subspan(1);
    const auto command =
        std::ranges::find_if(forms, [&](const Command* form) { return Fits(form->words, arguments); });
    if (command == forms.end()) {
        for (const Command* form : forms) voice->Complain("Usage: " + UsageOf(*form));
        return false;
    }
    return Attempt(words[0], [&] {
        if (over) throw std::runtime_error("the product has stopped");
        const auto run = (*command)->run;
        if (!(*command)->mayPrompt) return run(*this, arguments);
        GoOnWithPrompt(words[0], [this, run, words] { run(*this, std::span(words).subspan(1)); });
    });
}

void Console::GoOnWithPrompt(std::string_view command, std::function<void()> action) {
    prompts->StartCommand(
        [this, name = std::string(command), action = std::move(action)] { return Attempt(name, action); });
}

bool Console::Attempt(std::string_view name, const std::function<void()>& action) {
    try {
        action();
        return true;
    } catch (const std::exception& error) {
        const std::string words = Explain(error);
        const bool needsProduct =
            !host.isRunning() && dynamic_cast<const tuva::GetInterfaceException*>(&error);
        voice->Complain(std::string(name) + ": " + (needsProduct ? "the product isn't running" : words));
        return false;
    }
}

// Also traces the details.
std::string Console::Explain(const std::exception& error) {
    TUVA_TRACE(host.tracer.get(), 300) << "host\t" << error.what();
    return PlainWords(error);
}

bool Console::Start() {
    try {
        host.Start();
        for (const Package* package : host.packages)
            if (package->listen) package->listen(*this);
        ui.Start();
        return true;
    } catch (const std::exception& error) {
        startFailure = Explain(error);
        voice->Complain((host.isRunning() ? "The product is running without a user interface: "
                                          : "The product didn't start: ") +
                        startFailure + ".");
        return false;
    }
}

void Console::Stop() {
    over = true;
    prompts->AbandonAll();
    ui.Close();
    host.Stop();
}

}  // namespace host
