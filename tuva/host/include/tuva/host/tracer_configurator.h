// How much a tracer writes, and where to. Found by a query on the tracer.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace tuva {

// Takes finished records. Several tracers may share one.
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
