// Writes trace lines through the older framework.
#pragma once

#include <array>
#include <concepts>
#include <span>

#include "ostrel/root.h"
#include "ostrel/string.h"

namespace ost {

class TraceArgument {
public:
    template <std::integral T>
    TraceArgument(T number) : decimal_(std::to_string(number)), bits_(std::make_unsigned_t<T>(number)) {}
    TraceArgument(std::string_view text) : decimal_(text) {}
    TraceArgument(std::u16string_view text) : decimal_(ToUtf8(text)) {}

    // Supports directives such as "08X". Text and decimal numbers are written unchanged.
    std::string Format(std::string_view directive) const;

private:
    std::string decimal_;
    std::uint64_t bits_ = 0;
};

// Returns 0x80000040 without a root.
error_t WriteTrace(Object* object, std::uint32_t level, std::string_view format,
                   std::span<const TraceArgument> arguments);

}  // namespace ost

// The format may contain the directives of printf that end in d, s, S, u, or X.
template <class... Arguments>
ost::error_t ost_FormatString(ost::Object* object, std::uint32_t level, std::string_view format,
                              const Arguments&... arguments) {
    const std::array<ost::TraceArgument, sizeof...(arguments)> list{ost::TraceArgument(arguments)...};
    return ost::WriteTrace(object, level, format, list);
}
