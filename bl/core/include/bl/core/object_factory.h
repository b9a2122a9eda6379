// Creates objects of the module by class ID.
#pragma once

#include <memory>

#include "bl/core/package.h"

namespace product_platform {

class factory_container;

// The product's container. Null before BlCore::Init and after the stop.
void PublishContainer(std::weak_ptr<factory_container> container);
std::shared_ptr<factory_container> PublishedContainer();

// For the host: provides factories for service objects and the logics that it manages. Returns 0x80000043 for
// an unknown class.
tuva::result_t GetObjectFactory(std::span<const Package* const> packages, tuva::ClassId clsid,
                                tuva::IObjectFactory** factory) noexcept;

}  // namespace product_platform
