// The character set of a downloaded page. Empty when nothing names it.
#pragma once

#include <string>
#include <string_view>

namespace charset_utils {

std::string GetCharsetFromContentType(std::string_view contentType);  // in lower case
std::string GetCharsetFromHtmlMeta(std::string_view page);            // as the page writes it

}  // namespace charset_utils
