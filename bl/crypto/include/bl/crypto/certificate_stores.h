// Lists the machine's certificate stores.
#pragma once

#include "tuva/vector.h"

namespace huxwend_common {

struct SystemStoreInfo {
    tuva::string16_t name;
    tuva::string16_t localizedName;  // empty if there is none
};

struct ISystemCertificateStores : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE76AF740};
    // Lists each name once. If a store can't be opened, its localized name is empty.
    virtual tuva::result_t EnumerateSystemStores(tuva::vector_t<SystemStoreInfo>& stores) = 0;
};

}  // namespace huxwend_common
