/*
 * Checks the printed form of results, including network codes just outside the name table, which
 * have empty names.
 */
#include "tuva/host/vpn_results.h"

#include <gtest/gtest.h>

namespace vpn_client_facade {
namespace {

TEST(VpnResultsTest, PrintsTheCodeAndNameOfAResult) {
    // Each text is both input and expected output: std::stoul reads the hexadecimal number and
    // stops at the space.
    for (const std::string text : {
             "0xa05d0027 (CantPerformRequest)",
             "0xa2ce000f (AgreementNotAccepted)",
             "0xa0010001 (InvalidSslCertificatesPath)",
             "0xa0010006 (CouldntConnect)",
             "0xa0010020 (eCertificateRevocationRequestLimitExceeded)",
             "0xa0010000 ()",
             "0xa0010021 ()",
             "0x20010003 ()",
             "0x80000046 (Invalid argument)",
             "0x00007777 (Unknown result code)",
         })
        EXPECT_EQ(ResultToString(tuva::Result(std::stoul(text, nullptr, 16))), text);
}

}  // namespace
}  // namespace vpn_client_facade
