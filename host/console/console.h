// The product's user interface: a person types commands, and reads what the product would show.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "question_window.h"
#include "user_interface.h"

namespace host {

class Console;

using Arguments = std::span<const std::string>;  // the words after the name of a command

// Throws std::runtime_error with one plain line about what went wrong.
struct Command {
    const char* name;
    const char* arguments;  // as help shows them
    const char* help;
    void (*run)(Console& console, Arguments arguments);
};

// A feature adds its commands in a file of its own, and their names to the table in commands.cpp.
std::span<const Command* const> AllCommands();

class Console {
public:
    using Output = std::function<void(std::string_view line)>;  // one call at a time

    Console(Host& host, Output output)
        : host(host),
          output_(std::move(output)),
          ui(
              host, [this](std::string_view event) { Tell(event); },
              [this](std::string_view line) { Show(line); }) {
        ui.services->Add<product_platform::IActionRequestResolver>(questions);
    }

    // Starts the product, then its user interface. False when that went wrong; the reason is said.
    bool Start();
    // Runs one line. False when it went wrong; the reason is said.
    bool Run(std::string_view line);
    void Stop();  // the user interface, then the product

    void Say(std::string_view line);  // any thread
    // Events are shown while "events" is on.
    void Tell(std::string_view event);
    // What comes up by itself. It follows the answer of a command that runs, whichever thread is faster.
    void Show(std::string_view line);

    Host& host;
    const tuva::InterfacePtr<QuestionWindow> questions =
        tuva::Make<QuestionWindow>([this](std::string_view line) { Say(line); });
    std::atomic<bool> showEvents = false;
    bool over = false;
    std::string startFailure;  // empty after a good start

private:
    bool Execute(std::string_view line);

    const Output output_;
    std::mutex mutex_;
    std::optional<std::vector<std::string>> afterCommand_;  // while one runs

public:
    UserInterface ui;  // it speaks until its end
};

}  // namespace host
