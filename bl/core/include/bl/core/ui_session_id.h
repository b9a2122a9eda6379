// The user interfaces that are connected to the product.
#pragma once

#include "tuva/trace.h"

namespace product_platform {

enum class UiSessionId : std::int64_t {
    Any = -2,
    Invalid = -1,
};

inline tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, UiSessionId id) {
    if (id == UiSessionId::Any) return out << "any";
    if (id == UiSessionId::Invalid) return out << "invalid";
    return out << static_cast<std::int64_t>(id);
}

}  // namespace product_platform
