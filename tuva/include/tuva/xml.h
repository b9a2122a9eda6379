// Parses XML from external sources.
#pragma once

#include <boost/property_tree/ptree_fwd.hpp>
#include <string>

namespace tuva {

// Drops comments, keeps whitespace, and puts attributes below "<xmlattr>". Throws
// boost::property_tree::ptree_error for invalid XML, and CheckFailedException for more than 100 nested
// elements, to protect the stack.
boost::property_tree::ptree ReadXml(const std::string& text);

}  // namespace tuva
