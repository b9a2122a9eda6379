#include "bl/core/context.h"

#include <cstdio>

namespace product_platform {
namespace {

constexpr char kResult[] = "tuva.result";

std::string DescribeUnknown(tuva::InterfaceId iid, tuva::ClassId clsid) {
    char text[64];
    std::snprintf(text, sizeof(text), "Unknown logic (iid=0x%08X, clsid=0x%08X)", Code(iid), Code(clsid));
    return text;
}

}  // namespace

UnknownLogic::UnknownLogic(tuva::InterfaceId iid, tuva::ClassId clsid, Location where)
    : tuva::exception(DescribeUnknown(iid, clsid), where) {
    SetProperty(kResult, static_cast<std::int32_t>(tuva::eClassNotFound));
}

ProductStopping::ProductStopping(Location where) : tuva::exception("Product stopping", where) {
    SetProperty(kResult, static_cast<std::int32_t>(tuva::eInvalidState));
}

}  // namespace product_platform
