/*
 * Hands a notice to the current listener or, without one, stores it for the next listener, with
 * one mutex guarding both.
 */
#include "winapi/machine/notices.h"

#include <utility>

#include "kernel.h"

namespace winapi {

void Notice(std::string line, NoticeKind kind) {
    Notices& notices = Parts().notices;
    std::scoped_lock lock(notices.mutex);
    if (notices.hear) return notices.hear(line, kind);
    notices.unheard.emplace_back(std::move(line), kind);
}

NoticeListener::NoticeListener(Hear hear) {
    Notices& notices = Parts().notices;
    std::scoped_lock lock(notices.mutex);
    for (const auto& [line, kind] : std::exchange(notices.unheard, {})) hear(line, kind);
    // The destructor puts the earlier listener back, so nested listeners must end in reverse
    // order.
    before_ = std::exchange(notices.hear, std::move(hear));
}

NoticeListener::~NoticeListener() {
    Notices& notices = Parts().notices;
    std::scoped_lock lock(notices.mutex);
    notices.hear = std::move(before_);
}

}  // namespace winapi
