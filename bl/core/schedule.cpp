#include "bl/core/scheduler.h"

namespace product_platform {

Schedule::Schedule(std::uint32_t id, std::string_view name) {
    settings_.id = id;
    settings_.name = ost::String(name);
    settings_.singleRun = 1;
}

Schedule& Schedule::StartAt(tuva::DateTime utc) {
    settings_.firstRunTime = ost::ToSchedulerTime(utc);
    return *this;
}

Schedule& Schedule::NotBefore(tuva::DateTime utc) {
    const auto end = std::chrono::ceil<std::chrono::seconds>(Duration(utc.ticks()));
    return StartAt(tuva::DateTime(Duration(end).count()));
}

Schedule& Schedule::OnceAfter(Duration delay) {
    return StartAt(tuva::DateTime(tuva::DateTime::Now().ticks() + delay.count()));
}

Schedule& Schedule::Every(Duration period) {
    settings_.repeatMinutes =
        static_cast<std::uint32_t>(std::chrono::ceil<std::chrono::minutes>(period).count());
    return *this;
}

Schedule& Schedule::RepeatEverySeconds(std::chrono::seconds period) {
    settings_.periodSeconds = static_cast<std::uint32_t>(period.count());
    return *this;
}

Schedule& Schedule::WhenOnline() {
    settings_.waitForInternet = 1;
    return *this;
}

Schedule& Schedule::MakePersistent() {
    settings_.persistent = 1;
    return *this;
}

Schedule& Schedule::ClearSingleRun() {
    settings_.singleRun = 0;
    return *this;
}

}  // namespace product_platform
