/*
 * Reads numbers from a settings tree whose root node is Settings. FromHost takes the tree from the
 * settings source of the host, and FromFolder from a file in the given folder; both check the root
 * before they return a reader. Each reader holds one node and the path to it, which grows with
 * each step down and appears in error messages.
 */
#include "bl/core/updatable_settings_reader.h"

#include "tuva/host/packed_io.h"
#include "tuva/paths.h"
#include "tuva/text.h"

namespace product_platform {
namespace {

using namespace tuva;
using Reader = UpdatableSettingsReader;

constexpr char kRoot[] = "Settings";

}  // namespace

Reader Reader::FromHost(IServiceLocator& locator) {
    InterfacePtr<IStorage> tuned, root;
    Check(Get<IUpdatableSettingsSource>(locator)->GetSettings(tuned));
    if (Failed(tuned->GetNode(kRoot, root)))
        throw CheckFailedException() << "The updatable settings have no node " << kRoot;
    return {root, kRoot};
}

Reader Reader::FromFolder(IServiceLocator& locator, std::u16string_view folder) {
    const string16_t path = filesystem::JoinPath(folder, u"csprmz.xms");
    TUVA_TRACE(ModuleTracer(), 700) << "Try open squeezed file " << path;
    InterfacePtr<IIO> file;
    const result_t opened = Get<IPackedIOFactory>(locator)->OpenPackedFile(path, file);
    if (Failed(opened)) throw CheckResultFailedException(opened) << "Can't open " << path;
    InterfacePtr<IStorage> root;
    Check(Get<IXmlStorageFactory2>(locator)->CreateXmlStorageFromIO(file.get(), true, root));
    string8_t name;
    // FromHost looks for Settings as a child node, but here the root of the document itself must
    // have this name.
    Check(root->GetName(name));
    if (name != kRoot) throw CheckFailedException() << "The root of " << path << " is not " << kRoot;
    return {root, kRoot};
}

void Reader::Require(result_t result, std::string_view name) const {
    // If Needed is missing in Block, the message is "Needed at node Settings/Block", and the
    // exception keeps the result code.
    if (Failed(result)) throw ResultCodeException(result) << name << " at node " << path_;
}

std::optional<Reader> Reader::FindChild(std::string_view name) const {
    InterfacePtr<IStorage> child;
    const result_t result = node_->GetNode(name, child);
    // Only this result means that there is no child. Other failures throw, so a read error does
    // not pass for a missing setting.
    if (IsNotFound(result)) return std::nullopt;
    Require(result, name);
    return Reader(child, (path_ + "/").append(name));
}

Reader Reader::GetChild(std::string_view name) const {
    const auto child = FindChild(name);
    // Throws if there is no child, so the optional has a value when it is dereferenced.
    Require(child ? sOk : eNotFound, name);
    return *child;
}

std::uint32_t Reader::GetChildCount() const {
    std::uint32_t count = 0;
    Check(node_->GetNodesCount(count));
    return count;
}

Reader Reader::GetChild(std::uint32_t index) const {
    InterfacePtr<IStorage> child;
    Require(node_->GetNode(index, child), ToString(index));
    // The index becomes part of the path: the second item of Codes is Settings/Block/Codes/1.
    return {child, path_ + "/" + ToString(index)};
}

std::uint32_t Reader::ReadUInt32() const {
    std::uint32_t number = 0;
    auto value = variant_t::Ref(number);
    Require(node_->GetValue("", value), "value");
    return number;
}

std::uint32_t Reader::ReadUInt32(std::string_view name, std::uint32_t whenMissing) const {
    // A child node with this name takes precedence over a value of the node itself.
    if (const auto child = FindChild(name)) return child->ReadUInt32();
    std::uint32_t number = whenMissing;
    auto value = variant_t::Ref(number);
    // If the value is missing, number still holds whenMissing. A value that can't be read throws
    // and is not replaced by the default.
    if (const result_t result = node_->GetValue(name, value); !IsNotFound(result)) Require(result, name);
    return number;
}

}  // namespace product_platform
