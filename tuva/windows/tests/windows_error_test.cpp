#include "tuva/windows/windows_error.h"

#include <gtest/gtest.h>

#include <system_error>

#include "tuva/testing.h"
#include "winapi/base.h"
#include "winapi/machine.h"

namespace tuva::windows {
namespace {

using windows_helpers::WindowsErrorException;
using windows_helpers::WindowsErrorToResultCode;

TEST(WindowsErrorTest, DescribesTheError) {
    winapi::Machine machine;
    const WindowsErrorException refused(5, "::Open()");
    EXPECT_EQ(refused.GetDescription(),
              u"System error: 0x00000005. Access was refused. Expression: '::Open()'");
    EXPECT_EQ(refused.GetResultCode(), eAccessDenied);
    EXPECT_EQ(refused.error(), 5);
    EXPECT_EQ(testing::Traced([](auto& out) { out << TracedError{5} << " " << TracedError{4711}; }),
              "0x00000005 (Access was refused) 0x00001267");

    winapi::SetLastError(0x57A);
    try {
        ThrowLastError("Failed to ask");
    } catch (const std::system_error& error) {
        EXPECT_EQ(error.code().value(), 0x57A);
        EXPECT_TRUE(std::string(error.what()).starts_with("Failed to ask, lastError = 0x57a"));
    }
}

TEST(WindowsErrorTest, ConvertsAllKindsOfErrors) {
    EXPECT_EQ(WindowsErrorToResultCode(0), sOk);
    EXPECT_EQ(WindowsErrorToResultCode(2), eFileNotFound);
    EXPECT_EQ(WindowsErrorToResultCode(258), eOperationTimeout);
    EXPECT_EQ(WindowsErrorToResultCode(0xC0000022), eAccessDenied);
    EXPECT_EQ(WindowsErrorToResultCode(0x80070005), eAccessDenied);
}

}  // namespace
}  // namespace tuva::windows
