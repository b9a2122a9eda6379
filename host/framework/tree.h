// The data behind a storage, and its forms as bytes, JSON and XML.
#pragma once

#include <memory>

#include "tuva/variant.h"

namespace host {

struct Node {
    // Values and nodes count together, so that a text form can keep their order.
    struct Value {
        tuva::string8_t name;
        tuva::variant_t value;  // owns what it holds
        std::uint32_t place;
    };
    tuva::string8_t name;
    std::vector<Value> values;
    std::vector<std::shared_ptr<Node>> nodes;
    std::uint32_t place = 0;
    std::uint32_t depth = 0;
    bool list = false;  // of nodes without names
    bool removed = false;

    void Add(std::string_view valueName, tuva::variant_t value);
    // Throws when the tree gets deeper than any form of it can be read again.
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

// Readers throw 0x8000005C, 0x8000005D or 0x80000046 for what is damaged, cut or nested too deep.
using Tree = std::shared_ptr<Node>;

tuva::string8_t ToBytes(const Node& root);  // types and order are kept exactly
Tree FromBytes(std::string_view bytes);

tuva::string8_t ToJson(const Node& root, bool pretty);
Tree FromJson(std::string_view text);

tuva::string8_t ToXml(const Node& root);
Tree FromXml(std::string_view text);

// Puts a value into `target`. An empty target takes it as it is, any other one keeps its type: 0x8000005D
// when the value does not fit. In a document a text can stand for a number, a time or bytes.
tuva::result_t Convert(const tuva::variant_t& value, bool document, tuva::variant_t& target);

// A value as documents write it, always valid UTF-8.
tuva::string8_t ToText(const tuva::variant_t& value);
tuva::string8_t ValidText(std::string_view text);

}  // namespace host
