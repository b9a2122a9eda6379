// Saves some settings before a refresh of Windows deletes them, and restores them afterwards.
#pragma once

#include "tuva/structure.h"

namespace product_platform {

// Contents of "last_settings.xml" in the data folder.
struct RestorableSettings {
    bool useZeph = false;
    tuva::string8_t versionOfAcceptedEula;  // product version; empty: not accepted
    std::uint32_t osMajorVersion = 0;
    std::uint32_t osMinorVersion = 0;
    TUVA_RECORD(RestorableSettings, 0xA74AC37F, useZeph, versionOfAcceptedEula, osMajorVersion,
                osMinorVersion)
};

struct IRestoreAfterWindowsRefresh : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAE37BA11};
    // Returns 1 if Windows wasn't refreshed, or this installation has already restored the settings. Settings
    // that were saved under another version of Windows are deleted, which returns 0.
    virtual tuva::result_t Restore() = 0;
};

struct IRestoreAfterWindowsRefreshItems : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x57144405};
    // Sets what the host's secure storage must restore. Call this before Restore, never concurrently.
    virtual tuva::result_t SetItems(tuva::vector_t<tuva::string16_t>&& items) = 0;
};

// Fired when those items are restored.
struct IRestoreAfterWindowsRefreshEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2D096EAC};
    virtual tuva::result_t OnRestoreAfterWindowsRefresh() = 0;
};

}  // namespace product_platform
