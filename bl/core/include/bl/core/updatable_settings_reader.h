// Reads settings that the server can change:
//
//   const auto block = UpdatableSettingsReader::FromHost(locator).FindChild("HungDetectorUpdatableParams");
//   if (block) seconds = block->ReadUInt32("HungDetectTimeoutSec", seconds);
#pragma once

#include <optional>

#include "tuva/host/storage.h"
#include "tuva/service_locator.h"

namespace product_platform {

// An element of the settings. Functions throw if a value is unreadable, or missing where required, and name
// its path.
class UpdatableSettingsReader {
public:
    // Both return the element "Settings", of the host's current settings or of "csprmz.xms" in a folder.
    static UpdatableSettingsReader FromHost(tuva::IServiceLocator& locator);
    static UpdatableSettingsReader FromFolder(tuva::IServiceLocator& locator, std::u16string_view folder);

    std::optional<UpdatableSettingsReader> FindChild(std::string_view name) const;
    UpdatableSettingsReader GetChild(std::string_view name) const;
    std::uint32_t GetChildCount() const;
    UpdatableSettingsReader GetChild(std::uint32_t index) const;

    std::uint32_t ReadUInt32() const;  // reads the element's text
    // Reads the child with this name, or else the attribute.
    std::uint32_t ReadUInt32(std::string_view name, std::uint32_t whenMissing) const;

private:
    UpdatableSettingsReader(tuva::InterfacePtr<tuva::IStorage> node, tuva::string8_t path)
        : node_(std::move(node)), path_(std::move(path)) {}
    void Require(tuva::result_t result, std::string_view name) const;

    tuva::InterfacePtr<tuva::IStorage> node_;
    tuva::string8_t path_;  // such as "Settings/Block"
};

}  // namespace product_platform
