#include "host/framework/tracer.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <utility>

#include "tuva/datetime.h"
#include "winapi/machine/notices.h"
#include "winapi/sync.h"

namespace host {
namespace {

// In front of every record's text.
struct Head {
    std::uint32_t level;
};

class TraceFile final : public tuva::Implements<tuva::ITracerChannel> {
public:
    explicit TraceFile(const std::filesystem::path& file) : file_(file) {}

    void Write(std::uint32_t level, std::string_view text) override {
        if (file_.empty()) return;
        char prefix[64];
        const auto now = tuva::datetime::ToSystemTime(tuva::DateTime::Now());
        std::snprintf(prefix, sizeof(prefix), "%04u-%02u-%02u %02u:%02u:%02u.%03u %3u %4u ", now.wYear,
                      now.wMonth, now.wDay, now.wHour, now.wMinute, now.wSecond, now.wMilliseconds, level,
                      winapi::GetCurrentThreadId());
        std::scoped_lock lock(mutex_);
        if (!out_.is_open()) out_.open(file_, std::ios::app | std::ios::binary);
        out_ << prefix << text << '\n';
        out_.flush();  // people watch the file, and any line may be the last before a crash
        if (out_) return;
        if (!std::exchange(failed_, true))
            winapi::Notice("Traces can't be written to " + file_.string() + ".");
        out_.close();  // the next record tries again
    }

private:
    const std::filesystem::path file_;
    std::mutex mutex_;
    std::ofstream out_;
    bool failed_ = false;  // and that was said
};

}  // namespace

Tracer::Tracer(const std::filesystem::path& file, std::uint32_t level)
    : level_(level), channel_(tuva::Make<TraceFile>(file)) {}

tuva::result_t Tracer::AcquireRecordBuffer(std::uint32_t level, tuva::trace::TraceRecord* record,
                                           std::uint32_t size) {
    const bool grows = level == tuva::trace::kGrow;
    if (!record) return tuva::eInvalidArgument;
    if (!grows && level > level_) return tuva::eNotSupported;
    if (size > 0x7FFFFFFF) return tuva::eInvalidSize;
    char* const old = grows && record->buffer ? record->buffer - sizeof(Head) : nullptr;
    char* const memory = static_cast<char*>(std::realloc(old, size + sizeof(Head)));
    if (!memory) return tuva::eOutOfMemory;
    if (!grows) std::memcpy(memory, &level, sizeof(level));
    record->buffer = memory + sizeof(Head);
    return tuva::sOk;
}

tuva::result_t Tracer::CommitRecord(char* buffer, std::uint32_t length) {
    if (!buffer) return tuva::eInvalidArgument;
    char* const memory = buffer - sizeof(Head);
    Head head;
    std::memcpy(&head, memory, sizeof(head));
    tuva::InterfacePtr<tuva::ITracerChannel> channel;
    std::ignore = GetTracerChannel(channel);
    channel->Write(head.level, {buffer, length});
    std::free(memory);
    return tuva::sOk;
}

tuva::result_t Tracer::GetTracerChannel(tuva::InterfacePtr<tuva::ITracerChannel>& channel) {
    std::scoped_lock lock(mutex_);
    channel = channel_;
    return tuva::sOk;
}

tuva::result_t Tracer::SetTracerChannel(tuva::ITracerChannel* channel) {
    if (!channel) return tuva::eInvalidArgument;
    std::scoped_lock lock(mutex_);
    channel_ = tuva::InterfacePtr(channel);
    return tuva::sOk;
}

}  // namespace host
