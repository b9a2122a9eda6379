/*
 * Tests how errors become result codes and text: Windows codes are translated, exceptions describe
 * themselves with properties and a call stack, and handle_current_exception turns whatever is
 * being handled into a code and a traced line. Most tests need the simulated machine, which
 * provides the stack capture.
 */
#include "tuva/exception.h"

#include <gtest/gtest.h>

#include "tuva/service_locator.h"
#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/modules.h"

namespace tuva {
namespace {

using ::testing::Test;

TEST(ResultTest, ConvertsWindowsErrorsToResultCodes) {
    // A plain Windows error and its 0x8007 form give the same code, as 2 and 0x80070002 show.
    // Errors without a code of their own are put into that form: 1234 is 0x4D2 and becomes
    // 0x800704D2.
    const std::pair<std::uint32_t, std::uint32_t> cases[] = {
        {0, 0},          {2, 0x80010102},    {0x80070002, 0x80010102}, {0x80004005, 0x80010100},
        {0x00012345, 0}, {1234, 0x800704D2}, {259, 0x80070103},        {0x80070005, 0x80000045},
    };
    for (const auto& [error, code] : cases) EXPECT_EQ(Code(windows::ResultCodeFromSystemError(error)), code);
    // The text lookup doesn't translate: 0x80070005 is unknown here, though the conversion above
    // turns it into 0x80000045.
    for (const std::uint32_t unknown : {0x80000048u, 2u, 0x80070005u})
        EXPECT_EQ(GetResultCodeText(Result(unknown)), "Unknown result code");
    EXPECT_EQ(GetResultCodeText(sFalse), "False");
}

struct ExceptionTest : Test {
    winapi::Machine machine;
};

TEST_F(ExceptionTest, DescribesCauseAndCallStack) {
    const CheckResultFailedException error(eNotFound);
    EXPECT_EQ(error.GetDescription(), u"0x8000004c (Not found)");
    const std::string text = error.what();
    // The search leaves out the source location before this part and the stack frames after it,
    // which change with the build.
    EXPECT_NE(text.find("): Expression failed. Properties:\ntuva.result=0x8000004c\nCall stack:\n 0# "),
              std::string::npos);
    const GetInterfaceException missing(InterfaceId{0x1234}, 7, eInterfaceNotSupported);
    EXPECT_NE(std::string(missing.what())
                  .find(": Can't get interface. Properties:\ntuva.iid=0x00001234\n"
                        "tuva.serviceKey=0x00000007\ntuva.result=0x80000001\n"),
              std::string::npos);
    EXPECT_STREQ(Exception().what(), "Unknown exception");
}

TEST_F(ExceptionTest, LeavesTheCallStackEmptyWhenWindowsCantCaptureIt) {
    // This must come before the first exception, because the entries found in ntdll.dll are kept
    // for the machine.
    machine.modules().RemoveExport(u"ntdll.dll", "RtlCaptureStackBackTrace");
    EXPECT_TRUE(std::string(exception("x").what()).ends_with(": x. Call stack:\n"));
}

// handle_current_exception works on the exception being handled, so it has to be called inside the
// catch block.
template <class E>
result_t Handle(const E& error, ITracer* tracer = nullptr) {
    try {
        throw error;
    } catch (...) {
        return handle_current_exception(tracer, "Starting:");
    }
}

TEST_F(ExceptionTest, ConvertsExceptionsToResultCodes) {
    EXPECT_EQ(Handle(ResultCodeException(eNotFound)), eNotFound);
    // A success code in an exception is replaced, or the caller would take the failure for
    // success.
    EXPECT_EQ(Handle(ResultCodeException(sFalse)), eExceptionWithSuccessfulResultCode);
    EXPECT_EQ(Handle(RuntimeError(u"x")), eExceptionHasNoResultCode);
    EXPECT_EQ(Handle(GetInterfaceException(InterfaceId{1}, 0, eNotReady)), eNotReady);
    EXPECT_EQ(Handle(std::bad_alloc()), eOutOfMemory);
    EXPECT_EQ(Handle(std::out_of_range("x")), eOutOfRange);
    // Nothing is being handled here, which has a code of its own.
    EXPECT_EQ(handle_current_exception(static_cast<ITracer*>(nullptr)), eNoCurrentException);

    const auto tracer = Make<testing::RecordingTracer>(300);
    EXPECT_EQ(Handle(5, tracer.get()), eUnknownException);
    EXPECT_EQ(tracer->lines().back(), "Starting: unknown exception");
    EXPECT_EQ(Handle(std::invalid_argument("bad name"), tracer.get()), eInvalidArgument);
    EXPECT_EQ(tracer->lines().back(), "Starting: bad name");
    EXPECT_EQ(Handle(RuntimeError() << "Bad count " << 7, tracer.get()), eExceptionHasNoResultCode);
    EXPECT_TRUE(tracer->lines().back().starts_with("Starting: Bad count 7. At "));
    // The byte 0xFF never occurs in UTF-8, yet the message must not disturb the handling.
    EXPECT_EQ(Handle(RuntimeError() << "Bad byte \xFF"), eExceptionHasNoResultCode);
}

TEST_F(ExceptionTest, TracesNestedExceptions) {
    const auto run = [](ITracer* tracer) {
        try {
            try {
                throw ResultCodeException(eAccessDenied);
            } catch (...) {
                // Has to run inside the catch block, where it attaches the exception being handled
                // to the new one.
                std::throw_with_nested(std::runtime_error("outer"));
            }
        } catch (...) {
            return handle_current_exception(tracer);
        }
    };
    const auto tracer = Make<testing::RecordingTracer>();
    // The code comes from the outer exception, which has none, and not from the eAccessDenied
    // inside. The traced text joins both messages.
    EXPECT_EQ(run(tracer.get()), eExceptionHasNoResultCode);
    EXPECT_NE(tracer->lines().back().find("outer0x80000045 (Access denied)"), std::string::npos);
}

TEST_F(ExceptionTest, TracesFailedCallsWithTheirExpression) {
    const auto tracer = Make<testing::RecordingTracer>();
    const auto open = [](int) { return eNotFound; };
    // The macro returns the failed code instead of throwing and traces the source text of the
    // call, so the argument 5 is visible although the lambda ignores it.
    EXPECT_EQ(TUVA_TRY(tracer.get(), open(5)), eNotFound);
    EXPECT_NE(tracer->lines().back().find(
                  "(open(5)),(TUVA_SUCCEEDED(_result)) failed: result = 0x8000004c (Not found)"),
              std::string::npos);
}

}  // namespace
}  // namespace tuva
