#include "bl/core/context.h"

#include <cstdio>

namespace product_platform {
namespace {

constexpr char kResult[] = "tuva.result";

}  // namespace

UnknownLogic::UnknownLogic(tuva::InterfaceId iid, tuva::ClassId clsid, Location where)
    : tuva::exception(where) {
    std::snprintf(text_, sizeof(text_), "Unknown logic (iid=0x%08X, clsid=0x%08X)", Code(iid), Code(clsid));
    SetProperty(kResult, static_cast<std::int32_t>(tuva::eClassNotFound));
}

ProductStopping::ProductStopping(Location where) : tuva::exception(where) {
    SetProperty(kResult, static_cast<std::int32_t>(tuva::eInvalidState));
}

}  // namespace product_platform
