// Describes the product to other logics and to the reputation network.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

struct IProductInformationProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBE583ADC};
    virtual tuva::result_t GetProductType(tuva::string16_t& type) = 0;  // "vesp"
    virtual tuva::result_t GetProductName(tuva::string16_t& name) = 0;
    virtual tuva::result_t GetProductVersion(tuva::string16_t& version) = 0;
    virtual bool UseUnifiedAppId() = 0;
};

struct ZephProductInfo {
    std::uint32_t type = 0;
    std::uint32_t major = 0, minor = 0, build = 0, revision = 0;
    std::uint32_t hotfix = 0;
};
struct IZephProductInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6876983F};
    virtual tuva::result_t GetProductInfo(ZephProductInfo& info) = 0;
};
