// Notices for the machine's user, such as reports of damaged files.
#pragma once

#include <functional>
#include <string>

namespace winapi {

enum class NoticeKind { Complaint, News };

// Sends a line of plain text, from any thread. Kept until there is a listener.
void Notice(std::string line, NoticeKind kind = NoticeKind::Complaint);

// Only the newest listener receives notices, one at a time.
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
