// What the version before an upgrade has stored, and how it gets there.
//
// A note in the data folder says how far the upgrade is. The old data is copied before the note says so, and
// the new installation is emptied only after that: wherever it is cut off, the next start can do it again.
// All here throws std::runtime_error when the disk refuses.
#pragma once

#include <map>
#include <optional>

#include "host/process/host.h"
#include "ostrel/records/profile.h"

namespace host::migration {

void RequestUpgrade(std::string_view oldVersion);
// Before any store is open. When an upgrade is due, sets the old data aside and leaves only what the logics
// have noted, except of the old version.
void MakeRoomForUpgrade();
// Else they would bring files of the old version back.
void RemoveUpdates();
// The version of the old settings, until the upgrade has ended.
std::optional<std::string> PendingUpgrade();
void EndUpgrade();

// Below HKLM.
std::u16string DataKey();
std::u16string OldDataKey();

// It is read at once: an upgrader would take what can't be read for missing.
struct OldInstallation {
    explicit OldInstallation(Host& host);

    PersistentStorages storages;
    tuva::InterfacePtr<tuva::IPersistentStorage> hostArea;
    std::map<tuva::ClassId, tuva::InterfacePtr<tuva::IPersistentStorage>> areas;  // of components
    tuva::InterfacePtr<ServiceManager> services;
    std::optional<ost::cProfileEx> product;
};

}  // namespace host::migration
