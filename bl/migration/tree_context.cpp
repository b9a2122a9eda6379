#include "tree_context.h"

#include "tuva/text.h"

namespace bl::upgrade {

using ost::ValueType;

ost::error_t SplitPath(std::u16string_view path, PathTokens& names) {
    names = tuva::text::Split(path, u",/\\");
    names.erase(std::ranges::find(names, std::u16string_view()), names.end());
    const auto tooLong = [](std::u16string_view name) { return name.size() > ost::kLongestKeyName; };
    return std::ranges::any_of(names, tooLong) ? ost::eInvalidArgument : ost::sOk;
}

ost::error_t ValueToText(const ValueRecord& value, ost::String& text) {
    // For Assign, size 0 means "up to the terminating zero".
    const void* const bytes = value.size ? value.data : nullptr;
    switch (value.type) {
        case ValueType::Narrow:
            return text.Assign(bytes, ost::CodePage::System, value.size);
        case ValueType::Wide:
            return text.Assign(bytes, ost::CodePage::Utf16, value.size);
        case ValueType::String:
            if (!value.data) return ost::eInvalidArgument;
            return text.Assign(*static_cast<const ost::String*>(value.data));
        case ValueType::String16:
            if (!value.data) return ost::eInvalidArgument;
            return text.Assign(static_cast<const tuva::string16_t*>(value.data)->c_str(),
                               ost::CodePage::Utf16);
        default:
            return ost::eInvalidType;
    }
}

}  // namespace bl::upgrade
