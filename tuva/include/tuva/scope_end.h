#pragma once

#include <utility>

namespace tuva {

// An action that runs at the end of a scope, also if an exception is thrown:
//
//   const tuva::AtScopeEnd tidy([&] { std::ignore = DeleteFile(path); });
template <class Action>
class [[nodiscard]] AtScopeEnd {
public:
    explicit AtScopeEnd(Action action) : action_(std::move(action)) {}
    ~AtScopeEnd() { action_(); }
    AtScopeEnd(const AtScopeEnd&) = delete;
    AtScopeEnd& operator=(const AtScopeEnd&) = delete;

private:
    Action action_;
};

}  // namespace tuva
