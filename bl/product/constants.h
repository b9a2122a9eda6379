// Names and formats that only this product uses. Stored data depends on them.
#pragma once

#include <cstdint>

namespace bl::product {

inline constexpr char kMachineIdSection[] = "MachineId", kMachineIdName[] = "MachineId";

// For protected texts. The mark distinguishes damaged blocks from foreign ones. The entropy is no secret: the
// key is the machine's, so that every process of the product can use it.
inline constexpr std::uint8_t kMark[] = {'V', 'P', 'C', 1};
inline constexpr std::uint8_t kEntropy[] = {0x6B, 0x1F, 0xD4, 0x92, 0x3A, 0xE7, 0x58, 0x0C,
                                            0xB1, 0x46, 0x7D, 0xC9, 0x25, 0x8E, 0xF3, 0x60};

// Environment variable: items separated by ";".
inline constexpr char16_t kRebrandingParameters[] = u"RebrandingParameters";

}  // namespace bl::product
