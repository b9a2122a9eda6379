#include "tuva/host/storage_passwords.h"

#include "tuva/exception.h"

namespace tuva::storage {
namespace {

using Replacement = std::function<variant_t(const variant_t&)>;

bool NamesPassword(std::string_view name) {
    return name.find("assword") != name.npos;
}

void Replace(IStorage& node, bool all, const Replacement& replacement) {
    std::uint32_t count = 0;
    string8_t name;
    Check(node.GetValuesCount(count));
    for (std::uint32_t i = 0; i < count; ++i) {
        Check(node.GetValueName(i, name));
        if (!all && !NamesPassword(name)) continue;
        variant_t value;
        Check(node.GetValue(i, value));
        Check(node.SetValue(name, replacement(value)));
    }
    Check(node.GetNodesCount(count));
    for (std::uint32_t i = 0; i < count; ++i) {
        InterfacePtr<IStorage> child;
        Check(node.GetNode(i, child));
        Check(child->GetName(name));
        Replace(*child, all || NamesPassword(name), replacement);
    }
}

}  // namespace

void ReplacePasswords(IStorage& node, const Replacement& replacement) {
    Replace(node, false, replacement);
}

}  // namespace tuva::storage
