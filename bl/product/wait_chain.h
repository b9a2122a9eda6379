// Describes the objects and threads that a thread waits for.
#pragma once

#include <cstdint>
#include <string>

namespace tuva {
struct ITracer;
}

namespace bl::product {

// Returns debugger commands that print the chain, or an empty text if it can't be read.
std::string DescribeWaitChain(std::uint32_t threadId, tuva::ITracer* tracer);

}  // namespace bl::product
