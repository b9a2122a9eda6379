// The machine's stores of certificates.
#pragma once

#include "tuva/vector.h"

namespace huxwend_common {

struct SystemStoreInfo {
    tuva::string16_t name;
    tuva::string16_t localizedName;  // empty when it has none
};

struct ISystemCertificateStores : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE76AF740};
    // Each name once. Stores that can't be read are no failure.
    virtual tuva::result_t EnumerateSystemStores(tuva::vector_t<SystemStoreInfo>& stores) = 0;
};

}  // namespace huxwend_common
