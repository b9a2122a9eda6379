#pragma once

#include "bl/migration/product_config.h"
#include "host/process/host.h"

namespace host::migration {

// Reads what SettingsFileWriter has put below "tuvaSettings". Anybody may have edited a user's file, so what
// is not the user's choice is taken only from that of an upgrade.
class SettingsImporter final : public tuva::Implements<bl::upgrade::IOstrelSettingsImporter> {
public:
    explicit SettingsImporter(Host& host) : host_(host) {}

    void SetUpgrading(bool upgrading) { upgrading_ = upgrading; }

    tuva::result_t Import(const ost::RegistryKey& product, tuva::IStorage* settings,
                          tuva::InterfacePtr<bl::upgrade::IProductConfig>& config) override;

private:
    Host& host_;
    bool upgrading_ = false;  // no user can import before that is over
};

}  // namespace host::migration
