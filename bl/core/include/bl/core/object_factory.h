// Objects of the module by class id.
#pragma once

#include <memory>

#include "bl/core/package.h"

namespace product_platform {

class factory_container;

// The container of the running product. Nobody has one before its start and after its end.
void PublishContainer(std::weak_ptr<factory_container> container);
std::shared_ptr<factory_container> PublishedContainer();

// The module's answer to the host: service objects, then logics that the host manages. 0x80000043 for an
// unknown class.
tuva::result_t GetObjectFactory(std::span<const Package* const> packages, tuva::ClassId clsid,
                                tuva::IObjectFactory** factory) noexcept;

}  // namespace product_platform
