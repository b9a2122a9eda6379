#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>

#include "ostrel/records/schedule.h"
#include "ostrel/registry.h"
#include "ostrel/task_manager.h"

namespace host {

// Schedules of the module and of profiles.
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

    // Returns the earliest due schedule, and removes it if it has no period. Sets `now` to the local time of
    // the check. Schedules that wait for the Internet, or that the filter rejects, stay due.
    std::optional<Key> TakeDue(ost::DateTime& now, bool online,
                               const std::function<bool(const Key&)>& filter);
    // Returns the time of the next check: the first multiple of the frequency at which a schedule may be due.
    tuva::DateTime NextLook(ost::DateTime now);

    bool Load(const ost::RegistryKey& key);  // false if a part can't be read
    void Save(ost::RegistryKey& key);

private:
    struct Entry {
        ost::ScheduleSettings settings;
        std::optional<ost::ScheduleParameters> parameters;
        tuva::DateTime planned;  // when the next run was planned
    };

    void FollowClockBack(tuva::DateTime now);  // needs the lock

    const std::function<void()> changed_;
    std::mutex mutex_;
    std::map<Key, Entry> entries_;
    bool enabled_ = true;
    std::uint32_t frequency_ = 1000;
};

}  // namespace host
