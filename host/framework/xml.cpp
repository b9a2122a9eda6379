#include "tuva/xml.h"

#include <boost/property_tree/ptree.hpp>
#include <charconv>

#include "tree.h"
#include "tuva/exception.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

namespace {

// Attributes with this suffix contain the types of other values, except UTF-16 text.
constexpr std::string_view kTypeSuffix = ".type";
constexpr std::pair<VariantType, std::string_view> kTypeNames[] = {
    {VariantType::Null, "null"},     {VariantType::Bool, "bool"},       {VariantType::Int8, "int8"},
    {VariantType::Int16, "int16"},   {VariantType::Int32, "int32"},     {VariantType::Int64, "int64"},
    {VariantType::UInt8, "uint8"},   {VariantType::UInt16, "uint16"},   {VariantType::UInt32, "uint32"},
    {VariantType::UInt64, "uint64"}, {VariantType::Double, "double"},   {VariantType::DateTime, "time"},
    {VariantType::Bytes, "bytes"},   {VariantType::String8, "string8"},
};

bool IsNameUnit(char c) {
    return c < 0 || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}
bool IsInnerNameUnit(char c) {
    return IsNameUnit(c) || (c >= '0' && c <= '9') || c == '-' || c == '.' || c == ':';
}

// Encodes any text as an XML name: "_" represents empty text, and "_x0020_" a space.
string8_t EncodeName(std::string_view name) {
    if (name.empty()) return "_";
    string8_t encoded;
    for (std::size_t i = 0; i < name.size(); ++i) {
        const std::string_view rest = name.substr(i);
        const bool misleading = name == "_" || rest.starts_with("_x") || rest == kTypeSuffix;
        if (!misleading && (IsNameUnit(name[i]) || (i > 0 && IsInnerNameUnit(name[i])))) {
            encoded += name[i];
        } else {
            encoded += "_x";
            Append(encoded, static_cast<unsigned char>(name[i]), {.width = 4, .base = 16, .fill = '0'});
            encoded += '_';
        }
    }
    return encoded;
}

string8_t DecodeName(std::string_view encoded) {
    if (encoded == "_") return {};
    string8_t name;
    while (!encoded.empty()) {
        unsigned char code = 0;
        const char* const digits = encoded.data() + 2;
        if (encoded.size() >= 7 && encoded.starts_with("_x") && encoded[6] == '_' &&
            std::from_chars(digits, digits + 4, code, 16).ptr == digits + 4) {
            name += static_cast<char>(code);
            encoded.remove_prefix(7);
        } else {
            name += encoded.front();
            encoded.remove_prefix(1);
        }
    }
    return name;
}

bool IsBlank(std::string_view text) {
    return text.find_first_not_of(" \t\r\n") == std::string_view::npos;
}

class Writer {
public:
    void Element(const Node& node) {
        const string8_t name = EncodeName(ValidText(node.name));
        NewLine();
        out += "<" + name;
        const string8_t text = Values(node);
        if (text.empty() && node.nodes.empty()) {
            out += "/>";
            return;
        }
        out += '>';
        Escaped(text);
        ++depth_;
        for (const Tree& child : node.nodes) Element(*child);
        --depth_;
        if (!node.nodes.empty()) NewLine();
        out += "</" + name + ">";
    }

    string8_t out = R"(<?xml version="1.0" encoding="utf-8"?>)";

private:
    // Writes the attributes, and returns the value that belongs between the tags.
    string8_t Values(const Node& node) {
        string8_t text;
        for (const Node::Value& member : node.values) {
            const string8_t name = EncodeName(ValidText(member.name)), value = ToText(member.value);
            const std::string_view type = NameOf(member.value.type());
            // XML readers ignore whitespace between tags.
            const bool isText = !IsBlank(value) || (value.empty() && type.empty());
            if (member.name.empty() && node.nodes.empty() && isText) {
                text = value;
            } else {
                Attribute(name, value);
            }
            if (!type.empty()) Attribute(name + string8_t(kTypeSuffix), type);
        }
        return text;
    }

    static std::string_view NameOf(VariantType type) {
        for (const auto& [code, text] : kTypeNames)
            if (type == code) return text;
        return {};
    }

    void NewLine() { out += '\n', out.append(2 * depth_, ' '); }

    void Attribute(std::string_view name, std::string_view value) {
        out += ' ';
        out += name;
        out += "=\"";
        Escaped(value);
        out += '"';
    }

    void Escaped(std::string_view text) {
        for (const char c : text) {
            if (static_cast<unsigned char>(c) >= 0x20 &&
                std::string_view("<>&\"").find(c) == std::string_view::npos) {
                out += c;
            } else {
                out += "&#" + ToString(static_cast<int>(c)) + ";";
            }
        }
    }

    int depth_ = 0;
};

using Element = boost::property_tree::ptree;

const std::string* FindAttribute(const Element& attributes, const std::string& name) {
    const auto found = attributes.find(name);
    return found == attributes.not_found() ? nullptr : &found->second.data();
}

// Returns text if no type is specified.
VariantType TypeOf(const Element& attributes, const std::string& name) {
    const std::string* const type = FindAttribute(attributes, name + std::string(kTypeSuffix));
    for (const auto& [code, text] : kTypeNames)
        if (type && *type == text) return code;
    return VariantType::String16;
}

bool IsTypeOfAnother(const Element& attributes, std::string_view name) {
    if (!name.ends_with(kTypeSuffix)) return false;
    const std::string other(name.substr(0, name.size() - kTypeSuffix.size()));
    return TypeOf(attributes, other) != VariantType::String16 &&
           (other == "_" || FindAttribute(attributes, other));
}

variant_t ReadValue(const std::string& text, VariantType type) {
    if (type == VariantType::Null) return variant_t::Null();
    string16_t plain;
    Check(text::Utf8ToUtf16(text, plain));
    variant_t value;
    VisitVariantType(type, [&]<class T>(std::type_identity<T>) { value = T(); });
    Check(Convert(plain, true, value));
    return value;
}

void Read(const Element& element, Node& node) {
    static const Element kNone;
    const auto found = element.find("<xmlattr>");
    const Element& attributes = found == element.not_found() ? kNone : found->second;
    for (const auto& [name, value] : attributes)
        if (!IsTypeOfAnother(attributes, name))
            node.Add(DecodeName(name), ReadValue(value.data(), TypeOf(attributes, name)));
    for (const auto& [name, child] : element) {
        if (name == "<xmlattr>") continue;
        Node& added = node.Append(DecodeName(name));
        node.list = added.name.empty();
        Read(child, added);
    }
    if (node.nodes.empty() && !node.Find({}))
        node.Add({}, ReadValue(element.data(), TypeOf(attributes, "_")));
}

}  // namespace

string8_t ToXml(const Node& root) {
    Writer writer;
    writer.Element(root);
    return std::move(writer.out);
}

Tree FromXml(std::string_view text) {
    try {
        const Element document = ReadXml(std::string(text));
        Check(document.size() == 1);
        auto root = std::make_shared<Node>();
        root->name = DecodeName(document.front().first);
        Read(document.front().second, *root);
        return root;
    } catch (const std::exception&) {
        throw ResultCodeException(eInvalidArgument);
    }
}

}  // namespace host
