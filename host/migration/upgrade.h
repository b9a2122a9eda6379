// The command "upgrade" sets storage areas and profiles aside (old_installation.h), and the next start begins
// with none, and with new files of the program. What the logics have noted in the registry stays.
//
// Before any logic exists, PrepareUpgrade calls the upgraders that upgrade.cpp lists; all other services and
// storage areas, and the profiles, travel in a settings file through IProductSettingsUpgrader. So a new
// settings record or area is carried over by itself, and one that needs correcting gets an upgrader and a
// line in that list. What the host itself keeps, its flags and trace channels, is handed to their owners.
//
// A user's export is the same file without stored data and secrets: in a record of the older framework a
// secret is a Secret<>, in any other its name contains "assword". Of services it holds only those that are
// defined as isUsersChoice, and of tasks whether they are on. An import takes no more from it, whoever has
// written it: what no user can choose in such a service's record, its definition restores.
#pragma once

#include <string>

#include "host/process/host.h"

namespace host::migration {

// When an upgrade is pending, has the start run every upgrader of the module, and tell the console how each
// has fared. The start fails when the old data can't be read or the new can't be stored; the next one tries
// again.
void PrepareUpgrade(Host& host);

// Of an upgrader or an import, in plain words.
std::string DescribeFailure(tuva::result_t result);

}  // namespace host::migration
