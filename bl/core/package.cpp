#include "bl/core/package.h"

#include "bl/core/persistent_storage.h"

namespace product_platform {
extern const LogicRecord kPersistentStorage;
}

namespace bl::core {
namespace {

using namespace product_platform;

constexpr const LogicRecord* kLogics[] = {&kPersistentStorage};

constexpr ServiceObject kObjects[] = {
    {tuva::ClassId{0xAE855A6D},
     [](tuva::IServiceLocator& locator) -> ServiceObject::Object {
         return CreateRegistryPersistentStorage(locator);
     }},
};

}  // namespace

extern const Package kPackage{kLogics, kObjects};

}  // namespace bl::core
