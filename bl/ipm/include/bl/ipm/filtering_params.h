// Structured parameters for the filters of in-product messages.
#pragma once

#include "bl/agreements/agreement_fact.h"

namespace ipm {

// The fields of both version structures are registered in alphabetical order.
struct OsVersion {
    std::uint32_t Major = 0, Minor = 0, Build = 0, Compilation = 0;
    TUVA_RECORD(OsVersion, 0x7CFF2EA4, Build, Compilation, Major, Minor)
};

struct ApplicationVersion {
    std::uint32_t Major = 0, Minor = 0, Build = 0, Compilation = 0;
    std::optional<tuva::string8_t> Patch;
    TUVA_RECORD(ApplicationVersion, 0x93ECA74D, Build, Compilation, Major, Minor, Patch)
};

struct Os {
    std::uint32_t Platform = 0;
    std::uint32_t PlatformBits = 0;
    OsVersion Version;
    TUVA_RECORD(Os, 0x00D3C2F5, Platform, PlatformBits, Version)
};

struct Agreements {
    tuva::vector_t<bl::agreements::AgreementFact> agreements;
    TUVA_RECORD(Agreements, 0x622A2C22, agreements)
};

}  // namespace ipm
