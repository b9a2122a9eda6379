// Information that identifies this device.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

struct ISystemInformation : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7F157C47};
    virtual tuva::result_t GetOsId(tuva::string8_t& id) = 0;
    virtual tuva::result_t GetDiskId(std::u16string_view drive, tuva::string8_t& id) = 0;  // "C:"
};

struct ITestModeSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCB2B0796};
    virtual tuva::result_t AreTestValuesAllowed() = 0;  // 0: yes, 1: no
};
