/*
 * In-memory doubles for the trace channels and the list of connected user interfaces, shared by
 * the tests of two logics, which fill or inspect them directly instead of running the real
 * services.
 */
#pragma once

#include <map>
#include <mutex>

#include "bl/notifications/ui_sessions.h"
#include "tuva/host/trace_control.h"

namespace bl::support {

class FakeTraceControl final : public tuva::Implements<tuva::ITraceControl> {
public:
    tuva::result_t EnableChannel(std::uint32_t channel, std::uint32_t level) override {
        std::scoped_lock lock(mutex_);
        return levels_[channel] = level, tuva::sOk;
    }
    tuva::result_t DisableChannel(std::uint32_t channel) override {
        std::scoped_lock lock(mutex_);
        return levels_.erase(channel), tuva::sOk;
    }
    // Leaves the level output untouched. On() takes mutex_ itself, so holding it here as well
    // would lock a std::mutex twice on one thread.
    tuva::result_t GetChannelState(std::uint32_t channel, std::uint32_t&, bool& enabled) override {
        return enabled = On().contains(channel), tuva::sOk;
    }
    tuva::result_t FlushTraces() override { return tuva::sOk; }

    std::map<std::uint32_t, std::uint32_t> On() {
        std::scoped_lock lock(mutex_);
        return levels_;
    }

private:
    std::mutex mutex_;
    std::map<std::uint32_t, std::uint32_t> levels_;
};

struct FakeUiSessions final : tuva::Implements<pp::IUiSessionsProvider> {
    tuva::result_t GetUiSessions(tuva::vector_t<product_platform::UiSessionInfo>& sessions) override {
        return sessions = connected, tuva::sOk;
    }
    tuva::vector_t<product_platform::UiSessionInfo> connected;
};

}  // namespace bl::support
