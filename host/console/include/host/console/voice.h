// What the console says, from any thread.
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

// Who may outlive the console, such as a sink of events, holds this instead. It falls silent at its end.
//
// Lines tell names that strangers chose. So each stays one line, and none steers the terminal.
class Voice {
public:
    using Output = std::function<void(std::string_view line)>;  // one call at a time

    Voice(Output output, Output errors) : output_(std::move(output)), errors_(std::move(errors)) {}

    void Say(std::string_view line);
    void Complain(std::string_view line);  // of what went wrong
    // Events are shown while "events" is on.
    void Tell(std::string_view event);
    // What comes up by itself. It follows the answer of a command that runs, whichever thread is faster.
    void Show(std::string_view line);
    void Warn(std::string_view line);  // the same, of what goes wrong

    std::atomic<bool> showEvents = false;

private:
    friend class Console;
    void BeginCommand();
    void EndCommand();
    void FallSilent();
    void ShowOn(Output Voice::* stream, std::string_view line);

    std::mutex mutex_;
    Output output_, errors_;
    std::optional<std::vector<std::pair<Output Voice::*, std::string>>> afterCommand_;  // while one runs
};

// A sink that puts events into words; Console::Listen subscribes it.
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
