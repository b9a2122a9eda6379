// Another product of the maker that is installed beside this one.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

struct BaseProductInfo {
    tuva::string8_t productType;  // "hux"
    tuva::string8_t localization;
    tuva::string16_t installPath;
    tuva::string8_t registryRoot;
    tuva::string16_t info5;  // of its product information, passed on as it is
};

struct ICompatibleBaseProductController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3298AD61};
    virtual tuva::result_t IsInstallationCompleted(bool& completed) = 0;  // 1: there is no such product
    virtual tuva::result_t IsServiceRunning() = 0;                        // 1: no
    // 0x8000004C without such a product, 0x80000042 when one of the two doesn't want to work with the other.
    virtual tuva::result_t GetInfo(BaseProductInfo& info) = 0;
    virtual tuva::result_t StartProduct() = 0;
    virtual tuva::result_t ForceReinit() = 0;
};
