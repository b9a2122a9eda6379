#pragma once

#include "bl/migration/product_config.h"
#include "host/process/host.h"

namespace host::migration {

// Reads the settings that SettingsFileWriter has written to "tuvaSettings". Anyone may have edited a user's
// file, so settings that users can't choose are applied only during upgrades.
class SettingsImporter final : public tuva::Implements<bl::upgrade::IOstrelSettingsImporter> {
public:
    explicit SettingsImporter(Host& host) : host_(host) {}

    void SetUpgrading(bool upgrading) { upgrading_ = upgrading; }

    tuva::result_t Import(const ost::RegistryKey& product, tuva::IStorage* settings,
                          tuva::InterfacePtr<bl::upgrade::IProductConfig>& config) override;

private:
    Host& host_;
    bool upgrading_ = false;  // users can't import during an upgrade
};

}  // namespace host::migration
