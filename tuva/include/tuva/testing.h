// A tracer and a service locator for tests.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "tuva/service_locator.h"
#include "tuva/trace.h"

namespace tuva::testing {

// Records traces up to a level. Doesn't synchronize the tracing threads: that would hide their races from the
// thread sanitizer.
class RecordingTracer final : public Implements<ITracer> {
public:
    explicit RecordingTracer(std::uint32_t level = 900) : level_(level) {}
    ~RecordingTracer() override {
        for (Line* line = last_; line; delete std::exchange(line, line->before)) {
        }
    }

    result_t AcquireRecordBuffer(std::uint32_t level, trace::TraceRecord* record,
                                 std::uint32_t size) override {
        if (level != trace::kGrow && level > level_) return eTraceLevelProhibited;
        if (level == trace::kGrow && size > largest) return eOutOfMemory;
        char* const old = level == trace::kGrow ? record->buffer : nullptr;
        record->buffer = static_cast<char*>(std::realloc(old, size));
        return sOk;
    }
    result_t CommitRecord(char* buffer, std::uint32_t length) override {
        auto* const line = new Line{{buffer, length}, last_.load(std::memory_order_relaxed)};
        std::free(buffer);
        while (!last_.compare_exchange_weak(line->before, line, std::memory_order_release,
                                            std::memory_order_relaxed)) {
        }
        return sOk;
    }

    std::vector<std::string> lines() const {
        std::vector<std::string> all;
        for (const Line* line = last_; line; line = line->before) all.push_back(line->text);
        std::ranges::reverse(all);
        return all;
    }

    std::uint32_t largest = 1 << 20;  // in bytes; records can't grow beyond this size

private:
    struct Line {
        std::string text;
        Line* before;
    };

    const std::uint32_t level_;
    std::atomic<Line*> last_ = nullptr;
};

// Returns the text of a statement: Traced([&](auto& out) { out << 5; }).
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

// Returns the services that the test added, for service key 0.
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
