// Information about custom builds of this product and others, from "cbi.dll" in the product's folder.
#pragma once

#include "tuva/datetime.h"
#include "tuva/vector.h"

struct AppInfo {
    struct Numbers {
        std::uint32_t first = 0, second = 0;
    };
    struct NumberedTexts {
        std::uint32_t number = 0;
        tuva::vector_t<tuva::string8_t> texts;
        std::uint32_t option = 0;
    };

    tuva::string8_t name;
    std::uint32_t number = 0;
    tuva::DateTime date;
    std::uint32_t kind = 0;
    std::uint32_t applicationId = 0;
    tuva::string8_t text1;
    tuva::string8_t text2;
    bool flag = false;
    tuva::vector_t<Numbers> list1;
    tuva::vector_t<Numbers> list2;
    tuva::vector_t<NumberedTexts> list3;  // two texts and an option
    tuva::vector_t<NumberedTexts> list4;  // six texts
    tuva::vector_t<NumberedTexts> list5;  // one text
};

// Functions for a single build return 0x8000004C if it is unknown.
struct ICustomBuildInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x04383D48};
    virtual tuva::result_t CheckCustomBuildInfoVersion() = 0;
    virtual tuva::result_t GetApplicationId(std::uint32_t& id) = 0;
    virtual tuva::result_t GetCurrentAppInfo(AppInfo& info) = 0;
    virtual tuva::result_t GetAppInfo(const char* productType, const char* slotId, AppInfo& info) = 0;
    // The slot "Primary" comes first.
    virtual tuva::result_t GetAppInfos(const char* productType, tuva::vector_t<AppInfo>& infos,
                                       tuva::vector_t<tuva::string8_t>& slotIds) = 0;
};
