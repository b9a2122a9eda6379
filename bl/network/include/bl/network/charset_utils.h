// Reads the character set of a downloaded page. Returns an empty text if the page specifies none.
#pragma once

#include <string>
#include <string_view>

namespace charset_utils {

std::string GetCharsetFromContentType(std::string_view contentType);  // in lower case
std::string GetCharsetFromHtmlMeta(std::string_view page);            // with the page's capitalization

}  // namespace charset_utils
