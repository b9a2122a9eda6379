// Result codes of interface functions.
#pragma once

#include <cstdint>
#include <string_view>

namespace tuva {

// 0 is success, 1 is success with the answer "no", and values with the top bit set are failures. Assign
// results that don't matter to std::ignore.
enum class [[nodiscard]] result_t : std::int32_t {};

// Takes an unsigned number because failure codes don't fit into a positive std::int32_t. The cast
// keeps the bits and makes such codes negative: 0x80000001 becomes -2147483647.
constexpr result_t Result(std::uint32_t code) {
    return static_cast<result_t>(code);
}
// Undoes Result with the same 32 bits, so Code(eNotImplemented) is 0x80000043 again. The unsigned
// type suits FormatHex32 and comparisons with literals.
constexpr std::uint32_t Code(result_t result) {
    return static_cast<std::uint32_t>(result);
}
// The top bit is the sign bit, so one comparison with 0 separates failures from successes. sFalse
// passes too: a caller that needs the answer, and not just the absence of an error, must compare
// with sOk.
constexpr bool Succeeded(result_t result) {
    return static_cast<std::int32_t>(result) >= 0;
}
constexpr bool Failed(result_t result) {
    return !Succeeded(result);
}

// A value-initialized result_t{} equals this, so a variable set up that way reads as a success
// until a real result is assigned.
inline constexpr result_t sOk = Result(0);
// filesystem::IsExists answers with this value when there is nothing at the path, so testing its
// result with Succeeded doesn't tell whether the path exists.
inline constexpr result_t sFalse = Result(1);

// Implements::QueryInterface returns this together with a null pointer and without adding a
// reference. InterfacePtr::As turns it, like other failures, into a null InterfacePtr.
inline constexpr result_t eInterfaceNotSupported = Result(0x80000001);
inline constexpr result_t eUnexpected = Result(0x80000040);
inline constexpr result_t eOutOfMemory = Result(0x80000041);
inline constexpr result_t eNotSupported = Result(0x80000042);
// Also the answer of a module's exported object factory function for a class that it doesn't know,
// where eClassNotFound might be expected.
inline constexpr result_t eNotImplemented = Result(0x80000043);
inline constexpr result_t eBufferTooSmall = Result(0x80000044);
inline constexpr result_t eAccessDenied = Result(0x80000045);
inline constexpr result_t eInvalidArgument = Result(0x80000046);
inline constexpr result_t eBadCast = Result(0x80000047);
inline constexpr result_t eNotMatched = Result(0x8000004A);
inline constexpr result_t eUnspecifiedError = Result(0x8000004B);
// One of the three codes that IsNotFound accepts. Another code for a missing entry has to be added
// there, or callers will treat it as an ordinary failure.
inline constexpr result_t eNotFound = Result(0x8000004C);
inline constexpr result_t eFound = Result(0x8000004D);
inline constexpr result_t eLocked = Result(0x8000004F);
inline constexpr result_t eNotLocked = Result(0x80000050);
inline constexpr result_t eOperationCancelled = Result(0x80000051);
inline constexpr result_t eMethodNotFound = Result(0x80000057);
inline constexpr result_t eStackIsEmpty = Result(0x80000058);
inline constexpr result_t eMediaError = Result(0x80000059);
inline constexpr result_t eInvalidSignature = Result(0x8000005A);
inline constexpr result_t eInvalidVersion = Result(0x8000005B);
inline constexpr result_t eInvalidSize = Result(0x8000005C);
inline constexpr result_t eInvalidType = Result(0x8000005D);
inline constexpr result_t eOutOfRange = Result(0x8000005E);
inline constexpr result_t eOutOfSpace = Result(0x80000062);
inline constexpr result_t eNotReady = Result(0x80000063);
inline constexpr result_t eLessThan = Result(0x80000064);
inline constexpr result_t eMoreThan = Result(0x80000065);
inline constexpr result_t eProhibited = Result(0x80000066);
inline constexpr result_t eAlreadyDone = Result(0x80000067);
inline constexpr result_t eNeedReboot = Result(0x80000068);
inline constexpr result_t eBasesCorrupted = Result(0x80000069);
inline constexpr result_t eInvalidState = Result(0x8000006A);
inline constexpr result_t eNotInitialized = Result(0x8000006B);
inline constexpr result_t eInsufficientResources = Result(0x8000006C);
inline constexpr result_t eReparsePointsProhibited = Result(0x8000006E);
inline constexpr result_t eInvalidResult = Result(0x80000071);
inline constexpr result_t eUnknownException = Result(0x80000072);
inline constexpr result_t eMetaInformationNotFound = Result(0x80000076);
inline constexpr result_t eNumericalTypeOverflow = Result(0x80000077);
// Not limited to files: ReadAll returns it for content above 256 MB, and LimitedBody for a write
// that would exceed its maximum.
inline constexpr result_t eFileIsTooBig = Result(0x80000078);
inline constexpr result_t eTraceLevelOk = Result(0x80000079);
inline constexpr result_t eTraceLevelProhibited = Result(0x8000007A);
// IsNotFound returns false for this code, and also for eSettingsNotFound and ePropertyNotFound, in
// spite of their names.
inline constexpr result_t eClassNotFound = Result(0x80000100);
inline constexpr result_t eSettingsAreRequired = Result(0x80000101);
inline constexpr result_t eUnexpectedSettings = Result(0x80000102);
inline constexpr result_t eWrongSettingsType = Result(0x80000103);
inline constexpr result_t eWrongSettingsRevision = Result(0x80000104);
inline constexpr result_t eSettingsNotFound = Result(0x80000105);
inline constexpr result_t eObjectIsUntrusted = Result(0x80000106);
inline constexpr result_t eNoCurrentException = Result(0x80000150);
inline constexpr result_t eExceptionHasNoResultCode = Result(0x80000151);
inline constexpr result_t eExceptionWithSuccessfulResultCode = Result(0x80000152);
inline constexpr result_t ePropertyNotFound = Result(0x80000180);
inline constexpr result_t eOperationTimeout = Result(0x80000221);
inline constexpr result_t eInvalidSymbol = Result(0x80000300);
inline constexpr result_t eNonDecSymbol = Result(0x80000301);
inline constexpr result_t eNonHexSymbol = Result(0x80000302);
inline constexpr result_t eNonBase64Symbol = Result(0x80000303);
inline constexpr result_t eSyntaxError = Result(0x80000310);
// The GuidFromString overload with an output argument returns this and leaves the GUID unchanged;
// the other overload throws instead.
inline constexpr result_t eGUIDSyntaxError = Result(0x80000311);
inline constexpr result_t eOIDSyntaxError = Result(0x80000312);
inline constexpr result_t eDateTimeSyntaxError = Result(0x80000313);

// From here on, the upper half is 0x8001 instead of 0x8000. The top bit is set in both, so Failed
// treats the two groups alike.
inline constexpr result_t eUnspecifiedPlatformError = Result(0x80010100);
inline constexpr result_t eInvalidHandle = Result(0x80010101);
inline constexpr result_t eFileNotFound = Result(0x80010102);
inline constexpr result_t ePathNotFound = Result(0x80010103);
inline constexpr result_t eSharingViolation = Result(0x80010104);
inline constexpr result_t eAlreadyExists = Result(0x80010105);
inline constexpr result_t eWaitAbandoned = Result(0x80010106);
inline constexpr result_t eSymbolNotFound = Result(0x80010107);
inline constexpr result_t eSxsIsIncorrect = Result(0x80010108);
inline constexpr result_t eInvalidPathName = Result(0x80010109);
// The numbers are hexadecimal, so 0x8001010A to 0x8001010F lie unassigned between this code and
// the previous one.
inline constexpr result_t eCannotOpenAnAnonymousLevelSecurityToken = Result(0x80010110);
inline constexpr result_t ePasswordIsInvalid = Result(0x80010111);
inline constexpr result_t eModuleNotFound = Result(0x80010112);
inline constexpr result_t eSystemImageBadSignature = Result(0x80010113);
inline constexpr result_t eCloudFileRequestAborted = Result(0x80010114);
inline constexpr result_t eMemoryMappingFailed = Result(0x80010115);
inline constexpr result_t eNetworkError = Result(0x80010116);
inline constexpr result_t eSystemImageBadFormat = Result(0x80010117);
inline constexpr result_t eSystemShutdownInProgress = Result(0x80010118);

// Returns true if a storage or the registry has no such entry. After other failures, the entry may exist.
constexpr bool IsNotFound(result_t result) {
    // A missing parent folder counts, since the entry can't exist without it. eAccessDenied and
    // eSharingViolation give false, and so does sFalse, because successes aren't examined here.
    return result == eNotFound || result == eFileNotFound || result == ePathNotFound;
}

// The result is a view: the caller has nothing to free, and should use its length instead of
// relying on a terminator.
std::string_view GetResultCodeText(result_t result);

namespace windows {

// Converts a Windows error code or a failed HRESULT.
result_t ResultCodeFromSystemError(std::uint32_t error);
// Windows keeps the last error per thread, and later API calls may overwrite it. Call this
// directly after the function that failed, before any cleanup or tracing.
result_t ResultCodeFromLastError();
// Converts the NTSTATUS of a native function.
result_t ResultCodeFromNtStatus(std::int32_t status) noexcept;

}  // namespace windows
}  // namespace tuva
