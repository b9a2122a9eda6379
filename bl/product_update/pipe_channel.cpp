#include "pipe_channel.h"

#include <algorithm>
#include <stdexcept>

#include "tuva/exception.h"
#include "tuva/guid.h"
#include "tuva/hex.h"
#include "tuva/text.h"
#include "winapi/files.h"
#include "winapi/modules.h"

namespace bl::product_update {

using namespace winapi;

namespace {

// Far larger than the messages of a setup.
constexpr std::uint32_t kLargestMessage = 16 << 20;
constexpr std::uint32_t kPieceSize = 64 << 10;

[[noreturn]] void ThrowError(const std::string& failure, DWORD error = GetLastError()) {
    throw tuva::SystemException(
        tuva::windows::ResultCodeFromSystemError(error),
        tuva::text::Cast<tuva::string16_t>(failure + " error: " + std::to_string(error)));
}

}  // namespace

PipeChannel::PipeChannel(const SECURITY_ATTRIBUTES& attributes)
    : name_(u"\\\\.\\pipe\\" + tuva::text::Cast<tuva::string16_t>(tuva::ToLowerHexString(tuva::NewGuid()))) {
    for (tuva::windows::Event* event : {&cancel_, &connect_.done, &read_.done, &write_.done})
        if (Failed(event->Create(false))) ThrowError("Create event");
    constexpr DWORD kMode = PIPE_ACCESS_DUPLEX | FILE_FLAG_FIRST_PIPE_INSTANCE | FILE_FLAG_OVERLAPPED;
    pipe_ = tuva::windows::Handle(CreateNamedPipeW(name_.c_str(), kMode, 0, 1, 0, 0, 0, &attributes));
    if (!pipe_) ThrowError("Create pipe");
}

DWORD PipeChannel::Begin(Work& work, const Start& start) {
    if (closing_) throw std::logic_error("Closing pipe");
    work.overlapped = {.hEvent = work.done.get()};
    if (start(&work.overlapped)) return ERROR_SUCCESS;
    const DWORD error = GetLastError();
    return error == ERROR_IO_PENDING ? ERROR_SUCCESS : error;
}

bool PipeChannel::Await(Work& work, DWORD& transferred, HANDLE process) {
    constexpr DWORD kProcessEnded = WAIT_OBJECT_0 + 2;
    const HANDLE events[] = {work.done.get(), cancel_.get(), process};
    const DWORD met = WaitForMultipleObjects(process == HANDLE{} ? 2 : 3, events, FALSE, INFINITE);
    if (met != WAIT_OBJECT_0) {
        const DWORD error = GetLastError();
        CancelIo(pipe_.get());
        if (met == WAIT_FAILED) ThrowError(std::string("Wait on pipe ") + work.name, error);
        WaitForSingleObject(work.done.get(), INFINITE);
    }
    if (GetOverlappedResult(pipe_.get(), &work.overlapped, &transferred, FALSE)) return true;
    if (met == kProcessEnded) return false;
    ThrowError(std::string("Get ") + work.name + " pipe result");
}

bool PipeChannel::Connect(const tuva::windows::Handle& process) {
    const std::scoped_lock lock(connect_.mutex);
    for (;;) {
        const DWORD error = Begin(
            connect_, [&](OVERLAPPED* overlapped) { return ConnectNamedPipe(pipe_.get(), overlapped); });
        DWORD ignored;
        if (error == ERROR_SUCCESS) return Await(connect_, ignored, process.get());
        if (error == ERROR_PIPE_CONNECTED) return true;
        if (error != ERROR_NO_DATA) ThrowError("Connect pipe", error);
        Disconnect();  // the client has closed the pipe
    }
}

std::uint32_t PipeChannel::GetClientProcessId() const {
    const auto getId =
        GetExport<decltype(GetNamedPipeClientProcessId)>(u"kernel32.dll", "GetNamedPipeClientProcessId");
    if (!getId) throw std::logic_error("No get client id fun");
    ULONG id = 0;
    if (!getId(pipe_.get(), &id)) ThrowError("Get client proc id failed");
    return id;
}

void PipeChannel::Disconnect() {
    if (!DisconnectNamedPipe(pipe_.get()) && GetLastError() != ERROR_PIPE_NOT_CONNECTED)
        ThrowError("Disconnect pipe failed");
}

std::uint32_t PipeChannel::Transfer(Work& work, const char* failure, const Start& start) {
    const std::scoped_lock lock(work.mutex);
    if (const DWORD error = Begin(work, start)) ThrowError(failure, error);
    DWORD transferred = 0;
    Await(work, transferred);
    return transferred;
}

void PipeChannel::Write(const void* bytes, std::uint32_t size) {
    Transfer(write_, "Write pipe", [&](OVERLAPPED* overlapped) {
        return WriteFile(pipe_.get(), bytes, size, nullptr, overlapped);
    });
}

void PipeChannel::ReadExact(std::uint8_t* buffer, std::uint32_t size) {
    while (size > 0) {
        const std::uint32_t read = Transfer(read_, "Read pipe", [&](OVERLAPPED* overlapped) {
            return ReadFile(pipe_.get(), buffer, size, nullptr, overlapped);
        });
        buffer += read;
        size -= read;
    }
}

void PipeChannel::WriteMessage(const Payload& payload) {
    const auto length = static_cast<std::uint32_t>(payload.size());
    Write(&length, sizeof(length));
    Write(payload.data(), length);
}

Payload PipeChannel::ReadMessage() {
    std::uint32_t length = 0;
    ReadExact(reinterpret_cast<std::uint8_t*>(&length), sizeof(length));
    if (length > kLargestMessage) throw std::runtime_error("message too large");
    Payload payload;
    for (std::uint32_t read = 0; read < length;) {  // allocate only as data arrives
        const std::uint32_t piece = std::min(length - read, kPieceSize);
        payload.resize(read + piece);
        ReadExact(payload.data() + read, piece);
        read += piece;
    }
    return payload;
}

void PipeChannel::Close() {
    closing_ = true;
    if (cancel_) std::ignore = cancel_.Set();
    const std::scoped_lock lock(read_.mutex, write_.mutex, connect_.mutex);
    if (!pipe_) return;
    FlushFileBuffers(pipe_.get());
    std::ignore = pipe_.Close();
}

}  // namespace bl::product_update
