/*
 * Gives result codes a readable text, and translates Windows error numbers and NT status values
 * into result codes. Both translations look for a known number first, so that callers can test for
 * one framework code whatever interface reported the problem. Unlisted failures keep their Windows
 * error number inside a result code where there is one, and otherwise become
 * eUnspecifiedPlatformError.
 */
#include "tuva/result.h"

#include "tuva/windows/system.h"
#include "winapi/base.h"

namespace tuva {
namespace {

struct Text {
    result_t result;
    std::string_view text;
};

// Searched from the top, so the order has no meaning except that the first of two rows with the
// same code would win. A code without a row is reported as unknown.
constexpr Text kTexts[] = {
    {sOk, "No error"},
    {sFalse, "False"},
    {eInterfaceNotSupported, "Interface not supported"},
    {eUnexpected, "Unexpected"},
    {eOutOfMemory, "Out of memory"},
    {eNotSupported, "Not supported"},
    {eNotImplemented, "Not implemented"},
    {eBufferTooSmall, "Buffer too small"},
    {eAccessDenied, "Access denied"},
    {eInvalidArgument, "Invalid argument"},
    {eBadCast, "Bad cast"},
    {eNotMatched, "Not matched"},
    {eUnspecifiedError, "Unspecified error"},
    {eNotFound, "Not found"},
    {eFound, "Found"},
    {eLocked, "Locked"},
    {eNotLocked, "Not locked"},
    {eOperationCancelled, "Operation cancelled"},
    {eMethodNotFound, "Method not found"},
    {eStackIsEmpty, "Stack is empty"},
    {eMediaError, "Media error"},
    {eInvalidSignature, "Invalid signature"},
    {eInvalidVersion, "Invalid version"},
    {eInvalidSize, "Invalid size"},
    {eInvalidType, "Invalid type"},
    {eOutOfRange, "Out of range"},
    {eOutOfSpace, "Out of space"},
    {eNotReady, "Not ready"},
    {eLessThan, "Less than"},
    {eMoreThan, "More than"},
    {eProhibited, "Prohibited"},
    {eAlreadyDone, "Already done"},
    {eNeedReboot, "Need reboot"},
    {eBasesCorrupted, "Bases corrupted"},
    {eInvalidState, "Invalid state"},
    {eNotInitialized, "Not initialized"},
    {eInsufficientResources, "Insufficient resources"},
    {eReparsePointsProhibited, "Reparse Points Prohibited"},
    {eInvalidResult, "Invalid result"},
    {eUnknownException, "Unknown exception"},
    {eMetaInformationNotFound, "Meta information not found"},
    {eNumericalTypeOverflow, "Numerical type overflow"},
    {eFileIsTooBig, "File is too big"},
    {eTraceLevelOk, "Trace level ok"},
    {eTraceLevelProhibited, "Trace level prohibited"},
    {eClassNotFound, "Class not found"},
    {eSettingsAreRequired, "Settings are required"},
    {eUnexpectedSettings, "Unexpected settings"},
    {eWrongSettingsType, "Wrong settings type"},
    {eWrongSettingsRevision, "Wrong settings revision"},
    {eSettingsNotFound, "Settings not found"},
    {eObjectIsUntrusted, "Object is untrusted"},
    {eNoCurrentException, "No current exception"},
    {eExceptionHasNoResultCode, "Exception has no result code"},
    {eExceptionWithSuccessfulResultCode, "Exception with successful result code"},
    {ePropertyNotFound, "Property not found"},
    {eOperationTimeout, "Operation timeout"},
    {eInvalidSymbol, "Invalid symbol"},
    {eNonDecSymbol, "Non dec symbol"},
    {eNonHexSymbol, "Non hex symbol"},
    {eNonBase64Symbol, "Non base64 symbol"},
    {eSyntaxError, "Syntax error"},
    {eGUIDSyntaxError, "GUID syntax error"},
    {eOIDSyntaxError, "OID syntax error"},
    {eDateTimeSyntaxError, "DateTime syntax error"},
    {eUnspecifiedPlatformError, "Unspecified platform error"},
    {eInvalidHandle, "Invalid handle"},
    {eFileNotFound, "File not found"},
    {ePathNotFound, "Path not found"},
    {eSharingViolation, "Sharing violation"},
    {eAlreadyExists, "Already exists"},
    {eWaitAbandoned, "Wait abandoned"},
    {eSymbolNotFound, "Symbol not found"},
    {eSxsIsIncorrect, "Sxs is incorrect"},
    {eInvalidPathName, "Invalid path name"},
    {eCannotOpenAnAnonymousLevelSecurityToken, "Cannot open an anonymous level security token"},
    {ePasswordIsInvalid, "Password is invalid"},
    {eModuleNotFound, "Module not found"},
    {eSystemImageBadSignature, "System image bad signature"},
    {eCloudFileRequestAborted, "Cloud file request aborted"},
    {eMemoryMappingFailed, "Memory mapping failed"},
    {eNetworkError, "Network error"},
    {eSystemImageBadFormat, "System image bad format"},
    {eSystemShutdownInProgress, "System shutdown in progress"},
};

}  // namespace

// The returned view refers to a string literal and stays valid for the life of the program.
std::string_view GetResultCodeText(result_t result) {
    for (const Text& row : kTexts)
        if (row.result == result) return row.text;
    return "Unknown result code";
}

namespace windows {

// Accepts plain error numbers and also values that are already an HRESULT. Listed numbers get
// their framework code, and other values are sorted by their bits after the switch.
result_t ResultCodeFromSystemError(std::uint32_t error) {
    // The parts of an HRESULT: the top bit marks a failure, the facility tells its source, and
    // facility 7 holds Windows error numbers in the low 16 bits.
    constexpr std::uint32_t kFailure = 0x80000000, kFacility = 0x0FFF0000, kWindows = 0x00070000;
    switch (error) {
        case 0:
            return sOk;
        // Several numbers may share one result, so the original number can't be recovered from it.
        // Here an invalid function and an unsupported request become the same code.
        case 1:
        case 50:
            return eNotSupported;
        case 2:
            return eFileNotFound;
        // Besides a missing path, this covers a network path that wasn't found and an invalid
        // directory name.
        case 3:
        case 53:
        case 267:
            return ePathNotFound;
        case 5:
            return eAccessDenied;
        case 6:
            return eInvalidHandle;
        case 8:
            return eOutOfMemory;
        case 21:
            return eNotReady;
        case 24:
            return eInvalidSize;
        case 31:
            return eUnspecifiedError;
        // Covers both a file opened without sharing and a locked region of a file.
        case 32:
        case 33:
            return eSharingViolation;
        // Windows reports an existing file as 80 or 183, depending on the call.
        case 80:
        case 183:
            return eAlreadyExists;
        case 87:
        case 160:
            return eInvalidArgument;
        // Includes 234, which Windows uses when more data is available than the buffer could take.
        case 111:
        case 122:
        case 234:
            return eBufferTooSmall;
        case 112:
            return eOutOfSpace;
        case 123:
            return eInvalidPathName;
        case 126:
            return eModuleNotFound;
        case 127:
            return eSymbolNotFound;
        case 193:
            return eSystemImageBadFormat;
        case 393:
            return eCloudFileRequestAborted;
        case 637:
            return eSystemImageBadSignature;
        case 995:
            return eOperationCancelled;
        case 1168:
            return eNotFound;
        case 1247:
            return eAlreadyDone;
        case 1347:
            return eCannotOpenAnAnonymousLevelSecurityToken;
        case 1413:
            return eOutOfRange;
        case 1450:
            return eInsufficientResources;
        case 1460:
            return eOperationTimeout;
        case 1630:
            return eInvalidType;
        case 14001:
            return eSxsIsIncorrect;
        default:
            break;
    }
    // An unlisted number is packed into an HRESULT: 1223, which is 0x4C7, becomes 0x800704C7.
    if (error < 0x10000) return Result(kFailure | kWindows | error);
    // A larger value without the top bit is an HRESULT that reports success.
    if (!(error & kFailure)) return sOk;
    // Unpacks a Windows error so that it gets the same code as the plain number: 0x80070005 is
    // looked up again as 5 and gives eAccessDenied. The masked number is below 0x10000, so this
    // recurses at most once. Other facilities, as in 0x80004005, have no Windows error to look up.
    return (error & kFacility) == kWindows ? ResultCodeFromSystemError(error & 0xFFFF)
                                           : eUnspecifiedPlatformError;
}

result_t ResultCodeFromLastError() {
    // Call this directly after the function that failed, because other system calls may overwrite
    // the thread's last error. If that is 0, the result is sOk.
    return ResultCodeFromSystemError(winapi::GetLastError());
}

// Translates the listed values itself, without needing the system's conversion function, and asks
// that function about the remaining failures.
result_t ResultCodeFromNtStatus(std::int32_t status) noexcept {
    // Unsigned, so that the failure values, which are negative as a status, can be compared with
    // the constants below.
    const auto code = static_cast<std::uint32_t>(status);
    // NT has twelve separate values for an invalid first to twelfth parameter; the position is
    // lost here.
    if (code >= 0xC00000EF && code <= 0xC00000FA) return eInvalidArgument;
    switch (code) {
        // A timeout isn't negative, so it must be caught before the test for success below.
        case 0x00000102:
            return eOperationTimeout;
        // The first is a warning that the data was cut off, the second an error. Both tell the
        // caller to provide a larger buffer.
        case 0x80000005:
        case 0xC0000023:
            return eBufferTooSmall;
        case 0xC0000001:
            return eUnspecifiedError;
        // Covers a wrong length for an information class as well as invalid view and buffer sizes.
        case 0xC0000004:
        case 0xC000001F:
        case 0xC0000206:
            return eInvalidSize;
        case 0xC0000008:
            return eInvalidHandle;
        case 0xC000000D:
            return eInvalidArgument;
        case 0xC0000017:
            return eOutOfMemory;
        case 0xC0000022:
            return eAccessDenied;
        case 0xC0000024:
            return eInvalidType;
        case 0xC0000033:
        case 0xC0000039:
            return eInvalidPathName;
        case 0xC0000034:
            return eFileNotFound;
        case 0xC0000035:
            return eAlreadyExists;
        case 0xC000003A:
            return ePathNotFound;
        case 0xC0000043:
            return eSharingViolation;
        // A missing procedure, ordinal or entry point, including those that a driver imports.
        case 0xC000007A:
        case 0xC0000138:
        case 0xC0000139:
        case 0xC0000262:
        case 0xC0000263:
            return eSymbolNotFound;
        case 0xC000007B:
            return eSystemImageBadFormat;
        case 0xC000007F:
            return eOutOfSpace;
        case 0xC000009A:
            return eInsufficientResources;
        case 0xC00000A3:
            return eNotReady;
        case 0xC00000BB:
            return eNotSupported;
        case 0xC0000135:
            return eModuleNotFound;
        case 0xC0000225:
            return eNotFound;
        case 0xC0000240:
            return eOperationCancelled;
        case 0xC00002D1:
            return eSystemImageBadSignature;
        case 0xC000CF16:
            return eCloudFileRequestAborted;
        default:
            break;
    }
    // Success and informational values aren't negative. Warnings, from 0x80000000, are, and so
    // they count as failures.
    if (status >= 0) return sOk;
    // The entry is optional and may be null, hence the fallback.
    const auto toError = system::OptionalEntries().RtlNtStatusToDosError;
    // The number is packed directly, without the switch in ResultCodeFromSystemError: status
    // 0x80000006 converts to error 18 and gives 0x80070012.
    return toError ? Result(0x80070000 | (toError(status) & 0xFFFF)) : eUnspecifiedPlatformError;
}

}  // namespace windows
}  // namespace tuva
