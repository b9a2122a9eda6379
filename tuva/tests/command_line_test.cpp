/*
 * Checks the quoting of BuildCommandLine twice: by its text, and by starting a program on a
 * simulated machine and comparing the arguments that arrive there.
 */
#include "tuva/command_line.h"

#include <gtest/gtest.h>

#include "tuva/exception.h"
#include "tuva/windows/handle.h"
#include "winapi/machine.h"
#include "winapi/machine/processes.h"

namespace tuva {
namespace {

TEST(CommandLineTest, QuotesArgumentsOnlyWhenNeeded) {
    EXPECT_EQ(BuildCommandLine(u"C:\\a b.exe", {u"-bl", u"a b", u""}), u"\"C:\\a b.exe\" -bl \"a b\" \"\"");
}

TEST(CommandLineTest, PassesArgumentsToProgramsUnchanged) {
    winapi::Machine machine;
    machine.processes().AddProgram(u"C:\\a b.exe", [](const winapi::Program&) { return 0; });
    // Backslashes before a quote or at the end of a quoted argument are the hard cases, because
    // there they could escape the quote.
    const std::vector<std::u16string> arguments{
        u"plain", u"",      u" ",       u"a b",  u"\"",           u"x\" /other",
        u"\\",    u"a b\\", u"a b\\\\", u"\\\"", u"\\\\\" \\\"y", u"tab\t",
    };
    string16_t line = BuildCommandLine(u"C:\\a b.exe", {arguments.begin(), arguments.end()});
    winapi::PROCESS_INFORMATION started{};
    // Without an application name the program is parsed from the line itself. CreateProcessW may
    // write to that line, so it must be a mutable string.
    ASSERT_TRUE(winapi::CreateProcessW(nullptr, line.data(), nullptr, nullptr, false, 0, nullptr, nullptr,
                                       nullptr, &started));
    const windows::Handle process(started.hProcess), thread(started.hThread);
    EXPECT_EQ(machine.processes().Launches().front().arguments, arguments);
}

TEST(CommandLineTest, RejectsTextThatCantBeQuoted) {
    EXPECT_THROW(BuildCommandLine(u"C:\\a.exe\" /other \""), InvalidArgumentException);
    // The explicit length keeps the embedded null, which would otherwise end the text.
    EXPECT_THROW(BuildCommandLine(u"C:\\a.exe", {std::u16string_view(u"a\0b", 3)}), InvalidArgumentException);
}

}  // namespace
}  // namespace tuva
