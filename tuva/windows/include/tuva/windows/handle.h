// Owners of Windows handles and memory.
#pragma once

#include <memory>
#include <utility>

#include "tuva/result.h"
#include "winapi/base.h"

namespace tuva::windows {

struct LocalDeleter {
    void operator()(void* memory) const { winapi::LocalFree(memory); }
};
template <class T>
using LocalPtr = std::unique_ptr<T, LocalDeleter>;

// Owns a handle. Null and INVALID_HANDLE_VALUE mean that it is empty.
class Handle {
public:
    Handle() = default;
    explicit Handle(winapi::HANDLE handle) : handle_(handle) {}
    Handle(Handle&& other) noexcept : handle_(std::exchange(other.handle_, {})) {}
    Handle& operator=(Handle&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~Handle() { static_cast<void>(Close()); }

    explicit operator bool() const {
        return handle_ != winapi::HANDLE{} && handle_ != winapi::INVALID_HANDLE_VALUE;
    }
    winapi::HANDLE get() const { return handle_; }
    winapi::HANDLE Detach() { return std::exchange(handle_, {}); }
    winapi::HANDLE* Put() {
        static_cast<void>(Close());
        return &handle_;
    }
    result_t Close() noexcept {
        if (!*this) return handle_ = {}, sOk;
        return winapi::CloseHandle(std::exchange(handle_, {})) ? sOk : ResultCodeFromLastError();
    }

private:
    winapi::HANDLE handle_{};
};

}  // namespace tuva::windows
