#include "bl/migration/settings_dump.h"

#include "ostrel/records/profile.h"
#include "tuva/exception.h"
#include "tuva/text.h"

namespace bl::upgrade {
namespace {

using ost::ValueType;

constexpr std::size_t kUsualSize = 1 << 20;
constexpr std::size_t kMostBytes = 255;  // for each name or value

bool HasLoneSurrogate(std::u16string_view text) {
    bool open = false;
    for (const char16_t unit : text) {
        if (((unit & 0xFC00) == 0xDC00) != open) return true;
        open = (unit & 0xFC00) == 0xD800;
    }
    return open;
}

class SettingsDumper {
public:
    tuva::string8_t Dump(const ost::RegistryKey& registry, std::string_view title) && {
        out_.reserve(kUsualSize);
        out_.append("DumpProfilesToString\t").append(title).append("\r\n");
        Key(registry, 0);
        return std::move(out_);
    }

private:
    void Key(const ost::RegistryKey& key, std::size_t depth) {
        for (const ost::RegistryValue& value : key.values) {
            Name(value.name, depth);
            out_ += " =  [T:" + tuva::ToString(static_cast<std::uint32_t>(value.type)) + "] ";
            Value(value);
            out_ += "\r\n";
        }
        for (const ost::RegistryKey& child : key.keys) {
            Name(child.name, depth);
            out_ += "\r\n";
            Key(child, depth + 1);
        }
    }

    void Name(const ost::String& name, std::size_t depth) {
        out_.append(4 * depth, ' ').append(tuva::text::Utf16ToUtf8(name), 0, kMostBytes);
    }

    void Value(const ost::RegistryValue& value) {
        if (value.name.find(u"assword") != value.name.npos) {
            if (!value.data.empty()) out_ += "{HIDDEN. Non-empty}";
            return;
        }
        const auto bytes = std::span(value.data).first(std::min(value.data.size(), kMostBytes));
        const std::uint64_t number = value.Number().value_or(0);
        switch (value.type) {
            case ValueType::UInt32:
                return Text(tuva::ToString(static_cast<std::int32_t>(number)));
            case ValueType::UInt64:
                return Text(tuva::ToString(number));
            case ValueType::Bool32:
                return Text(number ? "true" : "false");
            case ValueType::Narrow:
                return Text({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
            case ValueType::Wide:
                return WideText(bytes, "<tid_WSTRING>");
            case ValueType::String:
                return WideText(bytes, "<tid_STRING_OBJ>");
            default:
                return;
        }
    }

    void Text(std::string_view text) { out_ += text.substr(0, text.find('\0')); }

    void WideText(std::span<const std::uint8_t> bytes, std::string_view otherwise) {
        const std::u16string_view text(reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / 2);
        HasLoneSurrogate(text) ? Text(otherwise) : Text(tuva::text::Utf16ToUtf8(text));
    }

    tuva::string8_t out_;
};

}  // namespace

tuva::string8_t DumpProfilesToString(const ost::RegistryKey& registry, std::string_view title) {
    return SettingsDumper().Dump(registry, title);
}

tuva::string8_t DumpRegistryBytes(std::span<const std::uint8_t> bytes) {
    ost::RegistryKey registry;
    tuva::Check(ost_tuva::OstrelErrorToTuvaResult(ost::OpenRegistry(bytes, registry)));
    return DumpProfilesToString(registry, "Dump old ostrel settings");
}

tuva::string8_t DumpProfileRecord(const ost::cProfileEx& profile, std::string_view title) {
    ost::RegistryKey registry;
    ost::WriteRecord(profile, registry);
    return DumpProfilesToString(registry, title);
}

}  // namespace bl::upgrade
