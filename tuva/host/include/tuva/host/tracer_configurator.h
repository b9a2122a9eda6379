// Level and channel of a tracer. Query the tracer for this interface.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace tuva {

// Receives complete records. Several tracers can share a channel.
struct ITracerChannel : IObject {
    static constexpr InterfaceId kIid{0x2C7E90B5};
    virtual void Write(std::uint32_t level, std::string_view text) = 0;
};

struct ITracerConfigurator : IObject {
    static constexpr InterfaceId kIid{0xFA0CE748};
    virtual result_t GetTraceLevel(std::uint32_t& level) = 0;
    virtual result_t SetTraceLevel(std::uint32_t level) = 0;
    virtual result_t GetTracerChannel(InterfacePtr<ITracerChannel>& channel) = 0;
    virtual result_t SetTracerChannel(ITracerChannel* channel) = 0;
};

}  // namespace tuva
