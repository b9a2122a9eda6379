// XML and JSON documents as storages.
#pragma once

#include "tuva/storage.h"

namespace host {

class JsonStorageFactory final : public tuva::Implements<tuva::IJsonStorageFactory2> {
public:
    tuva::result_t OpenJsonStorage(tuva::IIO* io, bool readOnly,
                                   tuva::InterfacePtr<tuva::IStorage>& storage) override;
    tuva::result_t CreateJsonStorage(tuva::IIO* io, bool pretty,
                                     tuva::InterfacePtr<tuva::IStorage>& storage) override;
};

}  // namespace host
