// For documents that have elements where a structure has fields: <entry><name>x</name></entry>.
#pragma once

#include "tuva/host/storage.h"

namespace tuva {

struct IValuesFreeStorageAdapterFactory : IObject {
    static constexpr InterfaceId kIid{0x6B1F5A3D};
    // In the adapter and all nodes below it, the value of a name is the text of the child node of that name.
    virtual result_t CreateValuesFreeStorageAdapter(IStorage* storage, InterfacePtr<IStorage>& adapter) = 0;
};

}  // namespace tuva
