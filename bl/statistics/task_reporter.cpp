#include "ostrel/records/profile.h"
#include "reporters.h"

namespace bl::statistics {

void TaskReporter::OnStateChanged(const ost::cProfileBase& profile) {
    constexpr std::uint32_t kFailedProfile = 4;  // type of error
    const tuva::string16_t name(profile.name.data(), profile.name.size());
    {
        std::scoped_lock lock(mutex_);
        if (profile.state == ost::TaskState::Running) reported_.erase(name);
        if (profile.state != ost::TaskState::Failed || !reported_.insert(name).second) return;
    }
    std::ignore =
        events_.Send({.error_type = kFailedProfile, .error_detail = profile.result, .error_info = name});
}

}  // namespace bl::statistics
