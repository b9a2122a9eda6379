// A state machine that is built later, and can't be found until its rules are complete.
#pragma once

#include <atomic>
#include <optional>

#include "bl/core/state_machine.h"

namespace bl::product_update {

template <class State>
class LateMachine {
public:
    template <class... Arguments>
    product_platform::StateMachine<State>& Build(Arguments&&... arguments) {
        return machine_.emplace(std::forward<Arguments>(arguments)...);
    }
    void Publish() { published_ = &*machine_; }
    product_platform::StateMachine<State>* Find() const { return published_; }

private:
    std::optional<product_platform::StateMachine<State>> machine_;
    std::atomic<product_platform::StateMachine<State>*> published_ = nullptr;
};

}  // namespace bl::product_update
