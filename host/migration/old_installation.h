// The stored data of the version before an upgrade, and the functions that move it aside.
//
// A note in the data folder records the progress of the upgrade. It is updated after the old data is copied,
// and before the new installation is emptied, so the next start can repeat an interrupted upgrade. All
// functions throw std::runtime_error on disk failures.
#pragma once

#include <map>
#include <optional>

#include "host/process/host.h"
#include "ostrel/records/profile.h"

namespace host::migration {

void RequestUpgrade(std::string_view oldVersion);
// Call this before any store is open. For a pending upgrade, moves the storage areas and profiles aside, and
// removes the logics' registry values about the old version.
void MakeRoomForUpgrade();
// Removes updates that would restore files of the old version.
void RemoveUpdates();
// Returns the version of the old settings from MakeRoomForUpgrade to EndUpgrade.
std::optional<std::string> PendingUpgrade();
void EndUpgrade();

// Keys below HKLM.
std::u16string DataKey();
std::u16string OldDataKey();

// Reads all old files when created, because an upgrader would treat unreadable data as missing.
struct OldInstallation {
    explicit OldInstallation(Host& host);

    PersistentStorages storages;
    tuva::InterfacePtr<tuva::IPersistentStorage> hostArea;
    std::map<tuva::ClassId, tuva::InterfacePtr<tuva::IPersistentStorage>> areas;  // of components
    tuva::InterfacePtr<ServiceManager> services;
    std::optional<ost::cProfileEx> product;
};

}  // namespace host::migration
