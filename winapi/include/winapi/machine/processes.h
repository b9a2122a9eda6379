#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "winapi/types.h"

namespace winapi {

struct ProcessStore;

struct RaisedException {
    DWORD code;
    std::vector<std::uintptr_t> arguments;
};

// Thrown by the next call of the layer on a thread whose process has ended. Not a std::exception, so that
// nobody handles it by accident; the thread's start routine catches it.
struct ProcessEnded {};

class Processes {
public:
    explicit Processes(std::shared_ptr<ProcessStore> store);

    // The path of the process that this code runs as.
    std::u16string ServicePath() const;
    void OnException(std::function<void(const RaisedException&)> handler);
    // Called at the end of the service process itself; without a handler the real process ends.
    void OnServiceEnd(std::function<void(DWORD exitCode)> handler);

    ProcessStore& store() { return *store_; }

private:
    std::shared_ptr<ProcessStore> store_;
};

}  // namespace winapi
