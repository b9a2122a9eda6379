#include "host/framework/tracer.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <optional>
#include <utility>

#include "tuva/datetime.h"
#include "winapi/machine/notices.h"
#include "winapi/sync.h"

namespace host {
namespace {

// Precedes the text of each record.
struct Head {
    std::uint32_t level;
};

class TraceFile {
public:
    explicit TraceFile(const std::filesystem::path& file) : file_(file) {}

    void Write(const char* prefix, std::string_view text) {
        if (file_.empty()) return;
        if (!out_.is_open()) out_.open(file_, std::ios::app | std::ios::binary);
        out_ << prefix << text << '\n';
        out_.flush();  // people watch the file, and any line may be the last before a crash
        if (out_) return;
        if (!std::exchange(failed_, true))
            winapi::Notice("Traces can't be written to " + file_.string() + ".");
        out_.close();  // the next record tries again
    }

    // Closes the file, and dates it by the machine's clock, like all files of the machine.
    void End() {
        out_.close();
        const std::chrono::sys_seconds now(std::chrono::seconds(tuva::DateTime::Now().ToEpochSeconds()));
        std::error_code ignored;
        std::filesystem::last_write_time(file_, std::chrono::file_clock::from_sys(now), ignored);
    }

private:
    const std::filesystem::path file_;
    std::ofstream out_;
    bool failed_ = false;  // a failure was reported
};

}  // namespace

class Tracer::Files final : public tuva::Implements<tuva::ITracerChannel> {
public:
    Files(const std::filesystem::path& file, std::uint32_t level)
        : file_(file), hasFile_(!file.empty()), fileLevel_(level) {}

    void Write(std::uint32_t level, std::string_view text) override {
        if (!hasFile_ && logLevel_ == 0) return;
        char prefix[64];
        const auto now = tuva::datetime::ToSystemTime(tuva::DateTime::Now());
        std::snprintf(prefix, sizeof(prefix), "%04u-%02u-%02u %02u:%02u:%02u.%03u %3u %4u ", now.wYear,
                      now.wMonth, now.wDay, now.wHour, now.wMinute, now.wSecond, now.wMilliseconds, level,
                      winapi::GetCurrentThreadId());
        std::scoped_lock lock(mutex_);
        if (level <= fileLevel_) file_.Write(prefix, text);
        if (log_ && level <= logLevel_) log_->Write(prefix, text);
    }

    void SetLevel(std::uint32_t level) { fileLevel_ = level; }
    void SetLog(const std::filesystem::path& file, std::uint32_t level) {
        std::scoped_lock lock(mutex_);
        if (log_) log_->End();
        log_.reset();
        if (level != 0) log_.emplace(file);
        logLevel_ = level;
    }
    std::uint32_t level() const { return std::max<std::uint32_t>(fileLevel_, logLevel_); }

private:
    std::mutex mutex_;  // guards the two files
    TraceFile file_;
    std::optional<TraceFile> log_;
    const bool hasFile_;
    std::atomic<std::uint32_t> fileLevel_, logLevel_ = 0;
};

Tracer::Tracer(const std::filesystem::path& file, std::uint32_t level)
    : files_(tuva::Make<Files>(file, level)), level_(level), channel_(files_) {}

Tracer::~Tracer() = default;

void Tracer::SetLevel(std::uint32_t level) {
    std::scoped_lock lock(mutex_);
    files_->SetLevel(level);
    level_ = files_->level();
}

void Tracer::SetLog(const std::filesystem::path& file, std::uint32_t level) {
    std::scoped_lock lock(mutex_);
    files_->SetLog(file, level);
    level_ = files_->level();
}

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
