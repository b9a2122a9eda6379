// What the firmware says of the machine's boards. Every call asks it anew.
#pragma once

#include <string>
#include <vector>

#include "tuva/string.h"

// The table as the firmware gives it: eight bytes about it, then its structures.
tuva::result_t ReadRawSmbiosTable(std::string& table);

struct SmbiosEntry {  // views into the table
    std::string_view formatted;
    std::vector<std::string_view> strings;

    std::uint8_t type() const { return static_cast<std::uint8_t>(formatted[0]); }
    // Strings count from 1; 0 is none, and so is one that isn't there.
    tuva::string8_t GetString(std::uint8_t number) const;
};

struct SmbiosTable {
    std::uint16_t version = 0;  // 0x0208 is 2.8
    std::vector<SmbiosEntry> entries;
};
// Throws for a table before version 2.0, and for one that ends inside a structure.
SmbiosTable ParseSmbiosTable(std::string_view table);

struct BaseboardInfo {
    tuva::string8_t manufacturer, product, version, serialNumber, assetTag, locationInChassis;
    std::uint16_t chassisHandle = 0;
    std::uint8_t featureFlags = 0;
    std::uint32_t boardType = 0;
};
// Throws when the table can't be read.
std::vector<BaseboardInfo> ReadBaseboards();

struct MotherboardInfo {
    tuva::string8_t manufacturer, product, serialNumber;
};
// Throws when the boards don't tell which one it is.
MotherboardInfo GetMotherboardInfo();
