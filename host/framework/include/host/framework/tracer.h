// Writes the product's traces to text files.
#pragma once

#include <atomic>
#include <filesystem>
#include <mutex>

#include "tuva/host/tracer_configurator.h"
#include "tuva/trace.h"

namespace host {

// Writes lines "time level thread message". The first line creates the file.
class Tracer final : public tuva::Implements<tuva::ITracer, tuva::ITracerConfigurator> {
public:
    explicit Tracer(const std::filesystem::path& file = {}, std::uint32_t level = 0);
    ~Tracer();

    tuva::result_t AcquireRecordBuffer(std::uint32_t level, tuva::trace::TraceRecord* record,
                                       std::uint32_t size) override;
    tuva::result_t CommitRecord(char* buffer, std::uint32_t length) override;

    tuva::result_t GetTraceLevel(std::uint32_t& level) override { return level = level_, tuva::sOk; }
    tuva::result_t SetTraceLevel(std::uint32_t level) override { return SetLevel(level), tuva::sOk; }
    tuva::result_t GetTracerChannel(tuva::InterfacePtr<tuva::ITracerChannel>& channel) override;
    // The channel replaces the files.
    tuva::result_t SetTracerChannel(tuva::ITracerChannel* channel) override;

    void SetLevel(std::uint32_t level);
    // Sets a second file with its own level, in place of the previous one. Level 0 closes it.
    void SetLog(const std::filesystem::path& file, std::uint32_t level);
    std::uint32_t level() const { return level_; }  // the higher of the two levels

private:
    class Files;

    const tuva::InterfacePtr<Files> files_;
    std::atomic<std::uint32_t> level_;
    std::mutex mutex_;
    tuva::InterfacePtr<tuva::ITracerChannel> channel_;
};

}  // namespace host
