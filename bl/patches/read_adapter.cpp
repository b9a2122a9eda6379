#include "read_adapter.h"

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

tuva::vector_t<tuva::Guid> ParseGuidList(std::string_view text) {
    tuva::vector_t<tuva::Guid> guids;
    for (const std::string_view guid : tuva::text::Split(text, ";"))
        guids.push_back(tuva::GuidFromString(guid));
    return guids;
}

// Parses date ranges separated by ";" or ",". A dash at the end of the text, or else at its start, opens that
// end of every range.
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

struct Restriction {
    tuva::ITracer* tracer;
    const char* function;
    const char* description;

    void Trace(std::string_view value) const {
        MANIFEST_TRACE(tracer, 700, function) << "Patch restricted by " << description << ": " << value;
    }
    void TraceNone() const {
        MANIFEST_TRACE(tracer, 700, function)
            << "There is no restrictions by " << description << " for this patch";
    }
    void TraceIf(bool restricts, std::string_view value) const { restricts ? Trace(value) : TraceNone(); }
};

template <class Parse>
RangeList ReadRanges(const std::optional<Element>& element, const Restriction& restriction, Parse parse) {
    if (!element) return restriction.TraceNone(), RangeList();
    RangeList ranges;
    if (!parse(element->GetValue(), ranges)) {
        MANIFEST_TRACE(restriction.tracer, 500, restriction.function)
            << "Failed to parse " << restriction.description << ": '" << element->text() << "', ignore it ";
        return {};
    }
    restriction.Trace(element->text());
    return ranges;
}

}  // namespace

const std::string& PropertyTreeReadAdapter::text() const {
    return node_->data();
}

string16_t PropertyTreeReadAdapter::GetValue() const {
    return ToUtf16(text());
}

std::optional<Element> PropertyTreeReadAdapter::Find(const char* path) const {
    const auto found = node_->get_child_optional(path);
    return found ? std::optional(Element(tracer_, *found)) : std::nullopt;
}

Element PropertyTreeReadAdapter::Get(const char* path) const {
    return Element(tracer_, node_->get_child(path));
}

void PropertyTreeReadAdapter::ForEach(const char* item, const char* function, UnknownNode form,
                                      const std::function<void(const Element&)>& visit) const {
    for (const auto& [name, child] : *node_) {
        if (name == item) {
            visit(Element(tracer_, child));
        } else if (form == UnknownNode::Expected) {
            MANIFEST_TRACE(tracer_, 500, function) << "Unknown node, '" << item << "' expected";
        } else if (form == UnknownNode::Found) {
            MANIFEST_TRACE(tracer_, 500, function) << "Unknown node: " << name;
        } else {
            MANIFEST_TRACE(tracer_, 500, function) << "Unknown node, '" << item << "' expected: " << name;
        }
    }
}

string16_t PropertyTreeReadAdapter::GetString(const char* path) const {
    const auto found = Find(path);
    if (!found) return {};
    return OrDefault(tracer_, string16_t(), [&] { return found->GetValue(); });
}

std::int32_t PropertyTreeReadAdapter::GetInt(const char* path) const {
    const auto found = Find(path);
    if (!found) return 0;
    return OrDefault(tracer_, 0, [&] { return std::stoi(found->text()); });
}

bool PropertyTreeReadAdapter::GetBool(const char* path, bool byDefault) const {
    return Find(path) ? tuva::text::EqualsIgnoreCase(GetString(path), u"YES") : byDefault;
}

tuva::DateTime PropertyTreeReadAdapter::GetDateTime(const char* path) const {
    const auto found = Find(path);
    if (!found) return tuva::DateTime::Invalid();
    const auto time = ParseCalendarTime(found->text());
    if (!time) {
        MANIFEST_TRACE(tracer_, 300, "patch_metadata::PropertyTreeReadAdapter::GetDateTime")
            << "Can't parse min date: " << found->text();
        return tuva::DateTime::Invalid();
    }
    return OrDefault(tracer_, tuva::DateTime::Invalid(),
                     [&] { return tuva::datetime::FromSystemTime(*time); });
}

tuva::Guid PropertyTreeReadAdapter::GetGuid(const char* path) const {
    const string16_t text = GetString(path);
    if (text.empty()) throw tuva::CheckFailedException() << "Can't parse guid: " << path;
    return tuva::ParseGuidHexText(text);
}

tuva::vector_t<tuva::Guid> PropertyTreeReadAdapter::GetGuidList(const char* path) const {
    const auto found = Find(path);
    if (!found || found->text().empty()) throw tuva::CheckFailedException() << "Can't parse guid: " << path;
    return ParseGuidList(found->text());
}

std::uint32_t ReadIntegerElement(const Element& parent, const char* name, const char* description) {
    const Restriction restriction{parent.tracer(), "patch_metadata::ReadIntegerElement", description};
    const auto value = parent.node().get<std::uint32_t>(name, 0);
    restriction.TraceIf(value != 0, tuva::ToString(value));
    return value;
}

string16_t ReadStringElement(const Element& parent, const char* name, const char* description) {
    const Restriction restriction{parent.tracer(), "patch_metadata::ReadStringElement", description};
    const auto found = parent.Find(name);
    if (!found) return restriction.TraceNone(), string16_t();
    restriction.Trace(found->text());
    return found->GetValue();
}

bool ReadBooleanElement(const Element& parent, const char* name, bool byDefault, const char* description) {
    const Restriction restriction{parent.tracer(), "patch_metadata::ReadBooleanElement", description};
    const string16_t text = ReadStringElement(parent, name, description);
    const bool value = text == u"Yes" || (byDefault && text != u"No");
    restriction.TraceIf(value != byDefault, value ? "true" : "false");
    return value;
}

tuva::vector_t<string16_t> ReadStringListElement(const Element& parent, const char* list, const char* item,
                                                 const char* description) {
    const Restriction restriction{parent.tracer(), "patch_metadata::ReadStringListElement", description};
    const auto found = parent.Find(list);
    if (!found) {
        MANIFEST_TRACE(parent.tracer(), 700, restriction.function)
            << "There is no " << item << " list for this patch";
        return {};
    }
    tuva::vector_t<string16_t> texts;
    found->ForEach(item, restriction.function, UnknownNode::Expected, [&](const Element& child) {
        restriction.Trace(child.text());
        texts.push_back(child.GetValue());
    });
    return texts;
}

RangeList ReadRangesElement(const Element& parent, const char* name, const char* description) {
    return ReadRanges(parent.Find(name), {parent.tracer(), "patch_metadata::ReadRangesElement", description},
                      [](std::u16string_view text, RangeList& ranges) { return ParseRanges(text, ranges); });
}

RangeList ReadDateRangesElement(const Element& parent, const char* name, const char* description) {
    return ReadRanges(parent.Find(name),
                      {parent.tracer(), "patch_metadata::ReadDateRangesElement", description},
                      ParseDateRanges);
}

std::optional<winapi::SYSTEMTIME> ParseCalendarTime(const std::string& text) {
    int day, month, hour = 0, minute = 0;
    long long year;  // saturates; an int could wrap around to a valid year
    const int read = std::sscanf(text.c_str(), " %2d.%2d.%lld %2d:%2d", &day, &month, &year, &hour, &minute);
    if (read < 3) return {};
    if (read < 5) hour = minute = 0;
    // Values that don't fit become 0xFFFF, which is invalid in every field.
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

}  // namespace patch_metadata
