// What tests of every folder need of the framework.
#pragma once

#include <cstdlib>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "tuva/service_locator.h"
#include "tuva/trace.h"

namespace tuva::testing {

// Keeps what was traced up to a level.
class RecordingTracer final : public Implements<ITracer> {
public:
    explicit RecordingTracer(std::uint32_t level = 900) : level_(level) {}

    result_t AcquireRecordBuffer(std::uint32_t level, trace::TraceRecord* record,
                                 std::uint32_t size) override {
        if (level != trace::kGrow && level > level_) return eTraceLevelProhibited;
        if (level == trace::kGrow && size > largest) return eOutOfMemory;
        char* const old = level == trace::kGrow ? record->buffer : nullptr;
        record->buffer = static_cast<char*>(std::realloc(old, size));
        return sOk;
    }
    result_t CommitRecord(char* buffer, std::uint32_t length) override {
        std::scoped_lock lock(mutex_);
        lines_.emplace_back(buffer, length);
        std::free(buffer);
        return sOk;
    }

    std::vector<std::string> lines() const {
        std::scoped_lock lock(mutex_);
        return lines_;
    }

    std::uint32_t largest = 1 << 20;  // a record that wants more is refused

private:
    const std::uint32_t level_;
    mutable std::mutex mutex_;
    std::vector<std::string> lines_;
};

// What a statement writes: Traced([&](auto& out) { out << 5; }).
template <class Write>
std::string Traced(Write write) {
    const auto tracer = Make<RecordingTracer>();
    {
        trace::TraceRecord record;
        record.Begin(tracer.get(), 700);
        trace::TraceStream out(record);
        write(out);
    }
    return tracer->lines().front();
}

// Serves what the test put in, under the default key.
class Locator final : public Implements<IServiceLocator> {
public:
    template <class Service>
    void Add(const InterfacePtr<Service>& service) {
        std::scoped_lock lock(mutex_);
        services_[Service::kIid] = InterfacePtr<IObject>(service);
    }
    void Remove(InterfaceId iid) {
        std::scoped_lock lock(mutex_);
        services_.erase(iid);
    }

    result_t GetInterface(InterfaceId iid, std::uint32_t serviceKey, void** out) override {
        std::scoped_lock lock(mutex_);
        *out = nullptr;
        const auto service = services_.find(iid);
        if (service == services_.end() || serviceKey != 0) return eNotFound;
        return service->second->QueryInterface(iid, out);
    }

private:
    std::mutex mutex_;
    std::map<InterfaceId, InterfacePtr<IObject>> services_;
};

}  // namespace tuva::testing
