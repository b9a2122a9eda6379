// Reads the elements of a manifest.
#pragma once

#include <boost/property_tree/ptree_fwd.hpp>
#include <functional>
#include <string>

#include "bl/patches/ranges.h"
#include "tuva/guid.h"
#include "tuva/trace.h"

// Begins a trace line about a manifest with the name `function`.
#define MANIFEST_TRACE(tracer, level, function) TUVA_TRACE(tracer, level) << "[" << (function) << "] "

namespace patch_metadata {

// The name to trace for an unknown element in a list.
enum class UnknownNode { Expected, Found, Both };

// An element of a document, which must outlive this object. Paths are names of nested elements, separated by
// "."; an attribute is "<xmlattr>." and its name.
class PropertyTreeReadAdapter {
public:
    PropertyTreeReadAdapter(tuva::ITracer* tracer, const boost::property_tree::ptree& node)
        : node_(&node), tracer_(tracer) {}

    const boost::property_tree::ptree& node() const { return *node_; }
    const std::string& text() const;
    tuva::string16_t GetValue() const;  // throws std::bad_cast unless the text is UTF-8
    tuva::ITracer* tracer() const { return tracer_; }

    std::optional<PropertyTreeReadAdapter> Find(const char* path) const;
    PropertyTreeReadAdapter Get(const char* path) const;  // throws if the element is missing
    // Visits the children named `item`. Traces the others under the name of `function`.
    void ForEach(const char* item, const char* function, UnknownNode form,
                 const std::function<void(const PropertyTreeReadAdapter&)>& visit) const;

    // These return a default value if the element is missing or invalid.
    tuva::string16_t GetString(const char* path) const;
    std::int32_t GetInt(const char* path) const;
    bool GetBool(const char* path, bool byDefault) const;  // any text except "yes" is false; ignores case
    tuva::DateTime GetDateTime(const char* path) const;

    // These throw if the element is missing or invalid.
    tuva::Guid GetGuid(const char* path) const;
    tuva::vector_t<tuva::Guid> GetGuidList(const char* path) const;

private:
    const boost::property_tree::ptree* node_;
    tuva::ITracer* tracer_;
};
using Element = PropertyTreeReadAdapter;

// These also trace whether the element restricts the patch.
std::uint32_t ReadIntegerElement(const Element& parent, const char* name, const char* description);
tuva::string16_t ReadStringElement(const Element& parent, const char* name, const char* description);
bool ReadBooleanElement(const Element& parent, const char* name, bool byDefault, const char* description);
tuva::vector_t<tuva::string16_t> ReadStringListElement(const Element& parent, const char* list,
                                                       const char* item, const char* description);
RangeList ReadRangesElement(const Element& parent, const char* name, const char* description);
RangeList ReadDateRangesElement(const Element& parent, const char* name, const char* description);

// Parses "31.1.2024 8:30". The time defaults to midnight.
std::optional<winapi::SYSTEMTIME> ParseCalendarTime(const std::string& text);
tuva::string8_t FormatCalendarTime(const winapi::SYSTEMTIME& time);

}  // namespace patch_metadata
