#include "element.h"

#include <algorithm>
#include <boost/property_tree/ptree.hpp>
#include <cstdio>

#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace patch_metadata {
namespace {

using tuva::string16_t;

template <class T, class Action>
T OrDefault(tuva::ITracer* tracer, T byDefault, Action action) {
    try {
        return action();
    } catch (...) {
        std::ignore = tuva::handle_current_exception(tracer);
        return byDefault;
    }
}

string16_t ToUtf16(std::string_view text) {
    return tuva::text::Cast<string16_t>(text);
}

void TraceRestriction(tuva::ITracer* tracer, const char* description, std::string_view value) {
    TUVA_TRACE(tracer, 700) << "Patch restricted by " << description << ": " << value;
}
void TraceNoRestriction(tuva::ITracer* tracer, const char* description) {
    TUVA_TRACE(tracer, 700) << "There is no restrictions by " << description << " for this patch";
}

}  // namespace

const std::string& Element::text() const {
    return node_->data();
}

string16_t Element::GetValue() const {
    return ToUtf16(text());
}

std::optional<Element> Element::Find(const char* path) const {
    const auto found = node_->get_child_optional(path);
    return found ? std::optional(Element(*found, tracer_)) : std::nullopt;
}

Element Element::Get(const char* path) const {
    return Element(node_->get_child(path), tracer_);
}

std::vector<Element> Element::GetItems(const char* list, const char* item) const {
    std::vector<Element> items;
    const auto found = Find(list);
    if (!found) return items;
    for (const auto& [name, child] : *found->node_) {
        if (name == item) {
            items.emplace_back(child, tracer_);
        } else if (name != "<xmlattr>") {
            TUVA_TRACE(tracer_, 500) << "Unknown node, '" << item << "' expected: " << name;
        }
    }
    return items;
}

string16_t Element::GetString(const char* path) const {
    const auto found = Find(path);
    if (!found) return {};
    return OrDefault(tracer_, string16_t(), [&] { return found->GetValue(); });
}

std::int32_t Element::GetInt(const char* path) const {
    const auto found = Find(path);
    if (!found) return 0;
    return OrDefault(tracer_, 0, [&] { return std::stoi(found->text()); });
}

bool Element::GetBool(const char* path, bool byDefault) const {
    return Find(path) ? tuva::text::EqualsIgnoreCase(GetString(path), u"YES") : byDefault;
}

tuva::DateTime Element::GetDateTime(const char* path) const {
    const auto found = Find(path);
    if (!found) return tuva::DateTime::Invalid();
    const auto time = ParseCalendarTime(found->text());
    if (!time) {
        TUVA_TRACE(tracer_, 300) << "Can't parse min date: " << found->text();
        return tuva::DateTime::Invalid();
    }
    return OrDefault(tracer_, tuva::DateTime::Invalid(),
                     [&] { return tuva::datetime::FromSystemTime(*time); });
}

tuva::Guid Element::GetGuid(const char* path) const {
    const string16_t text = GetString(path);
    if (text.empty()) throw tuva::CheckFailedException() << "Can't parse guid: " << path;
    return tuva::ParseGuidHexText(text);
}

tuva::vector_t<tuva::Guid> Element::GetGuidList(const char* path) const {
    const auto found = Find(path);
    if (!found || found->text().empty()) throw tuva::CheckFailedException() << "Can't parse guid: " << path;
    tuva::vector_t<tuva::Guid> guids;
    for (const std::string_view guid : tuva::text::Split(found->text(), ";"))
        guids.push_back(tuva::GuidFromString(guid));
    return guids;
}

std::uint32_t Element::ReadInteger(const char* name, const char* description) const {
    const auto value = node_->get<std::uint32_t>(name, 0);
    if (value != 0) {
        TraceRestriction(tracer_, description, tuva::ToString(value));
    } else {
        TraceNoRestriction(tracer_, description);
    }
    return value;
}

string16_t Element::ReadString(const char* name, const char* description) const {
    const auto found = Find(name);
    if (!found) return TraceNoRestriction(tracer_, description), string16_t();
    TraceRestriction(tracer_, description, found->text());
    return found->GetValue();
}

bool Element::ReadBoolean(const char* name, bool byDefault, const char* description) const {
    const string16_t text = ReadString(name, description);
    const bool value = text == u"Yes" || (byDefault && text != u"No");
    if (value != byDefault) {
        TraceRestriction(tracer_, description, value ? "true" : "false");
    } else {
        TraceNoRestriction(tracer_, description);
    }
    return value;
}

tuva::vector_t<string16_t> Element::ReadStringList(const char* list, const char* item,
                                                   const char* description) const {
    tuva::vector_t<string16_t> texts;
    if (!Find(list)) {
        TUVA_TRACE(tracer_, 700) << "There is no " << item << " list for this patch";
    }
    for (const Element& child : GetItems(list, item)) {
        TraceRestriction(tracer_, description, child.text());
        texts.push_back(child.GetValue());
    }
    return texts;
}

RangeList Element::ReadRanges(const char* name, const char* description,
                              bool (*parse)(std::u16string_view, RangeList&)) const {
    const auto found = Find(name);
    if (!found) return TraceNoRestriction(tracer_, description), RangeList();
    RangeList ranges;
    if (!parse(found->GetValue(), ranges)) {
        TUVA_TRACE(tracer_, 500) << "Failed to parse " << description << ": '" << found->text()
                                 << "', ignore it ";
        return {};
    }
    TraceRestriction(tracer_, description, found->text());
    return ranges;
}

RangeList Element::ReadRanges(const char* name, const char* description) const {
    return ReadRanges(name, description,
                      [](std::u16string_view text, RangeList& ranges) { return ParseRanges(text, ranges); });
}

RangeList Element::ReadDateRanges(const char* name, const char* description) const {
    return ReadRanges(name, description, ParseDateRanges);
}

std::optional<winapi::SYSTEMTIME> ParseCalendarTime(const std::string& text) {
    int day, month, hour = 0, minute = 0;
    long long year;  // saturates, where an int would wrap around into the calendar
    const int read = std::sscanf(text.c_str(), " %2d.%2d.%lld %2d:%2d", &day, &month, &year, &hour, &minute);
    if (read < 3) return {};
    if (read < 5) hour = minute = 0;
    // What doesn't fit is no date of the calendar either.
    const auto field = [](std::uint64_t value) {
        return static_cast<winapi::WORD>(std::min<std::uint64_t>(value, 0xFFFF));
    };
    return winapi::SYSTEMTIME{.wYear = field(year),
                              .wMonth = field(month),
                              .wDay = field(day),
                              .wHour = field(hour),
                              .wMinute = field(minute)};
}

tuva::string8_t FormatCalendarTime(const winapi::SYSTEMTIME& time) {
    char text[48];
    std::snprintf(text, sizeof(text), "%u.%u.%u %u:%u", time.wDay, time.wMonth, time.wYear, time.wHour,
                  time.wMinute);
    return text;
}

bool ParseDateRanges(std::u16string_view text, RangeList& ranges) {
    const OpenSide open = text.ends_with(u'-')     ? OpenSide::End
                          : text.starts_with(u'-') ? OpenSide::Start
                                                   : OpenSide::None;
    for (const std::u16string_view piece : tuva::text::Split(text, u";,")) {
        const auto range = MakeDateRange(FindDateTimes(piece), open);
        if (!range) return false;
        ranges.push_back(*range);
    }
    return true;
}

}  // namespace patch_metadata
