// The serial numbers of disks.
#pragma once

#include "tuva/string.h"

// The volume that holds Windows: "C:".
tuva::result_t GetSystemVolumeName(tuva::string16_t& volume);

// Of the disk that holds the volume: any bytes, blanks included, or none. Needs an administrator's rights.
// `serial` stays as it was when the volume has no disk.
tuva::result_t GetDiskSerialNumber(std::u16string_view volume, tuva::string8_t& serial);

// Disks keep their texts as words, and not every driver turns them round. An odd last byte stays.
void SwapBytePairs(tuva::string8_t& text);
