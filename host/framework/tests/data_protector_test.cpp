#include "host/framework/data_protector.h"

#include "testing/machine_fixture.h"
#include "winapi/machine/accounts.h"

namespace host {
namespace {

using DataProtectorTest = MachineFixture;

TEST_F(DataProtectorTest, DecryptsUndamagedDataForEveryUser) {
    const auto protector = tuva::Make<DataProtector>();
    tuva::SecureBytes block = Protect(*protector, u"secret");
    machine.accounts().RunAs(u"Guest", [&] { EXPECT_EQ(Unprotect(*protector, block).view(), u"secret"); });
    EXPECT_TRUE(Protect(*protector, u"").empty());
    EXPECT_TRUE(Unprotect(*protector, {}).empty());

    for (const std::u16string_view other : {u"secret", u"secreT", u""}) {
        const tuva::SecureBytes second = Protect(*protector, other);
        bool equal = false;
        EXPECT_NE(second, block);
        EXPECT_EQ(protector->Equal(block, second, equal), tuva::sOk);
        EXPECT_EQ(equal, other == u"secret");
    }
    block.back() ^= 1;
    tuva::sensitive_string16_t text;
    EXPECT_EQ(protector->Unprotect(block, text), tuva::Result(0x8000005C));
}

}  // namespace
}  // namespace host
