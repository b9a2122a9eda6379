// What a logic hands to a timer, as its last member:
//
//   const tuva::InterfacePtr<tuva::IRunnable> end_ = MakeCallback(GetWeakSelf(), [this] { End(); });
#pragma once

#include "bl/core/logic_base.h"
#include "bl/core/thread_pool.h"

namespace product_platform {

// It holds the logic only while it runs, and does nothing once that has gone. What it throws is traced.
inline tuva::InterfacePtr<tuva::IRunnable> MakeCallback(std::weak_ptr<LogicBase> logic,
                                                        std::function<void()> action) {
    return MakeTask([logic = std::move(logic), action = std::move(action)] {
        if (const auto alive = logic.lock()) std::ignore = tuva::Guarded(alive->tracer(), action);
        return 0;
    });
}

}  // namespace product_platform
