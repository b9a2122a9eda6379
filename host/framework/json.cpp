#include <charconv>
#include <cmath>

#include "tree.h"
#include "tuva/exception.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

namespace {

class Writer {
public:
    explicit Writer(bool pretty) : pretty_(pretty) {}

    void Members(const Node& node) {
        out += node.list ? '[' : '{';
        ++depth_;
        bool first = true;
        const auto begin = [&](std::string_view name) {
            if (!first) out += ',';
            first = false;
            NewLine();
            if (!node.list) Text(ValidText(name)), out += pretty_ ? ": " : ":";
        };
        node.ForEach([&](const Node::Value& member) { begin(member.name), Value(member.value); },
                     [&](const Node& child) {
                         begin(child.name);
                         const bool plain = node.list && IsPlain(child);
                         plain ? Value(child.values.front().value) : Members(child);
                     });
        --depth_;
        if (!first) NewLine();
        out += node.list ? ']' : '}';
    }

    string8_t out;

private:
    // An element of a list that is nothing but its own value.
    static bool IsPlain(const Node& node) {
        return !node.list && node.nodes.empty() && node.values.size() == 1 &&
               node.values.front().name.empty();
    }

    void NewLine() {
        if (pretty_) out += '\n', out.append(2 * depth_, ' ');
    }

    void Value(const variant_t& value) {
        const double* const broken = value.Get<double>();
        const bool isNumber = value.type() >= VariantType::Bool && value.type() <= VariantType::DateTime;
        if (value.type() == VariantType::Null) {
            out += "null";
        } else if (isNumber && (!broken || std::isfinite(*broken))) {
            out += ToText(value);
        } else {
            Text(ToText(value));
        }
    }

    void Text(std::string_view text) {
        out += '"';
        for (const char c : text) {
            if (c == '"' || c == '\\') {
                out += {'\\', c};
            } else if (static_cast<unsigned char>(c) < 0x20) {
                out += "\\u";
                Append(out, static_cast<unsigned char>(c), {.width = 4, .base = 16, .fill = '0'});
            } else {
                out += c;
            }
        }
        out += '"';
    }

    const bool pretty_;
    int depth_ = 0;
};

class Reader {
public:
    explicit Reader(std::string_view text) : rest_(text) {}

    void Document(Node& root) {
        Skip();
        Element(root);
        Skip();
        Require(rest_.empty());
    }

private:
    static void Require(bool condition) {
        if (!condition) throw ResultCodeException(eInvalidArgument);
    }
    void Skip() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size())); }
    bool Takes(std::string_view beginning) {
        if (!rest_.starts_with(beginning)) return false;
        rest_.remove_prefix(beginning.size());
        return true;
    }

    void Element(Node& node) {
        if (Takes("{")) return Members(node, '}');
        node.list = Takes("[");
        if (node.list) return Members(node, ']');
        node.Add({}, Value());
    }

    void Members(Node& node, char end) {
        Skip();
        if (Takes({&end, 1})) return;
        do {
            Skip();
            string8_t name;
            if (!node.list) {
                name = Text();
                Skip();
                Require(Takes(":"));
                Skip();
            }
            const bool nested = rest_.starts_with('{') || rest_.starts_with('[');
            node.list || nested ? Element(node.Append(name)) : node.Add(name, Value());
            Skip();
        } while (Takes(","));
        Require(Takes({&end, 1}));
    }

    variant_t Value() {
        if (rest_.starts_with('"')) {
            string16_t text;
            Require(Succeeded(text::Utf8ToUtf16(Text(), text)));
            return text;
        }
        const std::string_view word = rest_.substr(0, rest_.find_first_of(",]} \t\r\n"));
        rest_.remove_prefix(word.size());
        if (word == "null") return variant_t::Null();
        variant_t number = ParseNumber(word);
        Require(!number.IsEmpty());
        return number;
    }

    string8_t Text() {
        Require(Takes("\""));
        string8_t text;
        while (!Takes("\"")) {
            const std::string_view plain = rest_.substr(0, rest_.find_first_of("\"\\"));
            text += plain;
            rest_.remove_prefix(plain.size());
            Require(!rest_.empty());
            if (Takes("\\")) Escape(text);
        }
        return text;
    }

    void Escape(string8_t& text) {
        constexpr std::string_view kLetters = "\"\\/bfnrt", kMeanings = "\"\\/\b\f\n\r\t";
        Require(!rest_.empty());
        const std::size_t letter = kLetters.find(rest_.front());
        if (letter == std::string_view::npos) {
            string16_t units;
            while (units.empty() || rest_.starts_with("\\u")) {
                if (!units.empty()) rest_.remove_prefix(1);
                units += Unit();
            }
            text += text::Utf16ToUtf8(units);
        } else {
            text += kMeanings[letter];
            rest_.remove_prefix(1);
        }
    }

    char16_t Unit() {
        Require(Takes("u") && rest_.size() >= 4);
        std::uint16_t unit = 0;
        Require(std::from_chars(rest_.data(), rest_.data() + 4, unit, 16).ptr == rest_.data() + 4);
        rest_.remove_prefix(4);
        return unit;
    }

    std::string_view rest_;
};

}  // namespace

string8_t ToJson(const Node& root, bool pretty) {
    Writer writer(pretty);
    writer.Members(root);
    return std::move(writer.out);
}

Tree FromJson(std::string_view text) {
    auto root = std::make_shared<Node>();
    Reader(text).Document(*root);
    return root;
}

}  // namespace host
