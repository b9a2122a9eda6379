// Reads the serial numbers of disks.
#pragma once

#include "tuva/string.h"

// Gets the volume of Windows, such as "C:".
tuva::result_t GetSystemVolumeName(tuva::string16_t& volume);

// Gets the serial number of the volume's disk. It can be empty or contain any bytes. Requires administrator
// rights. Leaves `serial` unchanged if the volume has no disk.
tuva::result_t GetDiskSerialNumber(std::u16string_view volume, tuva::string8_t& serial);

// Swaps the bytes of each pair, as ATA disks do in their texts. An odd last byte stays.
void SwapBytePairs(tuva::string8_t& text);
