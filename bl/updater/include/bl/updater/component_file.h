// A file that the updater has delivered, unpacked.
#pragma once

#include "tuva/io.h"
#include "tuva/service_locator.h"

namespace product_platform::updatable_component {

enum class LoadMode : std::uint32_t {
    BasesStorage = 0,       // an item of the bases storage `storageName`
    FileSystemStorage = 1,  // an item of %Data%
    SqueezedFile = 2,       // the name is a path, which may have %Variables%
};

class ComponentFile {
public:
    // Throws when the file can't be found, read or unpacked.
    ComponentFile(tuva::IServiceLocator& locator, std::u16string_view name, std::u16string_view storageName,
                  LoadMode mode);

    tuva::InterfacePtr<tuva::IIO> GetIO() const { return io_; }

private:
    tuva::InterfacePtr<tuva::IIO> io_;
};

}  // namespace product_platform::updatable_component
