#pragma once

#include "host/process/package.h"

namespace host::ui {

void InstallTheme();
extern const Command kTheme;

}  // namespace host::ui
