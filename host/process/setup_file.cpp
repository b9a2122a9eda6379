#include "host/process/setup_file.h"

#include <regex>

namespace host {

tuva::string8_t WithDecimalNumbers(const tuva::string8_t& json) {
    static const std::regex kMember(R"re(("\s*:\s*)("?)0x([0-9A-Fa-f]{1,8})\2)re");
    tuva::string8_t decimal;
    const char* rest = json.data();
    const char* const end = rest + json.size();
    for (std::cmatch found; std::regex_search(rest, end, found, kMember); rest = found[0].second) {
        const auto number = static_cast<std::int32_t>(std::stoul(found.str(3), nullptr, 16));
        decimal.append(rest, found[1].second).append(std::to_string(number));
    }
    return decimal.append(rest, end);
}

}  // namespace host
