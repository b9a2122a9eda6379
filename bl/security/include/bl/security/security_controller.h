// Whether a change may be made. Where the product's password protects it, the user is asked first, and the
// call waits for his answer. A failure is no approval, and leaves `approved` as it was.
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
    // A further structure of this type asks for an administrator's password.
    static constexpr tuva::SerId kForAdministrators{0x01040EF9};

    tuva::vector_t<ProfileChange> profiles;
    tuva::vector_t<tuva::any_struct_t> second, third, fourth;  // the host's own; anything there is a change
    tuva::vector_t<tuva::any_struct_t> settings;
    tuva::vector_t<tuva::any_struct_t> further;
};

// A structure and the id of its type, borrowed from its owner.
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
    // Asks nobody. Leaves `reason` as it is for a change that needs no approval.
    virtual tuva::result_t GetReasonForChangeSettings(
        std::string_view profileName, const ost::Blob& profile,
        std::optional<secure_desktop_request_reason>& reason) = 0;
    virtual tuva::result_t IsApprovedOther(bool& approved) = 0;  // always
};

}  // namespace huxwend_common::secure_desktop
