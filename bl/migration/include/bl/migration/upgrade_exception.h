#pragma once

#include "ostrel/error.h"
#include "tuva/exception.h"

namespace bl::upgrade {

// Ends a migration with a code of the older framework. Only SettingsUpgraderBase catches it.
class UpgradeException : public tuva::ResultCodeException {
public:
    explicit UpgradeException(ost::error_t error, Location where = Location::current())
        : ResultCodeException(tuva::Result(Code(error)), {}, where) {}

    ost::error_t error() const { return ost::error_t{Code(GetResultCode())}; }
    tuva::string16_t GetDescription() const override { return description_; }
};

// Converts a code to a signed number, as some traces show it.
constexpr std::int32_t Signed(ost::error_t error) {
    return static_cast<std::int32_t>(Code(error));
}

}  // namespace bl::upgrade
