// The stored data of components in a settings file. The name of a storage area is its class ID in eight
// hexadecimal digits. The portal client's registration is called "TOLK-agent".
#pragma once

#include <atomic>
#include <optional>

#include "settings_file.h"
#include "tuva/host/settings_control.h"

namespace host::migration {

std::optional<tuva::ClassId> AreaNamed(std::u16string_view name);

// Both throw on failure.
void AddArea(SettingsFileWriter& file, tuva::ClassId component, tuva::IStorage& area);
void AddPortalRegistration(SettingsFileWriter& file, Host& host);

class PersistentDataImporter final : public tuva::Implements<tuva::IPersistentDataImporter> {
public:
    explicit PersistentDataImporter(Host& host) : host_(host) {}

    // Stores each area completely or not at all.
    tuva::result_t Import(tuva::IStorage* persistentData) override;
    tuva::result_t result() const { return result_; }  // of the last import

private:
    void ImportEntry(tuva::IStorage& entry);

    Host& host_;
    std::atomic<tuva::result_t> result_ = tuva::sOk;
};

}  // namespace host::migration
