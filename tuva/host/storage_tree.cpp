#include "tuva/host/storage_tree.h"

#include <charconv>

#include "tuva/exception.h"

namespace tuva::storage {
namespace {

void CheckName(std::string_view name, std::uint32_t members) {
    if (name.empty() || name.find_first_not_of("0123456789") != name.npos) return;
    std::uint32_t number = 0;
    const auto parsed = std::from_chars(name.data(), name.data() + name.size(), number);
    if (parsed.ec != std::errc() || number >= members) throw CheckResultFailedException(eOutOfRange);
}

void Copy(IStorage& source, IStorage& destination) {
    std::uint32_t nodes = 0, values = 0;
    Check(source.GetNodesCount(nodes));
    Check(source.GetValuesCount(values));
    string8_t name;
    for (std::uint32_t i = 0; i < nodes; ++i) {
        InterfacePtr<IStorage> from, to;
        Check(source.GetNode(i, from));
        Check(from->GetName(name));
        CheckName(name, nodes + values);
        // List nodes have no names, so add each one.
        Check(name.empty() ? destination.AppendNode(name, to) : GetOrAppendNode(destination, name, to));
        Copy(*from, *to);
    }
    for (std::uint32_t i = 0; i < values; ++i) {
        variant_t value;
        Check(source.GetValue(i, value));
        Check(source.GetValueName(i, name));
        CheckName(name, nodes + values);
        Check(destination.SetValue(name, value));
    }
}

}  // namespace

result_t GetOrAppendNode(IStorage& parent, std::string_view name, InterfacePtr<IStorage>& node) {
    const result_t found = parent.GetNode(name, node);
    return IsNotFound(found) ? parent.AppendNode(name, node) : found;
}

InterfacePtr<IStorage> OpenNode(IStorage& parent, std::string_view name) {
    InterfacePtr<IStorage> node;
    Check(GetOrAppendNode(parent, name, node));
    return node;
}

result_t ClearChildNodes(IStorage& node) {
    return Guarded(nullptr, [&] {
        std::uint32_t count = 0;
        Check(node.GetNodesCount(count));
        for (string8_t name; count > 0; --count) {
            Check(node.GetNodeName(0, name));
            Check(node.RemoveNode(name));
        }
    });
}

result_t CopyStorageTree(IStorage& source, IStorage& destination) {
    return Guarded(nullptr, [&] { Copy(source, destination); });
}

}  // namespace tuva::storage
