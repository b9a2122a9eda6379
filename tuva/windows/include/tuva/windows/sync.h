// Events, waits and threads of the system. Their time-outs follow the machine's clock.
#pragma once

#include <functional>
#include <string_view>

#include "tuva/windows/handle.h"
#include "winapi/sync.h"

namespace tuva::windows {

class WaitableHandle : public Handle {
public:
    using Handle::Handle;

    // 0: signalled, 1: timed out, eWaitAbandoned: the owner of the mutex ended without giving it back.
    result_t Wait(std::uint32_t milliseconds = winapi::INFINITE) const;
};

// Not signalled at first.
class Event : public WaitableHandle {
public:
    result_t Create(bool autoReset);
    // An event that several programs use. 1: one of them had made it. Where this one may not use all of it,
    // it can still wait.
    result_t CreateOrOpen(std::u16string_view name, bool autoReset,
                          const winapi::SECURITY_ATTRIBUTES* attributes);
    result_t Set() const;
    result_t Reset() const;
};

// Waits for its thread before it goes, and before it starts another one. When it is that very thread which
// lets it go, the thread ends by itself.
class Thread {
public:
    Thread() = default;
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;
    ~Thread() { Join(); }

    result_t Start(std::function<void()> run);
    void Join();

    const WaitableHandle& handle() const { return handle_; }
    std::uint32_t id() const { return id_; }

private:
    std::uint32_t id_ = 0;
    WaitableHandle handle_;
};

}  // namespace tuva::windows
