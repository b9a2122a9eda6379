#include "ostrel/text_writer.h"

#include <cstdio>
#include <cstring>

#include "ostrel/record_info.h"
#include "ostrel/string.h"

namespace ost {
namespace {

template <class... Arguments>
std::string Print(const char* format, Arguments... arguments) {
    char text[128];
    return std::string(text, std::snprintf(text, sizeof(text), format, arguments...));
}

template <class Number>
Number Read(const void* value) {
    Number number;
    std::memcpy(&number, value, sizeof(number));
    return number;
}

class Writer {
public:
    std::string Write(const Serializable& record) {
        Fields(record.GetInfo(), record);
        if (!out_.empty()) out_ += "\n\tand ";
        return out_ + FormatUnsigned(emptyValues_, NumberForm::Decimal) + " empty or null value(s)";
    }

private:
    void Fields(const RecordInfo& info, const Serializable& record) {
        for (const FieldInfo& field : info.fields) {
            const void* const value = field.In(record);
            if (!field.elements) {
                Value(field, field.name, value);
                continue;
            }
            for (std::size_t i = 0, count = field.CountOf(value); i < count; ++i)
                Value(field, field.name + ("[" + FormatUnsigned(i, NumberForm::Decimal)) + "]",
                      field.ElementOf(value, i));
        }
    }

    void Value(const FieldInfo& field, const std::string& name, const void* value) {
        if (field.flags & kHeldField) {
            const Serializable* const held = static_cast<const SerializablePtr*>(value)->get();
            if (held) Fields(held->GetInfo(), *held);
            return;
        }
        if (field.IsRecord()) return Fields(field.record(), *static_cast<const Serializable*>(value));
        switch (field.type) {
            case ValueType::UInt8:
                return Unsigned(name, Read<std::uint8_t>(value));
            case ValueType::UInt16:
                return Unsigned(name, Read<std::uint16_t>(value));
            case ValueType::UInt32:
                return Unsigned(name, Read<std::uint32_t>(value));
            case ValueType::UInt64:
                return Unsigned(name, Read<std::uint64_t>(value));
            case ValueType::Int32:
                return Signed(name, Read<std::int32_t>(value));
            case ValueType::Int64:
                return Signed(name, Read<std::int64_t>(value));
            case ValueType::String: {
                const auto& text = *static_cast<const String*>(value);
                return Line(name, text.empty() || field.secret ? "" : '"' + ToUtf8(text) + '"');
            }
            default:
                return;  // neither written nor counted
        }
    }

    void Unsigned(const std::string& name, std::uint64_t value) {
        Line(name, value ? FormatUnsigned(value, NumberForm::Both) : "");
    }
    void Signed(const std::string& name, std::int64_t value) { Line(name, value ? FormatSigned(value) : ""); }

    void Line(const std::string& name, const std::string& text) {
        if (text.empty()) {
            ++emptyValues_;
            return;
        }
        if (!out_.empty()) out_ += "\n\t";
        out_ += name + " = " + text;
    }

    std::string out_;
    std::uint64_t emptyValues_ = 0;
};

}  // namespace

std::string FormatUnsigned(std::uint64_t value, NumberForm form) {
    const auto number = static_cast<unsigned long long>(value);
    if (value < 10 && form == NumberForm::Both) return Print("%llu", number);
    const bool looksLikeFlags = (value & 0xFFFFFFFF) == 0xFFFFFFFF || (value != 0 && (value & 0xFFFF) == 0);
    if (looksLikeFlags || form == NumberForm::Hexadecimal) return Print("0x%llx", number);
    if (form == NumberForm::Decimal) return Print("%llu", number);
    return Print("%llu (0x%llx)", number, number);
}

std::string FormatSigned(std::int64_t value) {
    const auto number = static_cast<long long>(value);
    if (value >= -9 && value <= 9) return Print("%llx", number);
    return Print("%lli (0x%llx)", number, number);
}

std::string SerializableToString(const Serializable* record) {
    return record ? Writer().Write(*record) : "(null)";
}

}  // namespace ost
