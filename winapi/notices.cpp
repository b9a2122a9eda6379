#include "winapi/machine/notices.h"

#include <utility>

#include "kernel.h"

namespace winapi {

void Notice(std::string line) {
    Notices& notices = Parts().notices;
    std::scoped_lock lock(notices.mutex);
    if (notices.hear) return notices.hear(line);
    notices.unheard.push_back(std::move(line));
}

NoticeListener::NoticeListener(Hear hear) {
    Notices& notices = Parts().notices;
    std::scoped_lock lock(notices.mutex);
    for (const std::string& line : std::exchange(notices.unheard, {})) hear(line);
    before_ = std::exchange(notices.hear, std::move(hear));
}

NoticeListener::~NoticeListener() {
    Notices& notices = Parts().notices;
    std::scoped_lock lock(notices.mutex);
    notices.hear = std::move(before_);
}

}  // namespace winapi
