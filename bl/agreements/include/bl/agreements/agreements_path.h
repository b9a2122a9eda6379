// Finds the texts of agreements. Returns the same text for all versions of an agreement.
#pragma once

#include <optional>

#include "bl/agreements/agreements_manager.h"

namespace bl::agreements {

struct AgreementFilter {
    enum Type : std::uint32_t { ById = 0, LastAccepted = 1, ByIdAndVersion = 2 };

    Type type = ById;
    tuva::string8_t id;
    std::optional<tuva::string8_t> version;
};

// Implemented by the agreements service. Get it with its key.
struct IAgreementsPath : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x429E242A};
    static constexpr std::uint32_t kServiceKey = 0xD7187292;
    // Uses the product's documents and language. After a failure, `path` may be a folder.
    virtual tuva::result_t GetAgreementPath(const licensing::agreements::AgreementDescription& agreement,
                                            tuva::string16_t& path) = 0;
    virtual tuva::result_t FindAgreementPath(std::u16string_view documents, std::u16string_view localization,
                                             const licensing::agreements::AgreementDescription& agreement,
                                             std::u16string_view productType, tuva::string16_t& path) = 0;
};

struct IAgreementsPathProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFCE4560E};
    // Uses the product's language. Returns 0x8000004C if there is no text. `path` is empty after failures.
    virtual tuva::result_t GetPath(const AgreementFilter& filter, tuva::string16_t& path) = 0;
};

}  // namespace bl::agreements
