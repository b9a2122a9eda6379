// Data that the engine of in-product messages gets from the module, and notifications about changes.
#pragma once

#include "tuva/host/ipm_component.h"
#include "tuva/variant.h"

namespace ipm_pdk {

struct FilteringParam {
    tuva::string8_t name;
    tuva::variant_t value;
};

// Facts about this installation that filters can use.
struct IFilteringParamsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x12716F76};
    virtual tuva::result_t GetAllParams(tuva::vector_t<FilteringParam>& params) = 0;  // only existing ones
    virtual tuva::result_t GetParam(std::string_view name,
                                    tuva::variant_t& value) = 0;  // 0x8000004C: missing
};

inline constexpr char kLocalizationParam[] = "Localization";
inline constexpr tuva::result_t sContentUpdateRequired = tuva::Result(0x300000);

// Implemented by the engine.
struct IIpmParamsManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2A5F042C};
    // Returns 0x300000 if the server may have other content for the new values.
    virtual tuva::result_t InvalidateParams(const tuva::vector_t<tuva::string8_t>& names) = 0;
};

struct StaticContentDescriptor {
    std::uint32_t index = 0;
    tuva::SerId contentTypeId{};
    tuva::string16_t reserved;
    tuva::string8_t filter;
};

// Content that was shipped with the product.
struct IStaticContentHolder : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB650FD2D};
    virtual tuva::result_t GetDescriptors(tuva::vector_t<StaticContentDescriptor>& descriptors) = 0;
    virtual tuva::result_t GetContent(std::uint32_t index, tuva::InterfacePtr<IContent>& content) = 0;
};

// Converts the name of a content type to its ID. Versions of a type have different names, but the same ID.
struct IContentVersionConverter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x617EEB91};
    virtual tuva::result_t ConvertToSerId(std::string_view text, tuva::SerId& type) = 0;
};

}  // namespace ipm_pdk
