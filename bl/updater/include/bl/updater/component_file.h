// Opens and unpacks a file that the updater can replace.
#pragma once

#include "tuva/io.h"
#include "tuva/service_locator.h"

namespace product_platform::updatable_component {

enum class LoadMode : std::uint32_t {
    BasesStorage = 0,       // an item in the bases storage `storageName`
    FileSystemStorage = 1,  // an item in the folder %Data%
    SqueezedFile = 2,       // `name` is a path, which may contain %Variables%
};

class ComponentFile {
public:
    // Throws if the file can't be found, read or unpacked.
    ComponentFile(tuva::IServiceLocator& locator, std::u16string_view name, std::u16string_view storageName,
                  LoadMode mode);

    tuva::InterfacePtr<tuva::IIO> GetIO() const { return io_; }

private:
    tuva::InterfacePtr<tuva::IIO> io_;
};

}  // namespace product_platform::updatable_component
