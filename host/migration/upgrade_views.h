// The two installations of an upgrade, as the module's upgraders see them.
#pragma once

#include "old_installation.h"
#include "tuva/host/upgrade.h"

namespace host::migration {

// They borrow the host and the old installation.
struct UpgradeViews {
    UpgradeViews(Host& host, OldInstallation& old);

    const tuva::InterfacePtr<tuva::IPersistentDataSet> oldData, newData;
    const tuva::InterfacePtr<tuva::ISettingsStore> oldDefaults, oldSettings, newDefaults, newSettings;
};

}  // namespace host::migration
