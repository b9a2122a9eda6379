// Gives the module's upgraders access to the old and the new installation.
#pragma once

#include "old_installation.h"
#include "tuva/host/upgrade.h"

namespace host::migration {

// The host and the old installation must outlive the views.
struct UpgradeViews {
    UpgradeViews(Host& host, OldInstallation& old);

    const tuva::InterfacePtr<tuva::IPersistentDataSet> oldData, newData;
    const tuva::InterfacePtr<tuva::ISettingsStore> oldDefaults, oldSettings, newDefaults, newSettings;
};

}  // namespace host::migration
