// Converts records and numbers to text for traces.
#pragma once

#include <string>

#include "ostrel/record.h"

namespace ost {

// Lists numbers and ost::Strings as "name = value". Only counts zeros, empty strings, and secrets. Null
// becomes "(null)".
std::string SerializableToString(const Serializable* record);

enum class NumberForm { Both, Decimal, Hexadecimal };
// Numbers that look like flags or -1 are always written in hexadecimal.
std::string FormatUnsigned(std::uint64_t value, NumberForm form);
std::string FormatSigned(std::int64_t value);

}  // namespace ost
