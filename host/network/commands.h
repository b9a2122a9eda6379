/*
 * Shares the network commands and the functions that describe its state with the package table
 * that registers them.
 */
#pragma once

#include "host/process/package.h"

namespace host::network {

extern const Command kNet, kNetCost, kNetProxy, kNetLimit, kHosts, kProxy, kProxyLogin;

std::string DescribeNetwork(Console& console);
std::string DescribeCost(Console& console);
void TellOfNetwork(Console& console);
void DescribeProxyQuestion(Console& console);

}  // namespace host::network
