#pragma once

#include <functional>
#include <optional>

#include "ostrel/records/profile.h"
#include "ostrel/registry.h"

namespace host {

// The tree of profiles, with "Product" as its root. Names ignore case.
class Profiles {
public:
    Profiles();  // as after the installation

    ost::cProfileEx& product() { return product_; }
    ost::cProfileEx* Find(std::string_view name);  // null if unknown
    // Also removes the profile's children.
    std::optional<ost::cProfileEx> Remove(std::string_view name);
    // Returns false if a part can't be read; that part is reset or left out.
    bool Load(const ost::RegistryKey& key);

    // Visits parents before their children.
    static void Visit(ost::cProfileEx& profile, const std::function<void(ost::cProfileEx&)>& action);

private:
    std::optional<ost::cProfileEx> Salvage(const ost::RegistryKey& key);

    ost::cProfileEx product_;
};

ost::cCfg DefaultConfig(const ost::String& type);

// These functions read or change the part of the profile that the record's type selects. Records of profiles
// and configurations change only the fields that their masks select, and never a task's state or result.
ost::error_t ReadPart(const ost::cProfileEx& profile, ost::Serializable& record);
ost::error_t ChangePart(ost::cProfile& profile, const ost::Serializable& record);

}  // namespace host
