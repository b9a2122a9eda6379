#include "tuva/command_line.h"

#include "tuva/exception.h"

namespace tuva {

// Programs read backslashes literally, except before a quotation mark, where they must be doubled.
string16_t QuoteArgument(std::u16string_view argument) {
    if (argument.find(u'\0') != argument.npos) throw InvalidArgumentException(u"Argument of a program");
    string16_t line = u"\"";
    std::size_t backslashes = 0;
    for (const char16_t unit : argument) {
        if (unit == u'"') line.append(backslashes + 1, u'\\');
        backslashes = unit == u'\\' ? backslashes + 1 : 0;
        line += unit;
    }
    line.append(backslashes, u'\\');
    line += u'"';
    return line;
}

string16_t BuildCommandLine(std::u16string_view program, const std::vector<std::u16string_view>& arguments) {
    constexpr std::u16string_view kNeedsQuotes(u" \t\n\v\"", 5);
    if (program.find_first_of(std::u16string_view(u"\"\0", 2)) != program.npos)
        throw InvalidArgumentException(u"Program name");
    string16_t line = u"\"";
    line.append(program).append(u"\"");
    for (const std::u16string_view argument : arguments) {
        if (argument.find(u'\0') != argument.npos) throw InvalidArgumentException(u"Argument of a program");
        line += u' ';
        if (argument.empty() || argument.find_first_of(kNeedsQuotes) != argument.npos) {
            line += QuoteArgument(argument);
        } else {
            line += argument;
        }
    }
    return line;
}

}  // namespace tuva
