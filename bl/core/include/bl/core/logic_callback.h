// Creates timer callbacks for a logic. Declare them as its last members:
//
//   const tuva::InterfacePtr<tuva::IRunnable> end_ = MakeCallback(GetWeakSelf(), [this] { End(); });
#pragma once

#include "bl/core/logic_base.h"
#include "bl/core/thread_pool.h"

namespace product_platform {

// The callback keeps the logic alive while it runs, and does nothing once the logic is gone. Exceptions are
// traced.
inline tuva::InterfacePtr<tuva::IRunnable> MakeCallback(std::weak_ptr<LogicBase> logic,
                                                        std::function<void()> action) {
    return MakeTask([logic = std::move(logic), action = std::move(action)] {
        if (const auto alive = logic.lock()) std::ignore = tuva::Guarded(alive->tracer(), action);
        return 0;
    });
}

}  // namespace product_platform
