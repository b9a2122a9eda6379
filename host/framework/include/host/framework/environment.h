// Names in texts, such as %ProductRoot%: the host's own, the product's in the registry, then those of
// Windows.
#pragma once

#include <map>
#include <mutex>

#include "tuva/host/environment.h"

namespace host {

class Environment final : public tuva::Implements<tuva::IEnvironment> {
public:
    // Values of the product stand below this key, under HKEY_LOCAL_MACHINE.
    explicit Environment(std::u16string productKey) : productKey_(std::move(productKey)) {}

    tuva::result_t ExpandEnvironmentVars(std::u16string_view text, tuva::string16_t& expanded) override;

    void Set(std::u16string_view name, std::u16string_view value);

private:
    bool Find(std::u16string_view name, std::u16string& value);

    const std::u16string productKey_;
    std::mutex mutex_;
    std::map<std::u16string, std::u16string> values_;  // by name in upper case
};

}  // namespace host
