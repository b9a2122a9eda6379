// Records and numbers as trace text.
#pragma once

#include <string>

#include "ostrel/record.h"

namespace ost {

// "name = value" for every field that isn't empty, and how many are. Secrets count as empty. Null: "(null)".
std::string SerializableToString(const Serializable* record);

enum class NumberForm { Both, Decimal, Hexadecimal };
// Numbers that look like flags or -1 are written in hexadecimal in any form.
std::string FormatUnsigned(std::uint64_t value, NumberForm form);
std::string FormatSigned(std::int64_t value);

}  // namespace ost
