/*
 * Tests a keyed hash that is returned as a GUID, first with known texts and keys, then with the
 * machine's SID as the key. Further cases make one Windows call fail at a time and check the
 * message and that no handle stays open.
 */
#include "bl/crypto/signature.h"

#include <gtest/gtest.h>

#include "tuva/exception.h"
#include "tuva/windows/principals.h"
#include "winapi/machine.h"
#include "winapi/machine/registry.h"

namespace signature_helper {
namespace {

// Views the text without copying it, so the text must outlive the span; a temporary lasts until
// the end of the full expression.
std::span<const std::uint8_t> Bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

TEST(SignatureTest, SignsTheTextWithTheMachinesSid) {
    winapi::Machine machine;
    // The GUID's text shows the 16 bytes of the HMAC-MD5 digest in their order: 750c783e, 6ab0,
    // b503 and so on.
    EXPECT_EQ(tuva::FormatGuid(GetSignature(Bytes("what do ya want for nothing?"), Bytes("Jefe"))),
              "750C783E-6AB0-B503-EAA8-6E310A5DB738");
    EXPECT_EQ(tuva::FormatGuid(GetSignature({}, {})), "74E6F729-8A9C-2D16-8935-F58C001BAD88");
    const tuva::string8_t id = GetSignatureString("id");
    EXPECT_EQ(id, GetSignatureString("id"));
    EXPECT_EQ(id, tuva::FormatGuid(GetSignature(Bytes("id"), Bytes(tuva::security::GetMachineDomainSid()))));
    EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>());
}

TEST(SignatureTest, ReportsTheFailedStep) {
    const std::pair<const char*, const char16_t*> cases[] = {
        {"CryptGetDefaultProviderW", u"signature_helper Failed to get crypt context (error 80090017)"},
        {"CryptAcquireContextW", u"signature_helper Failed to get crypt context (error 80090017)"},
        {"CryptImportKey", u"signature_helper Failed to create key (error 80090017)"},
        {"CryptCreateHash", u"signature_helper Failed to get signature (error 80090017)"},
        {"CryptGetHashParam", u"signature_helper Failed to get signature (error 80090017)"},
    };
    for (const auto& [function, problem] : cases) {
        // A new machine for each case keeps faults and handles of the previous one out.
        winapi::Machine machine;
        machine.Fail(function, {.error = 0x80090017});
        try {
            GetSignatureString("id");
            // Reached only if the failed call caused no exception.
            ADD_FAILURE() << function;
        } catch (const tuva::RuntimeError& error) {
            EXPECT_EQ(error.GetDescription(), problem);
        }
        EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>());
    }
}

}  // namespace
}  // namespace signature_helper
