// Expands names such as %ProductRoot%: first the host's own, then the product's in the registry, then those
// of Windows.
#pragma once

#include <map>
#include <mutex>

#include "tuva/host/environment.h"

namespace host {

class Environment final : public tuva::Implements<tuva::IEnvironment> {
public:
    // The product's values are in this key, relative to HKEY_LOCAL_MACHINE.
    explicit Environment(std::u16string productKey) : productKey_(std::move(productKey)) {}

    tuva::result_t ExpandEnvironmentVars(std::u16string_view text, tuva::string16_t& expanded) override;

    void Set(std::u16string_view name, std::u16string_view value);

private:
    bool Find(std::u16string_view name, std::u16string& value);

    const std::u16string productKey_;
    std::mutex mutex_;
    std::map<std::u16string, std::u16string> values_;  // by uppercase name
};

}  // namespace host
