// Reading the elements of a manifest.
#pragma once

#include <boost/property_tree/ptree_fwd.hpp>
#include <string>

#include "bl/patches/ranges.h"
#include "tuva/guid.h"

namespace patch_metadata {

// One element of a document, which has to live longer. Paths lead to elements below, with "." between their
// names; an attribute is "<xmlattr>." and its name.
class Element {
public:
    Element(const boost::property_tree::ptree& node, tuva::ITracer* tracer) : node_(&node), tracer_(tracer) {}

    const std::string& text() const;
    tuva::string16_t GetValue() const;  // throws std::bad_cast for text that is no UTF-8
    tuva::ITracer* tracer() const { return tracer_; }

    std::optional<Element> Find(const char* path) const;
    Element Get(const char* path) const;  // throws for a missing element
    // All of a list's elements with this name. Others are skipped; without the list there are none.
    std::vector<Element> GetItems(const char* list, const char* item) const;

    // What is missing or can't be read gives the default.
    tuva::string16_t GetString(const char* path) const;
    std::int32_t GetInt(const char* path) const;
    bool GetBool(const char* path, bool byDefault) const;  // "yes" in any case is true, other texts are false
    tuva::DateTime GetDateTime(const char* path) const;

    // These throw for what is missing or can't be read.
    tuva::Guid GetGuid(const char* path) const;
    tuva::vector_t<tuva::Guid> GetGuidList(const char* path) const;

    // These also trace whether the element restricts the patch.
    std::uint32_t ReadInteger(const char* name, const char* description) const;
    tuva::string16_t ReadString(const char* name, const char* description) const;
    bool ReadBoolean(const char* name, bool byDefault, const char* description) const;  // "Yes" or "No"
    tuva::vector_t<tuva::string16_t> ReadStringList(const char* list, const char* item,
                                                    const char* description) const;
    RangeList ReadRanges(const char* name, const char* description) const;
    RangeList ReadDateRanges(const char* name, const char* description) const;

private:
    RangeList ReadRanges(const char* name, const char* description,
                         bool (*parse)(std::u16string_view text, RangeList& ranges)) const;

    const boost::property_tree::ptree* node_;
    tuva::ITracer* tracer_;
};

// Reads "31.1.2024 8:30"; without a time it is midnight.
std::optional<winapi::SYSTEMTIME> ParseCalendarTime(const std::string& text);
tuva::string8_t FormatCalendarTime(const winapi::SYSTEMTIME& time);

// Reads date ranges between ";" or ",". A dash at the end of the whole text leaves the end of every range
// open, one at the beginning its start.
bool ParseDateRanges(std::u16string_view text, RangeList& ranges);

}  // namespace patch_metadata
