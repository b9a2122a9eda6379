// Checks whether a change is allowed. If the product's password protects it, or an administrator must approve
// it, the call may ask the user and wait for the answer. A failed call doesn't approve, and leaves `approved`
// unchanged.
#pragma once

#include <optional>

#include "bl/security/secure_desktop.h"
#include "ostrel/blob.h"
#include "tuva/structure.h"

namespace huxwend_common::secure_desktop {

struct ProfileChange {
    tuva::string8_t name;
    ost::Blob profile;
};

struct AggregatedSettingsChange {
    // A structure of this type in `further` requests an administrator's password.
    static constexpr tuva::SerId kForAdministrators{0x01040EF9};

    tuva::vector_t<ProfileChange> profiles;
    tuva::vector_t<tuva::any_struct_t> second, third, fourth;  // defined by the host; any element is a change
    tuva::vector_t<tuva::any_struct_t> settings;
    tuva::vector_t<tuva::any_struct_t> further;
};

// Refers to a structure and its type ID, without owning it.
struct SettingsReference {
    explicit SettingsReference(const tuva::any_struct_t& held) : instance(held.get()), id(held.GetSerId()) {}
    template <tuva::Serializable T>
    explicit SettingsReference(const T& record) : instance(&record), id(T::kSerId) {}

    const void* instance;
    tuva::SerId id;
};

struct ISecurityController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBD5F8D26};
    virtual tuva::result_t IsApprovedChangeSettings(SettingsReference settings, bool& approved) = 0;
    virtual tuva::result_t IsApprovedChangeAggregatedSettings(const AggregatedSettingsChange& changes,
                                                              bool& approved) = 0;
    // Doesn't ask the user. Leaves `reason` unchanged if no approval is needed.
    virtual tuva::result_t GetReasonForChangeSettings(
        std::string_view profileName, const ost::Blob& profile,
        std::optional<secure_desktop_request_reason>& reason) = 0;
    virtual tuva::result_t IsApprovedOther(bool& approved) = 0;  // always approves
};

}  // namespace huxwend_common::secure_desktop
