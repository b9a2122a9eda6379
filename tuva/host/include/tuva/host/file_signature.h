// The host's check of file signatures. Optional service.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace tuva {

struct FileSignatureParameters {
    std::uint32_t flags = 0;
};

// Findings of the verifier, which the module ignores.
struct FileSignatureResult {
    std::uint32_t reserved1 = 0;
    std::uint64_t reserved2 = 0;
    string16_t text1, text2, text3, text4;
    std::uint32_t reserved3 = 0;
    vector_t<std::uint8_t> bytes;
    string16_t text5;
};

struct IFileSignatureVerifier : IObject {
    static constexpr InterfaceId kIid{0x850EBB8E};
    virtual result_t VerifySignatureByFilename(std::u16string_view path,
                                               const FileSignatureParameters& parameters,
                                               FileSignatureResult& result) = 0;
};

}  // namespace tuva
