#include "tuva/host/statistics.h"

#include <zlib.h>

#include <algorithm>
#include <charconv>
#include <stdexcept>

namespace tuva {

std::uint32_t StatisticsStreamId(std::string_view stream) {
    if (stream.size() >= 3 && stream.size() <= 10 && (stream.starts_with("0x") || stream.starts_with("0X"))) {
        std::uint32_t id = 0;
        std::from_chars(stream.data() + 2, stream.data() + stream.size(), id, 16);
        return id;
    }
    if (std::ranges::any_of(stream, [](unsigned char c) { return c >= 0x80; }))
        throw std::runtime_error("No ASCII symbols in range is allowed");
    return static_cast<std::uint32_t>(
        crc32_z(0, reinterpret_cast<const Bytef*>(stream.data()), stream.size()));
}

}  // namespace tuva
