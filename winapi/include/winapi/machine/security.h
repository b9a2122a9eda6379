#pragma once

#include <string>
#include <vector>

#include "winapi/types.h"

namespace winapi {

struct AccessEntry {
    bool allow = true;
    BYTE flags = 0;  // inheritance flags
    DWORD mask = 0;
    std::string sid;  // such as "S-1-1-0"

    bool operator==(const AccessEntry&) const = default;
};

// Owner and access list of a file, key or named object, with SIDs as text.
struct SecurityInfo {
    std::string owner;
    bool hasDacl = false;  // false: everyone has access
    bool isProtected = false;
    std::vector<AccessEntry> entries;
    std::string label;  // integrity label; never enforced
};

inline constexpr char kEveryone[] = "S-1-1-0";
inline constexpr char kLocalSystem[] = "S-1-5-18";
inline constexpr char kAdministrators[] = "S-1-5-32-544";
inline constexpr char kUsers[] = "S-1-5-32-545";

}  // namespace winapi
