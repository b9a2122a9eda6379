// Reads the firmware's data about the machine's boards. Nothing is cached.
#pragma once

#include <string>
#include <vector>

#include "tuva/string.h"

// Reads the raw table: a header of eight bytes, then the structures.
tuva::result_t ReadRawSmbiosTable(std::string& table);

struct SmbiosEntry {  // views into the table
    std::string_view formatted;
    std::vector<std::string_view> strings;

    std::uint8_t type() const { return static_cast<std::uint8_t>(formatted[0]); }
    // Numbers start at 1. Returns an empty text for 0 and unknown numbers.
    tuva::string8_t GetString(std::uint8_t number) const;
};

struct SmbiosTable {
    std::uint16_t version = 0;  // 0x0208 is 2.8
    std::vector<SmbiosEntry> entries;
};
// Throws if the version is below 2.0, or a structure's formatted area is cut off.
SmbiosTable ParseSmbiosTable(std::string_view table);

struct BaseboardInfo {
    tuva::string8_t manufacturer, product, version, serialNumber, assetTag, locationInChassis;
    std::uint16_t chassisHandle = 0;
    std::uint8_t featureFlags = 0;
    std::uint32_t boardType = 0;
};
// Throws if the table can't be read.
std::vector<BaseboardInfo> ReadBaseboards();

struct MotherboardInfo {
    tuva::string8_t manufacturer, product, serialNumber;
};
// Throws if the motherboard can't be determined.
MotherboardInfo GetMotherboardInfo();
