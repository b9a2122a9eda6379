// Adapter for documents that store fields as elements: <entry><name>x</name></entry>.
#pragma once

#include "tuva/host/storage.h"

namespace tuva {

struct IValuesFreeStorageAdapterFactory : IObject {
    static constexpr InterfaceId kIid{0x6B1F5A3D};
    // In the adapter and the nodes below it, a named value is the text of the child node with that name.
    virtual result_t CreateValuesFreeStorageAdapter(IStorage* storage, InterfacePtr<IStorage>& adapter) = 0;
};

}  // namespace tuva
