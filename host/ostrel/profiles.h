#pragma once

#include <functional>
#include <optional>

#include "ostrel/records/profile.h"
#include "ostrel/registry.h"

namespace host {

// The tree of profiles, with "Product" at its top. Names are compared without case.
class Profiles {
public:
    Profiles();  // those of a fresh installation

    ost::cProfileEx& product() { return product_; }
    ost::cProfileEx* Find(std::string_view name);  // null when it is unknown
    // Takes the profile out of the tree, with its children.
    std::optional<ost::cProfileEx> Remove(std::string_view name);
    // False when some of it can't be understood; that part is as after the installation, or is left out.
    bool Load(const ost::RegistryKey& key);

    // Parents first.
    static void Visit(ost::cProfileEx& profile, const std::function<void(ost::cProfileEx&)>& action);

private:
    std::optional<ost::cProfileEx> Salvage(const ost::RegistryKey& key);

    ost::cProfileEx product_;
};

// What a task of this type starts from.
ost::cCfg DefaultConfig(const ost::String& type);

// Fills the record with the part of the profile that its type means, or changes that part. A profile or a
// configuration changes the members that its masks select; the host's own members stay.
ost::error_t ReadPart(const ost::cProfileEx& profile, ost::Serializable& record);
ost::error_t ChangePart(ost::cProfile& profile, const ost::Serializable& record);

}  // namespace host
