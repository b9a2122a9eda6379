// Factory functions for objects of the older framework.
#pragma once

#include "ostrel/task_manager.h"
#include "tuva/service_locator.h"

namespace bl::bridge {

std::unique_ptr<ost::ObjectBase> CreateProductLogic(ost::Object& object, std::uint32_t interfaceId);
std::unique_ptr<ost::ObjectBase> CreateNetDetectBridge(ost::Object& object, std::uint32_t interfaceId);

}  // namespace bl::bridge
