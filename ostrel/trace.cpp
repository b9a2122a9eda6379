#include "ostrel/trace.h"

#include <cstdio>

namespace ost {

std::string TraceArgument::Format(std::string_view directive) const {
    if (directive.back() != 'X') return decimal_;
    char digits[32];
    const int width = directive.starts_with('0') ? std::atoi(directive.data()) : 0;
    return std::string(digits, std::snprintf(digits, sizeof(digits), "%0*llX", std::min(width, 16),
                                             static_cast<unsigned long long>(bits_)));
}

error_t WriteTrace(Object* object, std::uint32_t level, std::string_view format,
                   std::span<const TraceArgument> arguments) {
    Root* const root = GetRoot();
    if (!root) return eUnexpected;
    std::string text;
    for (const TraceArgument& argument : arguments) {
        const std::size_t start = format.find('%');
        const std::size_t end = format.find_first_of("dsSuX", start);
        if (end == format.npos) break;
        text += format.substr(0, start);
        text += argument.Format(format.substr(start + 1, end - start));
        format.remove_prefix(end + 1);
    }
    return root->WriteTrace(object, level, text.append(format));
}

}  // namespace ost
