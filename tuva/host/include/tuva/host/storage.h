// Nodes with named child nodes and named values: persistent storage, registry, XML and JSON alike.
#pragma once

#include <string_view>

#include "tuva/io.h"
#include "tuva/variant.h"

namespace tuva {

struct IStorage : IObject {
    // A missing node gives 0x80010103, a missing value 0x80010102, an index past the end 0x8000005E.
    virtual result_t GetNode(std::string_view name, InterfacePtr<IStorage>& node) = 0;
    virtual result_t GetNode(std::uint32_t index, InterfacePtr<IStorage>& node) = 0;
    virtual result_t AppendNode(std::string_view name, InterfacePtr<IStorage>& node) = 0;  // or opens it
    virtual result_t RemoveNode(std::string_view name) = 0;  // with everything below
    virtual result_t GetNodesCount(std::uint32_t& count) = 0;
    virtual result_t GetNodeName(std::uint32_t index, string8_t& name) = 0;
    virtual result_t GetName(string8_t& name) = 0;

    // The value named "" is the node's own. An empty variant takes the stored type. One that holds or refers
    // to something keeps its type: the value converts, or gives 0x8000005D and changes nothing.
    virtual result_t GetValue(std::string_view name, variant_t& value) = 0;
    virtual result_t GetValue(std::uint32_t index, variant_t& value) = 0;
    virtual result_t SetValue(std::string_view name, const variant_t& value) = 0;
    virtual result_t GetValuesCount(std::uint32_t& count) = 0;
    virtual result_t GetValueName(std::uint32_t index, string8_t& name) = 0;
    virtual result_t Flush() = 0;
};

// Served by the nodes of documents. The child nodes of a list have no names: AppendNode("") adds one.
struct IStorageList : IObject {
    static constexpr InterfaceId kIid{0x5E21C9A7};
    virtual result_t MakeList() = 0;
    virtual result_t IsList() = 0;  // 1: no
};

// The root node of the component that asks for it.
struct IPersistentStorage : IStorage {
    static constexpr InterfaceId kIid{0x0EECD30A};
};

struct IRegistryStorageFactory : IObject {
    static constexpr InterfaceId kIid{0x65507D11};
    // The path begins with "hklm\". Without `create` a missing key gives 0x80010103.
    virtual result_t CreateRegistryStorage(std::string_view path, InterfacePtr<IStorage>& node,
                                           bool create) = 0;
};

struct IRegistryPathAccess : IObject {
    static constexpr InterfaceId kIid{0x7000CE82};
    // The whole path, from "HKEY_LOCAL_MACHINE" on.
    virtual result_t OpenKey(std::u16string_view path, InterfacePtr<IStorage>& key) = 0;
};

// The storage is the root element of a document: an element is a node, an attribute a named value, the text
// of an element the value "". AppendNode always adds an element. Flush writes the document back, unless it is
// read-only: 0x80000066. Text that is no XML gives 0x80000046.
struct IXmlStorageFactory2 : IObject {
    static constexpr InterfaceId kIid{0x47EAA67D};
    virtual result_t CreateXmlStorageFromIO(IIO* io, bool readOnly, InterfacePtr<IStorage>& storage) = 0;
};
struct IXmlStorageFactory : IXmlStorageFactory2 {
    using Extends = IXmlStorageFactory2;
    static constexpr InterfaceId kIid{0x570372FA};
    virtual result_t CreateXmlStorageFromFile(std::u16string_view path, bool readOnly,
                                              InterfacePtr<IStorage>& storage) = 0;
    // The text has to live longer than the storage.
    virtual result_t CreateXmlStorageFromString(string16_t& text, bool readOnly,
                                                InterfacePtr<IStorage>& storage) = 0;
};

// The storage is a document's object: a member is a value or a node, an array a list. Text that is no JSON
// gives 0x80000046.
struct IJsonStorageFactory : IObject {
    static constexpr InterfaceId kIid{0x2D52630A};
    virtual result_t OpenJsonStorage(IIO* io, bool readOnly, InterfacePtr<IStorage>& storage) = 0;
};
struct IJsonStorageFactory2 : IJsonStorageFactory {
    using Extends = IJsonStorageFactory;
    static constexpr InterfaceId kIid{0xFA2D0570};
    // An empty document; Flush writes it into the IO.
    virtual result_t CreateJsonStorage(IIO* io, bool pretty, InterfacePtr<IStorage>& storage) = 0;
};

// Values that the server tunes: node "Settings", then one node for each block.
struct IUpdatableSettingsSource : IObject {
    static constexpr InterfaceId kIid{0x76737806};
    virtual result_t GetSettings(InterfacePtr<IStorage>& settings) = 0;
};

// Small values under numbers, kept safe.
struct INumberedValueStore : IObject {
    static constexpr InterfaceId kIid{0xC4A51CDE};
    virtual result_t Get(std::uint32_t number, vector_t<std::uint8_t>& bytes) = 0;
    virtual result_t Set(std::uint32_t number, std::span<const std::uint8_t> bytes) = 0;
};
struct ISecureStorageControl : IObject {  // an interface of the same object
    static constexpr InterfaceId kIid{0x6CE9DFED};
    virtual result_t RestoreItems(const vector_t<string16_t>& items, bool unifiedAppId) = 0;
    virtual result_t PrepareToStop() = 0;
};
struct IShutdown : IObject {
    static constexpr InterfaceId kIid{0xFE614BF3};
    virtual result_t Shutdown() = 0;
};

}  // namespace tuva
