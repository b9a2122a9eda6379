// A private pipe between the service and one setup.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>

#include "setup_messages.h"
#include "tuva/windows/sync.h"
#include "winapi/pipes.h"

namespace bl::product_update {

// One thread can read while another writes. Functions except `Close` throw on failure.
class PipeChannel {
public:
    // Creates the pipe with an unpredictable name.
    explicit PipeChannel(const winapi::SECURITY_ATTRIBUTES& attributes);
    ~PipeChannel() { Close(); }
    PipeChannel(const PipeChannel&) = delete;
    PipeChannel& operator=(const PipeChannel&) = delete;

    const tuva::string16_t& name() const { return name_; }

    // Waits for a client. Returns false if the process ends without connecting.
    bool Connect(const tuva::windows::Handle& process);
    std::uint32_t GetClientProcessId() const;
    void Disconnect();

    void WriteMessage(const Payload& payload);
    Payload ReadMessage();

    // Makes the operations of other threads fail immediately.
    void Close();

private:
    struct Work {
        const char* name;
        std::mutex mutex;
        tuva::windows::Event done;
        winapi::OVERLAPPED overlapped{};
    };
    using Start = std::function<winapi::BOOL(winapi::OVERLAPPED*)>;

    // Returns the error, or 0 if the operation is complete or pending.
    winapi::DWORD Begin(Work& work, const Start& start);
    // Returns false if the process ends first.
    bool Await(Work& work, winapi::DWORD& transferred, winapi::HANDLE process = {});
    std::uint32_t Transfer(Work& work, const char* failure, const Start& start);
    void Write(const void* bytes, std::uint32_t size);
    void ReadExact(std::uint8_t* buffer, std::uint32_t size);

    tuva::string16_t name_;
    tuva::windows::Event cancel_;
    std::atomic<bool> closing_ = false;
    Work connect_{"connect"}, read_{"read"}, write_{"write"};
    tuva::windows::Handle pipe_;
};

}  // namespace bl::product_update
