// Prints the output of the console, from any thread.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "tuva/object.h"

namespace host {

// For objects that may outlive the console, such as event sinks. After the console's end, it prints nothing.
//
// Escapes control characters, because lines can contain names that strangers chose.
class Voice {
public:
    using Output = std::function<void(std::string_view line)>;  // one call at a time

    Voice(Output output, Output errors) : output_(std::move(output)), errors_(std::move(errors)) {}

    void Say(std::string_view line);
    void Complain(std::string_view line);
    // Prints an event if "events" is on.
    void Tell(std::string_view event);
    // Like Say, but the line follows the output of a running command.
    void Show(std::string_view line);
    void Warn(std::string_view line);  // like Show, but for errors

    std::atomic<bool> showEvents = false;

private:
    friend class Console;
    void BeginCommand();
    void EndCommand();
    void FallSilent();
    void ShowOn(Output Voice::* stream, std::string_view line);

    std::mutex mutex_;
    Output output_, errors_;
    std::optional<std::vector<std::pair<Output Voice::*, std::string>>> afterCommand_;  // set while one runs
};

// A sink that prints events as text. Subscribe it through Console::Listen.
//
//   struct News final : Teller<INewsEvents> {
//       using Teller::Teller;
//       tuva::result_t OnPublished() override { return Tell("News: there is an item."); }
//   };
template <class E>
class Teller : public tuva::Implements<E> {
public:
    using Heard = E;
    explicit Teller(std::shared_ptr<Voice> voice) : voice_(std::move(voice)) {}

protected:
    tuva::result_t Tell(std::string_view event) { return voice_->Tell(event), tuva::sOk; }

private:
    const std::shared_ptr<Voice> voice_;
};

}  // namespace host
