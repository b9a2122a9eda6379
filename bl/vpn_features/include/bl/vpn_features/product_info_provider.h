// Describes this installation: its ID, version, locale, and variables.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace tuva {
struct IEnvironment;
}

namespace vesp {

struct IVespProductInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x082D2BAA};
    // "00112233-4455-6677-8899-AABBCCDDEEFF", derived from the machine's IDs. Failures leave `id` unchanged.
    virtual tuva::result_t GetInstallationId(tuva::string16_t& id) = 0;
    virtual tuva::result_t CopyInstallationId(tuva::string16_t& id) = 0;  // the same
    virtual tuva::result_t GetProductVersion(tuva::string16_t& version) = 0;
    virtual tuva::result_t GetProductHotfix(tuva::string16_t& hotfix) = 0;  // empty if there is none
};

struct VpnServiceInfo {
    tuva::string8_t customerLanguage;
    tuva::string8_t customerCountry;  // empty if the locale has none
};

struct IVpnServiceInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8C714756};
    virtual tuva::result_t GetVpnServiceInfo(VpnServiceInfo& info) = 0;
};

// Expands the product's variables for its other processes.
struct IVespEnvironment : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x767D5EBB};
    virtual tuva::result_t ExpandEnvironmentVars(std::u16string_view text, tuva::string16_t& expanded) = 0;
};

// Returns `otherwise` if the installation has no Ziva ID.
tuva::string8_t GetZivaId(tuva::IEnvironment* environment, std::string_view otherwise = {});

}  // namespace vesp
