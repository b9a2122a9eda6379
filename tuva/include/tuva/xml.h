// Reading XML texts from outside.
#pragma once

#include <boost/property_tree/ptree_fwd.hpp>
#include <string>

namespace tuva {

// Comments are dropped, texts stay as they are written, attributes stand below "<xmlattr>". Throws
// boost::property_tree::ptree_error for what is no XML, and CheckFailedException for elements nested deeper
// than any real document has them: they would overflow the stack.
boost::property_tree::ptree ReadXml(const std::string& text);

}  // namespace tuva
