/*
 * Sends lines to the normal output or the error output, made printable and under one mutex, so
 * that lines from several threads don't mix. Between BeginCommand and EndCommand, Show and Warn
 * queue their lines, whereas Say and Complain write at once.
 */
#include "host/console/voice.h"

#include "tuva/printable_name.h"

namespace host {

void Voice::Say(std::string_view line) {
    std::scoped_lock lock(mutex_);
    output_(tuva::PrintableName(line));
}

void Voice::Complain(std::string_view line) {
    std::scoped_lock lock(mutex_);
    errors_(tuva::PrintableName(line));
}

void Voice::Tell(std::string_view event) {
    if (showEvents) Say(event);
}

void Voice::Show(std::string_view line) {
    ShowOn(&Voice::output_, line);
}

void Voice::Warn(std::string_view line) {
    ShowOn(&Voice::errors_, line);
}

void Voice::ShowOn(Output Voice::* stream, std::string_view line) {
    std::scoped_lock lock(mutex_);
    std::string printable = tuva::PrintableName(line);
    if (!afterCommand_) return (this->*stream)(printable);
    afterCommand_->emplace_back(stream, std::move(printable));
}

void Voice::BeginCommand() {
    std::scoped_lock lock(mutex_);
    afterCommand_.emplace();
}

void Voice::EndCommand() {
    std::scoped_lock lock(mutex_);
    // Needs an earlier BeginCommand. Lines of both streams come out in the order of their arrival.
    for (const auto& [stream, line] : *afterCommand_) (this->*stream)(line);
    afterCommand_.reset();
}

void Voice::FallSilent() {
    std::scoped_lock lock(mutex_);
    // Lines still queued are dropped as well, because the queue refers to the stream, not to the
    // function it had.
    output_ = errors_ = [](std::string_view) {};
}

}  // namespace host
