// Determines which reports the vendor wants, and where to send them.
#pragma once

#include <array>
#include <optional>

#include "tuva/string.h"

class TiXmlDocument;

namespace bl::error_reports {

enum class DumpServerReportType : std::uint32_t { Product = 1, Bsod = 2, Setup = 3 };

using DumpServerVersion = std::array<std::uint16_t, 5>;  // the last number is the hotfix

struct DumpServerProductDescription {
    tuva::string8_t name;
    DumpServerVersion version{};
    tuva::string8_t customization;
};
// Throws if the product's version doesn't have four parts.
DumpServerProductDescription DescribeProduct(std::u16string_view productVersion, std::u16string_view hotfix);

//   <Config>
//     <Product name="VESP" version="21.0-21.3">     the highest matching start counts, then the lowest end
//       <Report type="product">                     or "bsod", or "setup"
//         <Server url="https://a.example/" chance="1"/>
//         <Server url="https://b.example/" chance="3"/>
class DumpServerConfig {
public:
    // Throws if the document is damaged, has more than 100 levels, or is a web page.
    explicit DumpServerConfig(const std::string& document);
    ~DumpServerConfig();

    // Returns 0x8000004C if such reports aren't wanted, and 0x80000046 if the product has no name. Chooses
    // one of several servers at random, but always the same one within a second.
    tuva::result_t CheckDumpServerConfig(const DumpServerProductDescription& product,
                                         DumpServerReportType type, tuva::string16_t& url) const;

private:
    const std::unique_ptr<TiXmlDocument> document_;
};

}  // namespace bl::error_reports
