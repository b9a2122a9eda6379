// What the machine's user has to hear of though no call fails for it, such as a damaged file.
#pragma once

#include <functional>
#include <string>

namespace winapi {

enum class NoticeKind { Complaint, News };

// One plain sentence; any thread. It is kept until somebody listens.
void Notice(std::string line, NoticeKind kind = NoticeKind::Complaint);

// The newest listener hears them, one at a time.
class NoticeListener {
public:
    using Hear = std::function<void(const std::string& line, NoticeKind kind)>;

    explicit NoticeListener(Hear hear);
    ~NoticeListener();
    NoticeListener(const NoticeListener&) = delete;
    NoticeListener& operator=(const NoticeListener&) = delete;

private:
    Hear before_;
};

}  // namespace winapi
