#pragma once

#include "bl/migration/product_config.h"
#include "host/process/host.h"

namespace host::migration {

// Reads what SettingsFileWriter has put below "tuvaSettings".
class SettingsImporter final : public tuva::Implements<bl::upgrade::IOstrelSettingsImporter> {
public:
    explicit SettingsImporter(Host& host) : host_(host) {}

    tuva::result_t Import(const ost::RegistryKey& product, tuva::IStorage* settings,
                          tuva::InterfacePtr<bl::upgrade::IProductConfig>& config) override;

private:
    Host& host_;
};

}  // namespace host::migration
