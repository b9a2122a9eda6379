#include "ostrel/string.h"

#include <algorithm>

#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/utf8.h"

namespace ost {
namespace {

template <class Char>
std::basic_string_view<Char> View(const void* text, std::size_t size) {
    const auto* const units = static_cast<const Char*>(text);
    return size ? std::basic_string_view<Char>(units, size / sizeof(Char)) : units;
}

// Only memory allocation can fail.
template <class Action>
error_t Guarded(Action action) {
    try {
        action();
        return sOk;
    } catch (const std::exception&) {
        return eOutOfMemory;
    }
}

}  // namespace

int Compare(std::u16string_view a, std::u16string_view b, std::uint32_t flags) {
    if (flags & kIgnoreCase) {
        const auto order = std::lexicographical_compare_three_way(
            a.begin(), a.end(), b.begin(), b.end(), [](char16_t left, char16_t right) {
                return tuva::text::ToLowerAscii(left) <=> tuva::text::ToLowerAscii(right);
            });
        return std::is_lt(order) ? -1 : std::is_gt(order);
    }
    const int order = a.compare(b);
    return order < 0 ? -1 : order > 0;
}

bool String::CheckRange(std::uint32_t position, std::uint32_t& count) const {
    if (position > size()) return false;
    const std::size_t rest = size() - position;
    if (count == kToEnd) count = static_cast<std::uint32_t>(rest);
    return count <= rest;
}

error_t String::Erase(std::uint32_t position, std::uint32_t count) {
    if (!CheckRange(position, count)) return eBadRange;
    erase(position, count);
    return sOk;
}

error_t String::Assign(const String& source, std::uint32_t position, std::uint32_t count) {
    if (!source.CheckRange(position, count)) return eBadRange;
    return Guarded([&] { assign(source, position, count); });
}

error_t String::Assign(const void* text, CodePage codePage, std::size_t size) {
    if (!text) return Erase(0, kToEnd);
    return Guarded([&] {
        if (codePage == CodePage::Utf16) {
            assign(View<char16_t>(text, size));
        } else {
            *this = String(View<char>(text, size));
        }
    });
}

bool String::Equals(std::string_view utf8) const {
    return *this == String(utf8);
}

String String::Substring(std::uint32_t position, std::uint32_t count) const {
    return CheckRange(position, count) ? String(*this, position, count) : String();
}

std::uint32_t String::Find(std::u16string_view text, std::uint32_t from) const {
    const std::size_t found = find(text, from);
    return found == npos ? kNotFound : static_cast<std::uint32_t>(found);
}

std::uint32_t String::FindLast(std::u16string_view text) const {
    const std::size_t found = rfind(text);
    return found == npos ? kNotFound : static_cast<std::uint32_t>(found);
}

error_t String::ReplaceAll(std::u16string_view from, std::u16string_view to) {
    if (from.empty()) return eNothingFound;
    std::size_t position = find(from);
    if (position == npos) return eNothingFound;
    return Guarded([&] {
        for (; position != npos; position = find(from, position + to.size()))
            replace(position, from.size(), to);
    });
}

String& String::operator+=(std::string_view utf8) {
    append(tuva::text::DecodeUtf8OrBytes(utf8));
    return *this;
}

std::string ToUtf8(std::u16string_view text) {
    const tuva::string8_t converted = tuva::text::Utf16ToUtf8(text);
    return std::string(converted.begin(), converted.end());
}

}  // namespace ost
