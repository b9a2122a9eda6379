// Offer to update the user interface's files, an element of ipm::AppConfigSettings::settings.
#pragma once

#include "tuva/structure.h"

namespace ipm {

struct UpdatableUiSettings {
    tuva::string8_t contentId;
    bool disableShow = false;
    tuva::string16_t indexUrl;
    tuva::string8_t indexChecksum;   // SHA-256 in hexadecimal
    tuva::string8_t expirationDate;  // "2027-1-31": the update is rolled back on this day
    TUVA_RECORD(UpdatableUiSettings, 0xDA99FE35, contentId, disableShow, indexUrl, indexChecksum,
                expirationDate)
};

}  // namespace ipm
