#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>

#include "ostrel/records/schedule.h"
#include "ostrel/registry.h"
#include "ostrel/task_manager.h"

namespace host {

// The schedules of the module and of profiles.
class Schedules final : public ost::ITaskScheduler {
public:
    struct Key {
        ost::MessageClass messageClass{};
        std::uint32_t id = 0;

        auto operator<=>(const Key&) const = default;
    };

    explicit Schedules(std::function<void()> changed) : changed_(std::move(changed)) {}

    ost::error_t Get(ost::MessageClass messageClass, std::uint32_t id,
                     ost::ScheduleSettings* settings) override;
    ost::error_t GetParameters(ost::MessageClass messageClass, std::uint32_t id,
                               ost::ScheduleParameters& parameters) override;
    ost::error_t Set(ost::MessageClass messageClass, std::uint32_t id, const ost::ScheduleSettings& settings,
                     const ost::ScheduleParameters* parameters, const char16_t* name) override;
    ost::error_t Delete(ost::MessageClass messageClass, std::uint32_t id) override;
    ost::error_t Next(ost::MessageClass& messageClass, std::uint32_t& id,
                      ost::ScheduleSettings& settings) override;

    void SetEnabled(bool enabled) override;
    std::uint32_t GetFrequency() override;
    void SetFrequency(std::uint32_t milliseconds) override;

    // Takes the earliest schedule that is due, and tells the local time at which it looked. One without a
    // period is gone then. Schedules may wait for the Internet; what the filter refuses stays due.
    std::optional<Key> TakeDue(ost::DateTime& now, bool online,
                               const std::function<bool(const Key&)>& filter);
    // When to look again: the next time on the grid of the frequency at which one may be due.
    tuva::DateTime NextLook(ost::DateTime now);

    bool Load(const ost::RegistryKey& key);  // false when some can't be understood
    void Save(ost::RegistryKey& key);

private:
    struct Entry {
        ost::ScheduleSettings settings;
        std::optional<ost::ScheduleParameters> parameters;
        tuva::DateTime planned;  // when its next run was
    };

    void FollowClockBack(tuva::DateTime now);  // under the lock

    const std::function<void()> changed_;
    std::mutex mutex_;
    std::map<Key, Entry> entries_;
    bool enabled_ = true;
    std::uint32_t frequency_ = 1000;
};

}  // namespace host
