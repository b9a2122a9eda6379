#include "host/process/setup_file.h"

#include <regex>

namespace host {

tuva::string8_t QuoteCodes(const tuva::string8_t& json) {
    static const std::regex kCode(R"re(("\s*:\s*)(0x[0-9A-Fa-f]+))re");
    tuva::string8_t quoted;
    std::regex_replace(std::back_inserter(quoted), json.begin(), json.end(), kCode, "$1\"$2\"");
    return quoted;
}

}  // namespace host
