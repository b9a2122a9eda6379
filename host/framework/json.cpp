/*
 * Converts between trees of nodes and JSON text. ToJson walks the tree recursively with a Writer,
 * which collects the text in `out`. FromJson lets the parser send events to a Reader, which adds
 * nodes and values below the innermost open node. Both sides use the same form for lists: a plain
 * element is a child node with a single unnamed value, so change Writer::IsPlain and Reader::Add
 * together.
 */
#include <cmath>
#include <limits>
#include <nlohmann/json.hpp>

#include "tree.h"
#include "tuva/exception.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

namespace {

// Our UTF-8 text can contain unpaired surrogates, as three bytes each. JSON readers reject them.
bool BeginsWithSurrogate(std::string_view text) {
    // The second byte decides: U+D7FF is ED 9F BF and valid, while U+D800, the first surrogate, is
    // ED A0 80.
    return text.size() >= 3 && text[0] == '\xED' && static_cast<unsigned char>(text[1]) >= 0xA0;
}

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
                         // In the list [7, {"a": 7}], both elements are child nodes with one
                         // value. Only the first value has no name, so it is written without
                         // braces.
                         const bool plain = node.list && IsPlain(child);
                         plain ? Value(child.values.front().value) : Members(child);
                     });
        --depth_;
        // The depth is already reduced, so the closing bracket lines up with the line that opened
        // it. An empty node stays on one line, as {} or [].
        if (!first) NewLine();
        out += node.list ? ']' : '}';
    }

    string8_t out;

private:
    // Returns whether a list element consists of one unnamed value.
    static bool IsPlain(const Node& node) {
        return !node.list && node.nodes.empty() && node.values.size() == 1 &&
               node.values.front().name.empty();
    }

    void NewLine() {
        if (pretty_) out += '\n', out.append(2 * depth_, ' ');
    }

    void Value(const variant_t& value) {
        const double* const broken = value.Get<double>();
        // Depends on the order of VariantType: a type between Bool and DateTime is written without
        // quotes. JSON has no infinity or NaN, so such a double becomes a string below.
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
        for (std::size_t i = 0; i < text.size(); ++i) {
            const char c = text[i];
            if (BeginsWithSurrogate(text.substr(i))) {
                out += "\uFFFD";
                // The loop's own increment skips the third byte, so one surrogate becomes one
                // replacement character.
                i += 2;
            } else if (c == '"' || c == '\\') {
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

// Builds the tree from the parser's events, which keep the order of members and the types of numbers.
class Reader final : public nlohmann::json::json_sax_t {
public:
    explicit Reader(Node& root) : root_(root) {}

    bool null() override { return Add(variant_t::Null()); }
    bool boolean(bool value) override { return Add(value); }
    bool number_integer(std::int64_t value) override { return Add(value); }
    bool number_unsigned(std::uint64_t value) override {
        // The parser reports integers without a minus sign as unsigned. Converting them gives 5
        // and -5 the same type; only values from 9223372036854775808 upwards stay unsigned.
        return value > std::numeric_limits<std::int64_t>::max() ? Add(value)
                                                                : Add(static_cast<std::int64_t>(value));
    }
    bool number_float(double value, const std::string&) override { return Add(value); }
    bool string(std::string& value) override {
        string16_t text;
        // Returning false stops the parser, so text that can't be converted makes FromJson throw.
        return Succeeded(text::Utf8ToUtf16(value, text)) && Add(std::move(text));
    }
    bool binary(binary_t&) override { return false; }  // never in JSON text

    bool start_object(std::size_t) override { return Open(false); }
    bool key(std::string& name) override { return name_ = name, true; }
    bool end_object() override { return open_.pop_back(), true; }
    bool start_array(std::size_t) override { return Open(true); }
    bool end_array() override { return open_.pop_back(), true; }

    bool parse_error(std::size_t, const std::string&, const nlohmann::json::exception&) override {
        return false;
    }

private:
    // Takes the name away, so that the next list element doesn't inherit it. The pointers in
    // `open_` stay valid even if Append moves siblings, because a node gets new children only
    // after its last open child was closed.
    Node& NextNode() { return open_.empty() ? root_ : open_.back()->Append(std::exchange(name_, {})); }

    bool Open(bool list) {
        open_.push_back(&NextNode());
        open_.back()->list = list;
        return true;
    }

    // Outside an object, a value becomes a node that contains only this value.
    bool Add(variant_t value) {
        // In {"a": 7}, the open node itself gets the value "a". In [7], a new child gets an
        // unnamed 7. If the whole text is 7, the root gets it.
        Node& node = open_.empty() || open_.back()->list ? NextNode() : *open_.back();
        node.Add(std::exchange(name_, {}), std::move(value));
        return true;
    }

    Node& root_;
    std::vector<Node*> open_;
    std::string name_;  // of the object's next member
};

}  // namespace

string8_t ToJson(const Node& root, bool pretty) {
    Writer writer(pretty);
    writer.Members(root);
    // A member isn't moved implicitly on return, so without std::move the whole text would be
    // copied.
    return std::move(writer.out);
}

// Returns a tree only if the whole text is valid. On failure, the partly filled tree is discarded.
Tree FromJson(std::string_view text) {
    auto root = std::make_shared<Node>();
    Reader reader(*root);
    // The parser would mistake a zero byte for the end of the text.
    if (text.find('\0') != text.npos || !nlohmann::json::sax_parse(text, &reader))
        throw ResultCodeException(eInvalidArgument);
    return root;
}

}  // namespace host
