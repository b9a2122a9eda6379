// Console commands for Wi-Fi protection.
#pragma once

#include <string>

#include "host/process/package.h"

namespace host::wifi {

std::string DescribeProtection(Console& console);
void DescribeQuestionAndBalloons(Console& console);
void TellOfProtection(Console& console);

extern const Command kProtect;

}  // namespace host::wifi
