#include "tuva/windows/windows_error.h"

#include <system_error>

#include "tuva/text.h"
#include "winapi/base.h"

namespace tuva::windows {

string16_t GetErrorText(std::uint32_t error) {
    constexpr winapi::DWORD kEnglish = 1033;
    winapi::WCHAR* message = nullptr;
    // FORMAT_MESSAGE_ALLOCATE_BUFFER stores the address of a new buffer in `message`.
    const winapi::DWORD length = winapi::FormatMessageW(
        winapi::FORMAT_MESSAGE_ALLOCATE_BUFFER | winapi::FORMAT_MESSAGE_FROM_SYSTEM |
            winapi::FORMAT_MESSAGE_IGNORE_INSERTS,
        nullptr, error, kEnglish, reinterpret_cast<winapi::WCHAR*>(&message), 0, nullptr);
    if (length == 0) return {};
    string16_t text(message, length);
    winapi::LocalFree(message);
    text.resize(text.find_last_not_of(u"\r\n.") + 1);
    return text;
}

trace::TraceStream& operator<<(trace::TraceStream& out, TracedError error) {
    out << tuva::trace::WriteHex32{error.code};
    const string16_t text = GetErrorText(error.code);
    return text.empty() ? out : out << " (" << std::u16string_view(text) << ")";
}

void ThrowLastError(std::string_view message) {
    const winapi::DWORD error = winapi::GetLastError();
    std::string text(message);
    text.append(", lastError = 0x").append(ToString(error, {.base = 16}));
    throw std::system_error(static_cast<int>(error), std::system_category(), text);
}

}  // namespace tuva::windows

namespace windows_helpers {

using namespace tuva;

result_t WindowsErrorToResultCode(std::uint32_t error) {
    switch (error) {
        case 258:
            return eOperationTimeout;
        case 1115:
            return eInvalidState;
        case 1503:
            return Result(0xA0160001);
        case 0x80000005:
        case 0xC0000023:
            return eBufferTooSmall;
        case 0x8000000A:
            return eNotReady;
        case 0x80090006:
            return eInvalidSignature;
        case 0x80310000:
            return eLocked;
        case 0x80310030:
            return eMediaError;
        case 0x8031005A:
            return eInvalidVersion;
        case 0x80310068:
        case 0x80310080:
            return eInvalidSize;
        case 0x803100B5:
            return eInterfaceNotSupported;
        case 0xC0000008:
            return eInvalidHandle;
        case 0xC000000D:
        case 0xC000090B:
            return eInvalidArgument;
        case 0xC0000017:
            return eOutOfMemory;
        case 0xC0000022:
            return eAccessDenied;
        case 0xC0000043:
        case 0xC0000055:
            return eSharingViolation;
        case 0xC000007F:
            return eOutOfSpace;
        case 0xC00000A6:
            return eCannotOpenAnAnonymousLevelSecurityToken;
        case 0xC00000BB:
            return eNotSupported;
        case 0xC00002D1:
            return eSystemImageBadSignature;
        case 0xC0150002:
            return eSxsIsIncorrect;
        default:
            return windows::ResultCodeFromSystemError(error);
    }
}

WindowsErrorException::WindowsErrorException(std::uint32_t error, std::string_view expression, Location where)
    : ResultCodeException(WindowsErrorToResultCode(error), {}, where), error_(error) {
    description_ = u"System error: 0x" + ToString16(error, {.width = 8, .base = 16, .fill = '0'}) + u". " +
                   windows::GetErrorText(error) + u". Expression: '" + text::Cast<string16_t>(expression) +
                   u"'";
}

void CheckWindows(bool success, std::string_view expression, std::source_location where) {
    if (!success) throw WindowsErrorException(winapi::GetLastError(), expression, where);
}

}  // namespace windows_helpers
