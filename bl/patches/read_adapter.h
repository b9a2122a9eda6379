// Reading the elements of a manifest.
#pragma once

#include <boost/property_tree/ptree_fwd.hpp>
#include <functional>
#include <string>

#include "bl/patches/ranges.h"
#include "tuva/guid.h"
#include "tuva/trace.h"

// Every line about a manifest says which function wrote it.
#define MANIFEST_TRACE(tracer, level, function) TUVA_TRACE(tracer, level) << "[" << (function) << "] "

namespace patch_metadata {

// What the line about a stranger in a list names: the item that belongs there, the stranger, or both.
enum class UnknownNode { Expected, Found, Both };

// One element of a document, which has to live longer. Paths lead to elements below, with "." between their
// names; an attribute is "<xmlattr>." and its name.
class PropertyTreeReadAdapter {
public:
    PropertyTreeReadAdapter(tuva::ITracer* tracer, const boost::property_tree::ptree& node)
        : node_(&node), tracer_(tracer) {}

    const boost::property_tree::ptree& node() const { return *node_; }
    const std::string& text() const;
    tuva::string16_t GetValue() const;  // throws std::bad_cast for text that is no UTF-8
    tuva::ITracer* tracer() const { return tracer_; }

    std::optional<PropertyTreeReadAdapter> Find(const char* path) const;
    PropertyTreeReadAdapter Get(const char* path) const;  // throws for a missing element
    // Visits the children with this name; the others are traced in the name of `function`.
    void ForEach(const char* item, const char* function, UnknownNode form,
                 const std::function<void(const PropertyTreeReadAdapter&)>& visit) const;

    // What is missing or can't be read gives the default.
    tuva::string16_t GetString(const char* path) const;
    std::int32_t GetInt(const char* path) const;
    bool GetBool(const char* path, bool byDefault) const;  // "yes" in any case is true, other texts are false
    tuva::DateTime GetDateTime(const char* path) const;

    // These throw for what is missing or can't be read.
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

// Reads "31.1.2024 8:30"; without a time it is midnight.
std::optional<winapi::SYSTEMTIME> ParseCalendarTime(const std::string& text);
tuva::string8_t FormatCalendarTime(const winapi::SYSTEMTIME& time);

}  // namespace patch_metadata
