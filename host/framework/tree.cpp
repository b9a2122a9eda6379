#include "tree.h"

#include <cstring>

#include "tuva/exception.h"

namespace host {

using namespace tuva;

namespace {

constexpr std::uint32_t kDeepest = 100;

// Types of members that are nodes.
constexpr std::uint32_t kNode = 0x2000;
constexpr std::uint32_t kList = 0x2001;

template <class T>
constexpr bool kIsText =
    std::is_same_v<T, string8_t> || std::is_same_v<T, string16_t> || std::is_same_v<T, variant_t::Bytes>;

// Writes for each member: length and text of its name, type, length and bytes of its content.
class Writer {
public:
    void Members(const Node& node) {
        node.ForEach([&](const Node::Value& value) { Value(value); },
                     [&](const Node& child) {
                         const std::size_t size = Head(child.name, child.list ? kList : kNode);
                         Members(child);
                         EndContent(size);
                     });
    }

    string8_t out;

private:
    void Number(std::uint32_t number) { Raw(&number, sizeof(number)); }
    void Raw(const void* data, std::size_t size) { out.append(static_cast<const char*>(data), size); }

    // Returns the position of the content's length.
    std::size_t Head(std::string_view name, std::uint32_t type) {
        Number(static_cast<std::uint32_t>(name.size()));
        out += name;
        Number(type);
        Number(0);
        return out.size() - sizeof(std::uint32_t);
    }
    void EndContent(std::size_t size) {
        const auto length = static_cast<std::uint32_t>(out.size() - size - sizeof(std::uint32_t));
        std::memcpy(out.data() + size, &length, sizeof(length));
    }

    void Value(const Node::Value& member) {
        const VariantType type = member.value.type();
        const std::size_t size = Head(member.name, static_cast<std::uint32_t>(type));
        VisitVariantType(type, [&]<class T>(std::type_identity<T>) {
            const T& value = *member.value.Get<T>();
            if constexpr (kIsText<T>) {
                Raw(value.data(), value.size() * sizeof(value[0]));
            } else if constexpr (std::is_trivially_copyable_v<T>) {
                Raw(&value, sizeof(value));
            }
        });
        EndContent(size);
    }
};

class Reader {
public:
    explicit Reader(std::string_view bytes) : rest_(bytes) {}

    void Members(Node& node) {
        while (!rest_.empty()) {
            const std::string_view name = Take(Number());
            const std::uint32_t type = Number();
            const std::string_view content = Take(Number());
            if (type == kNode || type == kList) {
                Node& child = node.Append(name);
                child.list = type == kList;
                Reader(content).Members(child);
            } else {
                node.Add(name, Value(static_cast<VariantType>(type), content));
            }
        }
    }

private:
    std::string_view Take(std::size_t size) {
        if (size > rest_.size()) throw ResultCodeException(eInvalidSize);
        const std::string_view taken = rest_.substr(0, size);
        rest_.remove_prefix(size);
        return taken;
    }
    std::uint32_t Number() {
        std::uint32_t number;
        std::memcpy(&number, Take(sizeof(number)).data(), sizeof(number));
        return number;
    }

    static variant_t Value(VariantType type, std::string_view content) {
        if (type == VariantType::Null) return variant_t::Null();
        variant_t value;
        VisitVariantType(type, [&]<class T>(std::type_identity<T>) {
            if constexpr (std::is_same_v<T, bool>) {
                if (content.size() == 1) value = content[0] != 0;
            } else if constexpr (kIsText<T>) {
                T text;
                if (content.size() % sizeof(text[0]) != 0) return;
                text.resize(content.size() / sizeof(text[0]));
                if (!content.empty()) std::memcpy(text.data(), content.data(), content.size());
                value = std::move(text);
            } else if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, DateTime>) {
                T number;
                if (content.size() != sizeof(number)) return;
                std::memcpy(&number, content.data(), sizeof(number));
                value = number;
            }
        });
        if (value.IsEmpty()) throw ResultCodeException(eInvalidType);
        return value;
    }

    std::string_view rest_;
};

}  // namespace

void Node::Add(std::string_view valueName, variant_t value) {
    values.push_back({string8_t(valueName), std::move(value), members_++});
}

Node& Node::Append(std::string_view nodeName) {
    if (depth >= kDeepest) throw ResultCodeException(eOutOfRange);
    const auto& node = nodes.emplace_back(std::make_shared<Node>());
    node->name = nodeName;
    node->place = members_++;
    node->depth = depth + 1;
    return *node;
}

const variant_t* Node::Find(std::string_view valueName) const {
    const auto found = std::ranges::find(values, valueName, &Value::name);
    return found == values.end() ? nullptr : &found->value;
}

string8_t ToBytes(const Node& root) {
    Writer writer;
    writer.Members(root);
    return std::move(writer.out);
}

Tree FromBytes(std::string_view bytes) {
    auto root = std::make_shared<Node>();
    Reader(bytes).Members(*root);
    return root;
}

}  // namespace host
