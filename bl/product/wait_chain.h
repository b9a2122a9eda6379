// What a thread waits for, and what that waits for.
#pragma once

#include <cstdint>
#include <string>

namespace tuva {
struct ITracer;
}

namespace bl::product {

// As commands that show it in a debugger. Empty where the system can't tell.
std::string DescribeWaitChain(std::uint32_t threadId, tuva::ITracer* tracer);

}  // namespace bl::product
