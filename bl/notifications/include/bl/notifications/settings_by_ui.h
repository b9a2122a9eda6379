// Changes of task settings by the user.
#pragma once

#include "ostrel/records/config.h"
#include "tuva/events.h"

namespace product_platform {

struct ISettingsChangedByUiEmulator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x34C350DB};
    // `settings` is a whole configuration, or only its member `settings`.
    virtual tuva::result_t OnSettingsChangedByUi(const char* profile,
                                                 const ost::Serializable& oldConfiguration,
                                                 const ost::Serializable& settings, std::int32_t level) = 0;
};

// Fired asynchronously, with copies of both configurations.
struct ISettingsChangedByUIAsyncEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2ADCB7E5};
    virtual tuva::result_t OnSettingsChangedByUIAsync(std::string_view profile, const ost::cCfg& before,
                                                      const ost::cCfg& now) = 0;
};

}  // namespace product_platform
