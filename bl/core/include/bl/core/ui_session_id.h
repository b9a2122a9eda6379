// Identifies a connected user interface by its process and its Windows session.
#pragma once

#include "tuva/trace.h"

namespace product_platform {

enum class UiSessionId : std::int64_t {
    Any = -2,
    Invalid = -1,
};

constexpr UiSessionId MakeUiSessionId(std::uint32_t session, std::uint32_t process) {
    return UiSessionId{static_cast<std::int64_t>(std::uint64_t{process} << 32 | session)};
}
constexpr std::uint32_t WindowsSessionOf(UiSessionId id) {
    return static_cast<std::uint32_t>(id);
}

inline tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, UiSessionId id) {
    if (id == UiSessionId::Any) return out << "any";
    if (id == UiSessionId::Invalid) return out << "invalid";
    return out << static_cast<std::int64_t>(id);
}

}  // namespace product_platform
