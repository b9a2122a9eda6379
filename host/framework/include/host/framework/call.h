// Wraps a function as a task for thread pools and timers.
#pragma once

#include <functional>

#include "tuva/host/threads.h"

namespace host {

class Call final : public tuva::Implements<tuva::IRunnable> {
public:
    explicit Call(std::function<void()> action) : action_(std::move(action)) {}
    int Run() override { return action_(), 0; }

private:
    const std::function<void()> action_;
};

}  // namespace host
