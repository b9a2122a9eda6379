// The data behind a storage, and its conversion to bytes, JSON, and XML.
#pragma once

#include <memory>

#include "tuva/variant.h"

namespace host {

struct Node {
    // `place` numbers values and nodes together, so that bytes and JSON keep their order.
    struct Value {
        tuva::string8_t name;
        tuva::variant_t value;  // owns its data
        std::uint32_t place;
    };
    tuva::string8_t name;
    std::vector<Value> values;
    std::vector<std::shared_ptr<Node>> nodes;
    std::uint32_t place = 0;
    std::uint32_t depth = 0;
    bool list = false;  // child nodes have no names
    bool removed = false;

    void Add(std::string_view valueName, tuva::variant_t value);
    // Throws if the tree would become too deep to be read again.
    Node& Append(std::string_view nodeName);
    const tuva::variant_t* Find(std::string_view valueName) const;

    template <class OnValue, class OnNode>
    void ForEach(OnValue onValue, OnNode onNode) const {
        auto value = values.begin();
        for (const auto& node : nodes) {
            for (; value != values.end() && value->place < node->place; ++value) onValue(*value);
            onNode(*node);
        }
        for (; value != values.end(); ++value) onValue(*value);
    }

private:
    std::uint32_t members_ = 0;
};

// Readers throw 0x8000005C, 0x8000005D, or 0x80000046 for damaged data, and 0x8000005E (XML: 0x80000046) for
// data that is nested too deeply.
using Tree = std::shared_ptr<Node>;

tuva::string8_t ToBytes(const Node& root);  // keeps the exact types and order
Tree FromBytes(std::string_view bytes);

tuva::string8_t ToJson(const Node& root, bool pretty);
Tree FromJson(std::string_view text);

tuva::string8_t ToXml(const Node& root);
Tree FromXml(std::string_view text);

// Assigns a value to `target`. An empty or null target adopts the value's type. Other targets keep their
// type; the result is 0x80010102 for null, and 0x8000005D if the value doesn't fit. In a document, text can
// represent a bool, number, time, or bytes.
tuva::result_t Convert(const tuva::variant_t& value, bool document, tuva::variant_t& target);

// Returns a value as text for a document, in UTF-8 that is valid except for unpaired surrogates.
tuva::string8_t ToText(const tuva::variant_t& value);
tuva::string8_t ValidText(std::string_view text);

}  // namespace host
