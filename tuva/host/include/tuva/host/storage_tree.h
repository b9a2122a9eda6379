// Storages as whole trees.
#pragma once

#include "tuva/host/storage.h"

namespace tuva::storage {

// Opens a child node, or adds it where there is none.
result_t GetOrAppendNode(IStorage& parent, std::string_view name, InterfacePtr<IStorage>& node);
InterfacePtr<IStorage> OpenNode(IStorage& parent, std::string_view name);  // throws instead

result_t ClearChildNodes(IStorage& node);

// Copies all values and child nodes. What the destination has beside them stays. A failure ends the copy;
// what was copied by then stays too.
//
// A name of digits alone could be taken for an index: one that is no index of the source gives 0x8000005E.
result_t CopyStorageTree(IStorage& source, IStorage& destination);

}  // namespace tuva::storage
