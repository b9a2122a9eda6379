// A refresh of Windows takes the product's settings away; some are saved beforehand and come back.
#pragma once

#include "tuva/structure.h"

namespace product_platform {

// What "last_settings.xml" in the data folder holds.
struct RestorableSettings {
    bool useZeph = false;
    tuva::string8_t versionOfAcceptedEula;  // of the product; empty: not accepted
    std::uint32_t osMajorVersion = 0;
    std::uint32_t osMinorVersion = 0;
    TUVA_RECORD(RestorableSettings, 0xA74AC37F, useZeph, versionOfAcceptedEula, osMajorVersion,
                osMinorVersion)
};

struct IRestoreAfterWindowsRefresh : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAE37BA11};
    // 1: there was nothing to restore, or this installation has restored it already. What was saved under
    // another version of Windows is deleted, and that gives 0 too.
    virtual tuva::result_t Restore() = 0;
};

struct IRestoreAfterWindowsRefreshItems : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x57144405};
    // What the host's secure storage shall restore. Before Restore, and never at the same time.
    virtual tuva::result_t SetItems(tuva::vector_t<tuva::string16_t>&& items) = 0;
};

// Those items are back.
struct IRestoreAfterWindowsRefreshEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2D096EAC};
    virtual tuva::result_t OnRestoreAfterWindowsRefresh() = 0;
};

}  // namespace product_platform
