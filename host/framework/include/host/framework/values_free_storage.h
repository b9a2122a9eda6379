// Reads and writes the text of child nodes as named values.
#pragma once

#include "tuva/host/values_free_storage.h"

namespace host {

class ValuesFreeStorageAdapterFactory final
    : public tuva::Implements<tuva::IValuesFreeStorageAdapterFactory> {
public:
    tuva::result_t CreateValuesFreeStorageAdapter(tuva::IStorage* storage,
                                                  tuva::InterfacePtr<tuva::IStorage>& adapter) override;
};

}  // namespace host
