// The product's settings as names and values for the vendor's statistics.
#pragma once

#include "tuva/structure.h"

struct ProductFact {
    tuva::string8_t Name;
    tuva::string8_t Value;
    TUVA_RECORD(ProductFact, 0x37828838, Name, Value)
};

struct ProductPerUserFacts {
    std::uint16_t SystemUserId = 0;
    tuva::vector_t<ProductFact> Facts;
    TUVA_RECORD(ProductPerUserFacts, 0xE7CC28A0, SystemUserId, Facts)
};

struct ProductFacts {
    tuva::vector_t<ProductFact> CommonFacts;
    tuva::vector_t<ProductPerUserFacts> PerUserFacts;
    std::uint32_t ProductTier = 0;
    std::uint32_t ProductFeatureSet = 0;
    TUVA_RECORD(ProductFacts, 0x333BF51D, CommonFacts, PerUserFacts, ProductTier, ProductFeatureSet)
};

// Values that can't be read are "Unknown". Users whose user interface has just ended are omitted.
struct IProductFactsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x686BB0B9};
    virtual tuva::result_t GetProductFacts(ProductFacts& facts) = 0;
};
// The same function for other logics.
struct IProductFacts : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5383A41D};
    virtual tuva::result_t GetProductFacts(ProductFacts& facts) = 0;
};
