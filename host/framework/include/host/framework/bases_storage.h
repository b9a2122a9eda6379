// Provides bases and data files from plain folders.
#pragma once

#include "tuva/host/bases_storage.h"
#include "tuva/host/environment.h"

namespace host {

class BasesStorages final : public tuva::Implements<tuva::IPathResolver, tuva::IBasesStorageFactory,
                                                    tuva::IFileSystemStorageFactory> {
public:
    explicit BasesStorages(tuva::InterfacePtr<tuva::IEnvironment> environment)
        : environment_(std::move(environment)) {}

    tuva::result_t ResolvePath(std::u16string_view name, tuva::string16_t& path) override;
    tuva::result_t OpenStorage(std::u16string_view path,
                               tuva::InterfacePtr<tuva::IItemStorage>& storage) override;

private:
    const tuva::InterfacePtr<tuva::IEnvironment> environment_;
};

}  // namespace host
