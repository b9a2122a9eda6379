// Windows events, waits, and threads. Timeouts follow the machine's clock.
#pragma once

#include <functional>
#include <string_view>

#include "tuva/windows/handle.h"
#include "winapi/sync.h"

namespace tuva::windows {

class WaitableHandle : public Handle {
public:
    using Handle::Handle;

    // Returns 0 if signaled, 1 after a timeout, and eWaitAbandoned if a mutex's owner ended without releasing
    // it.
    result_t Wait(std::uint32_t milliseconds = winapi::INFINITE) const;
};

// New events aren't signaled.
class Event : public WaitableHandle {
public:
    result_t Create(bool autoReset);
    // Creates or opens an event that programs share. Returns 1 if it already existed. Without full access,
    // the program can only wait for it.
    result_t CreateOrOpen(std::u16string_view name, bool autoReset,
                          const winapi::SECURITY_ATTRIBUTES* attributes);
    result_t Set() const;
    result_t Reset() const;
};

// Waits for its thread in the destructor, and before starting another one, unless called from that thread.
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
