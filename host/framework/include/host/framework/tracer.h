// Traces of the product, in a file that people read.
#pragma once

#include <atomic>
#include <filesystem>
#include <fstream>
#include <mutex>

#include "tuva/trace.h"

namespace host {

// Lines "time level thread component message". The file is made when the first of them comes.
class Tracer final : public tuva::Implements<tuva::ITracer> {
public:
    explicit Tracer(const std::filesystem::path& file = {}, std::uint32_t level = 0);

    tuva::result_t AcquireRecordBuffer(std::uint32_t level, tuva::trace::TraceRecord* record,
                                       std::uint32_t size) override;
    tuva::result_t CommitRecord(char* buffer, std::uint32_t length) override;

    void SetLevel(std::uint32_t level) { level_ = level; }
    std::uint32_t level() const { return level_; }
    void Flush();

private:
    const std::filesystem::path file_;
    std::atomic<std::uint32_t> level_;
    std::mutex mutex_;
    std::ofstream out_;
    bool failed_ = false;  // and that was said
};

}  // namespace host
