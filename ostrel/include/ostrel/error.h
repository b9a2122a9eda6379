// Result codes of the older framework, and their conversion to and from those of tuva.
#pragma once

#include "tuva/result.h"

namespace ost {

// Values with the top bit set are failures. The C library has a type with the same name: in addition to
// `using namespace ost`, write `using ost::error_t`.
enum class [[nodiscard]] error_t : std::uint32_t {};

constexpr std::uint32_t Code(error_t error) {
    return static_cast<std::uint32_t>(error);
}
constexpr bool Succeeded(error_t error) {
    return static_cast<std::int32_t>(Code(error)) >= 0;
}
constexpr bool Failed(error_t error) {
    return !Succeeded(error);
}

inline constexpr error_t sOk{0};
inline constexpr error_t sDecided{1};  // done: a decision was made, and no other receiver is asked
inline constexpr error_t sFalse{3};    // nothing to do, or refused without an error

inline constexpr error_t eUnexpected{0x80000040};
inline constexpr error_t eOutOfMemory{0x80000041};
inline constexpr error_t eNotSupported{0x80000042};
inline constexpr error_t eNotImplemented{0x80000043};
inline constexpr error_t eBufferTooSmall{0x80000044};
inline constexpr error_t eInvalidArgument{0x80000046};
inline constexpr error_t eNotMatched{0x8000004A};
inline constexpr error_t eUnspecifiedError{0x8000004B};
inline constexpr error_t eNothingFound{0x8000004C};
inline constexpr error_t eOperationCancelled{0x80000051};
inline constexpr error_t eInvalidSize{0x8000005C};
inline constexpr error_t eInvalidType{0x8000005D};
inline constexpr error_t eNotReady{0x80000063};
inline constexpr error_t eProhibited{0x80000066};

inline constexpr error_t eOtherRecordType{0x800000C0};
inline constexpr error_t eInvalidObject{0x800000C2};  // such as a closed object
inline constexpr error_t eNotFound{0x800000C5};
inline constexpr error_t eNoOwner{0x800000C7};
inline constexpr error_t eAlreadyExists{0x800000D1};
inline constexpr error_t eNoFunctionTable{0x80000100};
inline constexpr error_t ePropertyNotSet{0x80000180};
inline constexpr error_t eNoSuchProperty{0x80000188};
inline constexpr error_t eKeyNotFound{0x8000D002};  // registry key or value
inline constexpr error_t eNotHandled{0x80027001};
inline constexpr error_t eBadRange{0x80064001};  // invalid range in a string, or string too long

}  // namespace ost

namespace ost_tuva {

constexpr tuva::result_t OstrelErrorToTuvaResult(ost::error_t error) {
    switch (Code(error)) {
        case 1:
        case 2:
            return tuva::sOk;
        case 3:
            return tuva::sFalse;
        case Code(ost::eKeyNotFound):
        case Code(ost::eNotFound):
            return tuva::eNotFound;
        case Code(ost::eInvalidObject):
            return tuva::eNotInitialized;
        case Code(ost::eAlreadyExists):
            return tuva::eAlreadyExists;
        default:
            return tuva::Result(Code(error));
    }
}

constexpr ost::error_t TuvaResultToOstrelError(tuva::result_t result) {
    switch (result) {
        case tuva::sFalse:
            return ost::sFalse;
        case tuva::eNotFound:
        case tuva::eFileNotFound:
        case tuva::ePathNotFound:
            return ost::eNotFound;
        case tuva::eNotInitialized:
            return ost::eInvalidObject;
        case tuva::eAlreadyExists:
            return ost::eAlreadyExists;
        default:
            return ost::error_t{Code(result)};
    }
}

}  // namespace ost_tuva
