/*
 * Finds the first entry in a list separated by semicolons whose regular expression matches a whole
 * locale. FindMatchingPattern cuts the list into views and passes each to Matches, which compiles
 * it and turns any standard exception into a traced mismatch, so a bad entry doesn't end the
 * search.
 */
#include "locale_patterns.h"

#include <boost/regex.hpp>

namespace bl::vpn_features {
namespace {

// The library limits the nesting depth and the steps of a match, but not the time and stack for compiling a
// long expression.
constexpr std::size_t kLongestPattern = 1024;

bool Matches(std::string_view pattern, std::string_view locale, tuva::ITracer* tracer) {
    try {
        // Thrown inside the `try` so that a long pattern is traced and skipped in the same way as
        // an invalid one.
        if (pattern.size() > kLongestPattern) throw std::length_error("it is too long");
        const boost::regex expression(pattern.data(), pattern.data() + pattern.size(),
                                      boost::regex::ECMAScript);
        const std::string text(locale);
        // The whole text must match: "en" doesn't match "en-US", but "en-.*" does.
        return boost::regex_match(text.c_str(), expression);
    } catch (const std::exception& error) {
        TUVA_TRACE(tracer, 300) << "Skip locale pattern " << pattern.substr(0, kLongestPattern) << ": "
                                << error.what();
        return false;
    }
}

}  // namespace

// The result is a view into `patterns`, so it is valid only as long as the caller's text.
std::optional<std::string_view> FindMatchingPattern(std::string_view patterns, std::string_view locale,
                                                    tuva::ITracer* tracer) {
    for (std::size_t begin = 0; (begin = patterns.find_first_not_of(';', begin)) != patterns.npos;) {
        // In ";;en-.*;de-DE" the first pattern begins at 2 and ends before 7, and the next begins
        // at 8. There `find` returns npos, and `substr` cuts the excessive length at the end of
        // the list.
        const std::string_view pattern = patterns.substr(begin, patterns.find(';', begin) - begin);
        if (Matches(pattern, locale, tracer)) return pattern;
        begin += pattern.size();
    }
    return std::nullopt;
}

}  // namespace bl::vpn_features
