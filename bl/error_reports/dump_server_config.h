// Which reports the maker wants, and where.
#pragma once

#include <array>
#include <optional>

#include "tuva/string.h"

class TiXmlDocument;

namespace bl::error_reports {

enum class DumpServerReportType : std::uint32_t { Product = 1, Bsod = 2, Setup = 3 };

using DumpServerVersion = std::array<std::uint16_t, 5>;  // the last one is the hotfix

struct DumpServerProductDescription {
    tuva::string8_t name;
    DumpServerVersion version{};
    tuva::string8_t customization;
};
// Of the installed product. Throws when it has no version.
DumpServerProductDescription DescribeProduct(std::u16string_view productVersion, std::u16string_view hotfix);

//   <Config>
//     <Product name="VESP" version="21.0-21.3">     the narrowest range that holds the version counts
//       <Report type="product">                     or "bsod", or "setup"
//         <Server url="https://a.example/" chance="1"/>
//         <Server url="https://b.example/" chance="3"/>
class DumpServerConfig {
public:
    // Throws for a document that is damaged, deeper than any real one, or a web page.
    explicit DumpServerConfig(const std::string& document);
    ~DumpServerConfig();

    // 0x8000004C when no such report is wanted, 0x80000046 for a product without a name. The choice among
    // several servers is the same within one second.
    tuva::result_t CheckDumpServerConfig(const DumpServerProductDescription& product,
                                         DumpServerReportType type, tuva::string16_t& url) const;

private:
    const std::unique_ptr<TiXmlDocument> document_;
};

}  // namespace bl::error_reports
