#include "schedules.h"

#include <algorithm>

namespace host {

using namespace ost;
using ost::error_t;

namespace {

constexpr std::int64_t kTolerance = 60;  // clocks are often corrected by a few seconds
constexpr std::int64_t kDay = 24 * 60 * 60;
constexpr char16_t kPlanned[] = u"plannedUtc";

std::int64_t PeriodOf(const ScheduleSettings& settings) {
    const std::int64_t seconds = PeriodInSeconds(settings);
    return seconds ? seconds : std::int64_t{settings.repeatMinutes} * 60;
}

// Returns the first time after `now` that is a whole number of periods after `from`.
DateTime Following(DateTime from, std::int64_t period, DateTime now) {
    const std::int64_t passed = std::max<std::int64_t>(SecondsBetween(from, now), 0);
    return Shift(from, (passed / period + 1) * period);
}

DateTime FirstRun(const ScheduleSettings& settings, DateTime now) {
    const DateTime wanted = settings.nextRunTime == kNoTime ? settings.firstRunTime : settings.nextRunTime;
    const std::int64_t period = PeriodOf(settings);
    if (wanted == kNoTime) return Shift(now, period);
    // Callers that request "now" read the clock a moment ago, and shouldn't wait a whole period.
    return period && SecondsBetween(wanted, now) > 0 ? Following(wanted, period, now) : wanted;
}

}  // namespace

error_t Schedules::Get(MessageClass messageClass, std::uint32_t id, ScheduleSettings* settings) {
    std::scoped_lock lock(mutex_);
    const auto found = entries_.find({messageClass, id});
    if (found == entries_.end()) return eNotFound;
    if (settings) *settings = found->second.settings;
    return sOk;
}

error_t Schedules::GetParameters(MessageClass messageClass, std::uint32_t id,
                                 ScheduleParameters& parameters) {
    std::scoped_lock lock(mutex_);
    const auto found = entries_.find({messageClass, id});
    if (found == entries_.end() || !found->second.parameters) return eNotFound;
    parameters = *found->second.parameters;
    return sOk;
}

error_t Schedules::Set(MessageClass messageClass, std::uint32_t id, const ScheduleSettings& settings,
                       const ScheduleParameters* parameters, const char16_t* name) {
    Entry entry{.settings = settings, .planned = tuva::DateTime::Now()};
    entry.settings.id = id;
    entry.settings.nextRunTime = FirstRun(settings, ToSchedulerTime(entry.planned));
    if (name) entry.settings.name = name;
    if (parameters) entry.parameters = *parameters;
    {
        std::scoped_lock lock(mutex_);
        entries_.insert_or_assign(Key{messageClass, id}, std::move(entry));
    }
    changed_();
    return sOk;
}

error_t Schedules::Delete(MessageClass messageClass, std::uint32_t id) {
    {
        std::scoped_lock lock(mutex_);
        if (!entries_.erase({messageClass, id})) return eNotFound;
    }
    changed_();
    return sOk;
}

error_t Schedules::Next(MessageClass& messageClass, std::uint32_t& id, ScheduleSettings& settings) {
    std::scoped_lock lock(mutex_);
    const auto next = entries_.upper_bound({messageClass, id});
    if (next == entries_.end()) return eNotFound;
    messageClass = next->first.messageClass;
    id = next->first.id;
    settings = next->second.settings;
    return sOk;
}

void Schedules::SetEnabled(bool enabled) {
    {
        std::scoped_lock lock(mutex_);
        enabled_ = enabled;
    }
    changed_();
}

std::uint32_t Schedules::GetFrequency() {
    std::scoped_lock lock(mutex_);
    return frequency_;
}

void Schedules::SetFrequency(std::uint32_t milliseconds) {
    {
        std::scoped_lock lock(mutex_);
        frequency_ = std::max(milliseconds, 1u);
    }
    changed_();
}

std::optional<Schedules::Key> Schedules::TakeDue(DateTime& now, bool online,
                                                 const std::function<bool(const Key&)>& filter) {
    std::scoped_lock lock(mutex_);
    // Read the clock under the lock: while waiting, an entry may have been added, or the clock set.
    const tuva::DateTime utc = tuva::DateTime::Now();
    now = ToSchedulerTime(utc);
    FollowClockBack(utc);
    if (!enabled_) return {};
    auto due = entries_.end();
    for (auto entry = entries_.begin(); entry != entries_.end(); ++entry) {
        const ScheduleSettings& settings = entry->second.settings;
        if (settings.nextRunTime > now || (settings.waitForInternet && !online) || !filter(entry->first))
            continue;
        if (due == entries_.end() || settings.nextRunTime < due->second.settings.nextRunTime) due = entry;
    }
    if (due == entries_.end()) return {};
    const Key key = due->first;
    ScheduleSettings& settings = due->second.settings;
    if (const std::int64_t period = PeriodOf(settings)) {
        settings.nextRunTime = Following(settings.nextRunTime, period, now);
        due->second.planned = utc;
    } else {
        entries_.erase(due);
    }
    return key;
}

// If the clock was set back to more than a minute before a schedule was planned, the schedule keeps its
// delay, not its date. Those with a period of whole days move only by whole days, to keep their time of day.
void Schedules::FollowClockBack(tuva::DateTime now) {
    for (auto& [key, entry] : entries_) {
        DateTime& next = entry.settings.nextRunTime;
        std::int64_t back = entry.planned.ToEpochSeconds() - now.ToEpochSeconds();
        if (back <= kTolerance || next == kNever) continue;
        if (const std::int64_t period = PeriodOf(entry.settings); period && period % kDay == 0)
            back -= back % kDay;
        next = Shift(next, -back);
        entry.planned = now;
    }
}

tuva::DateTime Schedules::NextLook(DateTime now) {
    std::scoped_lock lock(mutex_);
    DateTime next = kNever;
    for (const auto& [key, entry] : entries_)
        if (entry.settings.nextRunTime > now) next = std::min(next, entry.settings.nextRunTime);
    if (next == kNever) return tuva::DateTime::Invalid();
    const std::uint64_t grid = std::uint64_t{frequency_} * 10'000;
    // Around a change to or from daylight saving time, the converted time may be too late or already past.
    const tuva::DateTime found = FromSchedulerTime(next);
    const std::uint64_t late = std::max<std::int64_t>(SecondsBetween(next, ToSchedulerTime(found)), 0);
    const std::uint64_t ticks =
        std::max(found.ticks() - late * tuva::DateTime::kPerSecond, tuva::DateTime::Now().ticks() + 1);
    return tuva::DateTime((ticks + grid - 1) / grid * grid);
}

bool Schedules::Load(const RegistryKey& key) {
    std::scoped_lock lock(mutex_);
    bool whole = true;
    for (const RegistryKey& stored : key.keys) {
        const RegistryValue* const messageClass = stored.FindValue(u"class");
        Entry entry;
        if (!messageClass || Failed(ReadRecord(entry.settings, stored))) {
            whole = false;
            continue;
        }
        if (const RegistryKey* const parameters = stored.Find(u"parameters"))
            whole &= Succeeded(ReadRecord(entry.parameters.emplace(), *parameters));
        if (const RegistryValue* const planned = stored.FindValue(kPlanned))
            entry.planned = tuva::DateTime(planned->Number().value_or(0));
        const MessageClass owner{static_cast<std::uint32_t>(messageClass->Number().value_or(0))};
        const std::uint32_t id = entry.settings.id;
        entries_.insert_or_assign(Key{owner, id}, std::move(entry));
    }
    return whole;
}

void Schedules::Save(RegistryKey& key) {
    std::scoped_lock lock(mutex_);
    for (const auto& [owner, entry] : entries_) {
        RegistryKey& stored = key.keys.emplace_back();
        stored.name = String(std::to_string(key.keys.size()));
        stored.SetValue({u"class", static_cast<std::uint32_t>(owner.messageClass)});
        const std::uint64_t planned = entry.planned.ticks();
        stored.SetValue({kPlanned, ValueType::UInt64, &planned, sizeof(planned)});
        WriteRecord(entry.settings, stored);
        if (entry.parameters) WriteRecord(*entry.parameters, stored.Create(u"parameters"));
    }
}

}  // namespace host
