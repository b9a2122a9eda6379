// The command "upgrade" restarts the service. The start first moves storage areas and profiles aside
// (old_installation.h), and then installs new program files. It keeps the logics' registry values, except
// those about the old version.
//
// The upgraders that upgrade.cpp lists run before any logic exists. The profiles, and all other services and
// storage areas, are transferred in a settings file through IProductSettingsUpgrader. So new settings records
// and areas are migrated automatically. If one needs corrections, write an upgrader, and add it to that list.
// The host's own flags and trace channels are passed to their owners.
//
// A user's export is the same file without stored data and secrets. Secrets are Secret<> fields in records of
// the older framework, and fields whose name contains "assword" in all others. Besides the profiles, the file
// contains only services that are defined as isUsersChoice, and whether tasks are on. An import applies
// nothing else, whoever wrote the file. ServiceDefinition::restore replaces imported values that a file must
// not choose.
#pragma once

#include <string>

#include "host/process/host.h"

namespace host::migration {

// If an upgrade is pending, the start runs all upgraders of the module, and the console shows their results.
// The start fails if the old data can't be read or the new data can't be stored; the next start tries again.
void PrepareUpgrade(Host& host);

std::string DescribeFailure(tuva::result_t result);

}  // namespace host::migration
