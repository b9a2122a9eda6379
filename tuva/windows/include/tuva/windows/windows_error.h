// Converts Windows errors to text, result codes, and exceptions.
#pragma once

#include "tuva/exception.h"

namespace tuva::windows {

// Returns the English message without its final period. Empty if there is none.
string16_t GetErrorText(std::uint32_t error);

// Traced as "0x00000005 (Access was refused)".
struct TracedError {
    std::uint32_t code;
};
trace::TraceStream& operator<<(trace::TraceStream& out, TracedError error);

// Throws std::system_error with text such as "message, lastError = 0x5".
[[noreturn]] void ThrowLastError(std::string_view message);

}  // namespace tuva::windows

namespace windows_helpers {

// Accepts an error code, an HRESULT, or an NTSTATUS.
tuva::result_t WindowsErrorToResultCode(std::uint32_t error);

class WindowsErrorException : public tuva::ResultCodeException {
public:
    WindowsErrorException(std::uint32_t error, std::string_view expression,
                          Location where = Location::current());

    std::uint32_t error() const { return error_; }
    tuva::string16_t GetDescription() const override { return description_; }

private:
    std::uint32_t error_;
};

// Throws the last error if `success` is false.
void CheckWindows(bool success, std::string_view expression,
                  std::source_location where = std::source_location::current());

}  // namespace windows_helpers
