// Another product of the vendor on the same machine.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

struct BaseProductInfo {
    tuva::string8_t productType;  // for example "hux"
    tuva::string8_t localization;
    tuva::string16_t installPath;
    tuva::string8_t registryRoot;
    tuva::string16_t info5;  // from its product information, unchanged
};

struct ICompatibleBaseProductController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3298AD61};
    virtual tuva::result_t IsInstallationCompleted(bool& completed) = 0;  // 1 if GetInfo fails
    virtual tuva::result_t IsServiceRunning() = 0;                        // 1 if not
    // Returns 0x8000004C if the product is missing, not fully installed, or unsupported, and 0x80000042 if
    // either product rejects the other.
    virtual tuva::result_t GetInfo(BaseProductInfo& info) = 0;
    virtual tuva::result_t StartProduct() = 0;
    virtual tuva::result_t ForceReinit() = 0;
};
