#include "bl/core/service_persistent_storage.h"

#include <cstring>

#include "tuva/hex.h"
#include "tuva/host/storage_tree.h"

namespace product_platform {
namespace {

using namespace tuva;
using storage::OpenNode;

// A node among the records; capital letters distinguish it from their keys.
constexpr std::string_view kSequenceNode = "8F241F98FA5746329F62B261AB9D8398";

// Node names can't contain every character of a key.
string8_t Encode(std::string_view key) {
    return ToLowerHexString({reinterpret_cast<const std::uint8_t*>(key.data()), key.size()});
}

bool IsEncoded(std::string_view name) {
    return name.size() % 2 == 0 && name.find_first_not_of("0123456789abcdef") == name.npos;
}

string8_t Decode(std::string_view name) {
    const vector_t<std::uint8_t> key = DecodeHexText(string16_t(name.begin(), name.end()));
    return string8_t(key.begin(), key.end());
}

}  // namespace

BlServicePersistentStorage::BlServicePersistentStorage(IServiceLocator& locator, std::string_view store)
    : locator_(&locator),
      serializer_(locator),
      records_(OpenNode(*OpenNode(*Get<IPersistentStorage>(locator), "BLRoot"), store)) {}

bool BlServicePersistentStorage::LoadBytes(std::string_view key, vector_t<std::uint8_t>& bytes) const {
    InterfacePtr<IStorage> node, content;
    variant_t value = variant_t::Ref(bytes);
    return Succeeded(records_->GetNode(Encode(key), node)) && Succeeded(node->GetNode("Content", content)) &&
           Succeeded(content->GetValue("Value", value));
}

void BlServicePersistentStorage::Deserialize(const vector_t<std::uint8_t>& bytes, void* record,
                                             const SerObjDescriptor& descriptor) const {
    const auto serializer = TryGet<IBinarySerializer>(*locator_);
    if (!serializer) throw SystemException(eInterfaceNotSupported, u"IBinarySerializer not available");
    const auto size = static_cast<std::uint32_t>(bytes.size());
    const result_t result = serializer->Deserialize(record, descriptor, bytes.data(), size);
    if (result != sOk) throw SystemException(result, u"Can not deserialize");
}

void BlServicePersistentStorage::SaveBytes(std::string_view key, const vector_t<std::uint8_t>& bytes) {
    Check(OpenNode(*OpenNode(*records_, Encode(key)), "Content")->SetValue("Value", bytes));
    Check(records_->Flush());
}

bool BlServicePersistentStorage::Remove(std::string_view key, Key fate) {
    const string8_t name = Encode(key);
    InterfacePtr<IStorage> node;
    if (Failed(records_->GetNode(name, node)) || Failed(node->RemoveNode("Content"))) return false;
    if (fate == Key::Forget) std::ignore = records_->RemoveNode(name);
    Check(records_->Flush());
    return true;
}

std::vector<string8_t> BlServicePersistentStorage::GetKeys() const {
    std::vector<string8_t> keys;
    std::uint32_t count = 0;
    if (Failed(records_->GetNodesCount(count))) return keys;
    for (string8_t name; count-- > 0;)
        if (Succeeded(records_->GetNodeName(count, name)) && IsEncoded(name)) keys.push_back(Decode(name));
    return keys;
}

std::uint32_t BlServicePersistentStorage::NextSequence() {
    const auto node = OpenNode(*records_, kSequenceNode);
    vector_t<std::uint8_t> bytes;
    variant_t value = variant_t::Ref(bytes);
    std::uint32_t number = ~0u;
    if (Succeeded(node->GetValue("Sequence", value)) && bytes.size() == sizeof(number))
        std::memcpy(&number, bytes.data(), sizeof(number));
    number = number < 0x7FFFFFFF ? number + 1 : 0;
    bytes.resize(sizeof(number));
    std::memcpy(bytes.data(), &number, sizeof(number));
    Check(node->SetValue("Sequence", bytes));
    Check(records_->Flush());
    return number;
}

}  // namespace product_platform
