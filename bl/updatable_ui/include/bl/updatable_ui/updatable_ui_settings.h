// The offer of an update of the user interface's files, one of the items of ipm::AppConfigSettings.
#pragma once

#include "tuva/structure.h"

namespace ipm {

struct UpdatableUiSettings {
    tuva::string8_t contentId;
    bool disableShow = false;
    tuva::string16_t indexUrl;
    tuva::string8_t indexChecksum;   // SHA-256 in hexadecimal
    tuva::string8_t expirationDate;  // "2027-1-31": from then on the product is as it was
    TUVA_RECORD(UpdatableUiSettings, 0xDA99FE35, contentId, disableShow, indexUrl, indexChecksum,
                expirationDate)
};

}  // namespace ipm
