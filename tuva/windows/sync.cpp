#include "tuva/windows/sync.h"

#include <memory>

#include "tuva/exception.h"

namespace tuva::windows {
namespace {

result_t Answer(winapi::BOOL done) {
    return done ? sOk : ResultCodeFromLastError();
}

unsigned RunThread(void* argument) {
    const std::unique_ptr<std::function<void()>> run(static_cast<std::function<void()>*>(argument));
    (*run)();
    return 0;
}

}  // namespace

result_t WaitableHandle::Wait(std::uint32_t milliseconds) const {
    switch (winapi::WaitForSingleObjectEx(get(), milliseconds, winapi::FALSE)) {
        case winapi::WAIT_OBJECT_0:
            return sOk;
        case winapi::WAIT_ABANDONED:
            return eWaitAbandoned;
        case winapi::WAIT_TIMEOUT:
            return sFalse;
        default:
            return ResultCodeFromLastError();
    }
}

result_t Event::Create(bool autoReset) {
    std::ignore = Close();  // now, because it would overwrite the last error later
    *Put() = winapi::CreateEventW(nullptr, !autoReset, winapi::FALSE, nullptr);
    return Answer(static_cast<bool>(*this));
}

result_t Event::CreateOrOpen(std::u16string_view name, bool autoReset,
                             const winapi::SECURITY_ATTRIBUTES* attributes) {
    const std::u16string text(name);
    std::ignore = Close();  // now, because it would overwrite the last error later
    for (;;) {
        *Put() = winapi::CreateEventW(attributes, !autoReset, winapi::FALSE, text.c_str());
        if (*this) return winapi::GetLastError() == winapi::ERROR_ALREADY_EXISTS ? sFalse : sOk;
        if (const result_t created = ResultCodeFromLastError(); created != eAccessDenied) return created;

        *Put() = winapi::OpenEventW(winapi::SYNCHRONIZE, winapi::FALSE, text.c_str());
        if (*this) return sFalse;
        // The event may have been destroyed meanwhile.
        if (const result_t opened = ResultCodeFromLastError(); opened != eFileNotFound) return opened;
    }
}

// Tries twice, because a failure could block a waiting thread forever, and keep the product from stopping.
result_t Event::Set() const {
    return Answer(winapi::SetEvent(get()) || winapi::SetEvent(get()));
}

result_t Event::Reset() const {
    return Answer(winapi::ResetEvent(get()));
}

result_t Thread::Start(std::function<void()> run) {
    Join();
    auto argument = std::make_unique<std::function<void()>>(std::move(run));
    const std::uintptr_t thread = winapi::_beginthreadex(nullptr, 0, RunThread, argument.get(), 0, &id_);
    if (thread == 0) return ResultCodeFromLastError();
    static_cast<void>(argument.release());
    handle_ = WaitableHandle(static_cast<winapi::HANDLE>(thread));
    return sOk;
}

void Thread::Join() {
    if (!handle_) return;
    if (id_ != winapi::GetCurrentThreadId() && Failed(handle_.Wait()))
        Check(handle_.Wait());  // in a destructor, this exception ends the process
    handle_ = {};
}

}  // namespace tuva::windows
