// The product's user interface: a person types commands, and reads what the product would show.
#pragma once

#include <functional>
#include <iosfwd>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "user_interface.h"

namespace host {

class Console;

// Throws std::runtime_error with one plain line about what went wrong.
struct Command {
    const char* name;
    const char* arguments;  // as help shows them
    const char* help;
    void (*run)(Console& console, std::span<const std::string> arguments);
};

// A feature adds its commands in a file of its own, and their names to the table in commands.cpp.
std::span<const Command* const> AllCommands();

class Console {
public:
    Console(Host& host, std::ostream& out)
        : host(host), ui(host, [this](std::string_view event) { Tell(event); }), out_(out) {}

    // Runs one line. False when it went wrong; the reason is printed.
    bool Run(std::string_view line);
    // Reads lines until "stop" or the end of the input.
    void Talk();
    void Stop();  // the user interface, then the product

    void Say(std::string_view line);  // any thread
    // Events are shown while "events" is on.
    void Tell(std::string_view event);

    Host& host;
    UserInterface ui;
    bool showEvents = false;
    bool over = false;

private:
    std::ostream& out_;
    std::mutex mutex_;
};

}  // namespace host
