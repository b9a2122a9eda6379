// Operations on whole storage trees.
#pragma once

#include "tuva/host/storage.h"

namespace tuva::storage {

// Opens a child node, or adds it if it is missing.
result_t GetOrAppendNode(IStorage& parent, std::string_view name, InterfacePtr<IStorage>& node);
InterfacePtr<IStorage> OpenNode(IStorage& parent, std::string_view name);  // throws on failure

result_t ClearChildNodes(IStorage& node);

// Copies all values and child nodes. Other contents of the destination remain. After a failure, the part
// already copied remains, too.
//
// Returns 0x8000005E if a name is a number, unless the number is below the count of values and child nodes in
// the same node.
result_t CopyStorageTree(IStorage& source, IStorage& destination);

}  // namespace tuva::storage
