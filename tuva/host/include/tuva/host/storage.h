// Trees of nodes with named values: persistent storage, the registry, XML and JSON.
#pragma once

#include <string_view>

#include "tuva/io.h"
#include "tuva/variant.h"

namespace tuva {

struct IStorage : IObject {
    // Returns 0x80010103 for missing nodes, 0x80010102 for missing values, and 0x8000005E for indexes past
    // the end.
    virtual result_t GetNode(std::string_view name, InterfacePtr<IStorage>& node) = 0;
    virtual result_t GetNode(std::uint32_t index, InterfacePtr<IStorage>& node) = 0;
    // Opens the node if it exists. In XML documents, always adds a new one.
    virtual result_t AppendNode(std::string_view name, InterfacePtr<IStorage>& node) = 0;
    virtual result_t RemoveNode(std::string_view name) = 0;  // with its subtree
    virtual result_t GetNodesCount(std::uint32_t& count) = 0;
    virtual result_t GetNodeName(std::uint32_t index, string8_t& name) = 0;
    virtual result_t GetName(string8_t& name) = 0;

    // The value named "" belongs to the node itself. An empty or null variant receives the stored type.
    // Others keep their type: the value is converted, or 0x8000005D is returned and nothing changes. For
    // them, a stored null counts as missing.
    virtual result_t GetValue(std::string_view name, variant_t& value) = 0;
    virtual result_t GetValue(std::uint32_t index, variant_t& value) = 0;
    virtual result_t SetValue(std::string_view name, const variant_t& value) = 0;
    virtual result_t GetValuesCount(std::uint32_t& count) = 0;
    virtual result_t GetValueName(std::uint32_t index, string8_t& name) = 0;
    virtual result_t Flush() = 0;
};

// Implemented by nodes of documents. The child nodes of a list have no names; AppendNode("") adds one.
struct IStorageList : IObject {
    static constexpr InterfaceId kIid{0x5E21C9A7};
    virtual result_t MakeList() = 0;
    virtual result_t IsList() = 0;  // 1: no
};

// The root node of the component that requests it.
struct IPersistentStorage : IStorage {
    static constexpr InterfaceId kIid{0x0EECD30A};
};

struct IRegistryStorageFactory : IObject {
    static constexpr InterfaceId kIid{0x65507D11};
    // `path` begins with "hklm\" or "HKEY_LOCAL_MACHINE\". Returns 0x80010103 if the key is missing and
    // `create` is false.
    virtual result_t CreateRegistryStorage(std::string_view path, InterfacePtr<IStorage>& node,
                                           bool create) = 0;
};

struct IRegistryPathAccess : IObject {
    static constexpr InterfaceId kIid{0x7000CE82};
    // `path` is a full path that begins with "HKEY_LOCAL_MACHINE".
    virtual result_t OpenKey(std::u16string_view path, InterfacePtr<IStorage>& key) = 0;
};

// The storage is a document's root element. Elements are nodes, attributes are named values, and an element's
// text is the value "". AppendNode always adds an element. Flush writes the document back, or returns
// 0x80000066 if it is read-only. Returns 0x80000046 for invalid XML.
struct IXmlStorageFactory2 : IObject {
    static constexpr InterfaceId kIid{0x47EAA67D};
    virtual result_t CreateXmlStorageFromIO(IIO* io, bool readOnly, InterfacePtr<IStorage>& storage) = 0;
};
struct IXmlStorageFactory : IXmlStorageFactory2 {
    using Extends = IXmlStorageFactory2;
    static constexpr InterfaceId kIid{0x570372FA};
    virtual result_t CreateXmlStorageFromFile(std::u16string_view path, bool readOnly,
                                              InterfacePtr<IStorage>& storage) = 0;
    // The text must outlive the storage.
    virtual result_t CreateXmlStorageFromString(string16_t& text, bool readOnly,
                                                InterfacePtr<IStorage>& storage) = 0;
};

// The storage is a document's top-level object. Members are values or nodes, and arrays are lists. Returns
// 0x80000046 for invalid JSON.
struct IJsonStorageFactory : IObject {
    static constexpr InterfaceId kIid{0x2D52630A};
    virtual result_t OpenJsonStorage(IIO* io, bool readOnly, InterfacePtr<IStorage>& storage) = 0;
};
struct IJsonStorageFactory2 : IJsonStorageFactory {
    using Extends = IJsonStorageFactory;
    static constexpr InterfaceId kIid{0xFA2D0570};
    // Creates an empty document. Flush writes it to `io`.
    virtual result_t CreateJsonStorage(IIO* io, bool pretty, InterfacePtr<IStorage>& storage) = 0;
};

// Values that the server can change: a node "Settings" with one node for each block.
struct IUpdatableSettingsSource : IObject {
    static constexpr InterfaceId kIid{0x76737806};
    virtual result_t GetSettings(InterfacePtr<IStorage>& settings) = 0;
};

// Storage for small values, identified by numbers. This host doesn't encrypt them.
struct INumberedValueStore : IObject {
    static constexpr InterfaceId kIid{0xC4A51CDE};
    virtual result_t Get(std::uint32_t number, vector_t<std::uint8_t>& bytes) = 0;
    virtual result_t Set(std::uint32_t number, std::span<const std::uint8_t> bytes) = 0;
};
struct ISecureStorageControl : IObject {  // implemented by the same object
    static constexpr InterfaceId kIid{0x6CE9DFED};
    virtual result_t RestoreItems(const vector_t<string16_t>& items, bool unifiedAppId) = 0;
    virtual result_t PrepareToStop() = 0;
};
struct IShutdown : IObject {
    static constexpr InterfaceId kIid{0xFE614BF3};
    virtual result_t Shutdown() = 0;
};

}  // namespace tuva
