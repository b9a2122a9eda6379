#include "bl/product/password_crypt.h"
#include "bl/product/system_user_id.h"
#include "testing/product/product_test.h"

namespace host {
namespace {

using namespace product_platform;
using ServiceObjectsTest = ProductTest;

TEST_F(ServiceObjectsTest, FindsServiceObjectsByClassIdAndInterface) {
    Start();
    const std::pair<std::uint32_t, std::uint32_t> served[] = {
        {0x3C73E443, 0xD7CF7555}, {0x3C73E443, 0xE619EE58}, {0xB4DDE122, 0x11FD027E},
        {0x065F0EE7, 0x1EF0BDDA}, {0xAEA4BF05, 0xFCE4560E}, {0x71052B2B, 0x11364BFA},
        {0x28150FCA, 0x1DD70F8C}, {0x28150FCA, 0x93C8F9F5}, {0xE5C355C9, 0xCCA13146},
        {0xB1D40562, 0x66EDD394}, {0x734FFA2C, 0xCCD853A8}, {0xC21C60BF, 0x2D813467},
        {0xADB8AF51, 0xAEB4490A}, {0xA37C3097, 0xD4A0D10F}, {0xA37C3097, 0xE7010DC5},
        {0x5577D02A, 0xE76AF740}, {0x6A9DA52E, 0},          {0x6C372E36, 0},
        {0x255B4BFF, 0},          {0xC753CF6E, 0},          {0x374C3411, 0},
    };
    for (const auto& [clsid, iid] : served) {
        const auto find = [&](std::uint32_t asked, std::uint32_t key) {
            tuva::InterfacePtr<tuva::IObject> object;
            return host().locator->GetInterface(tuva::InterfaceId{asked}, key, object.PutVoid());
        };
        SCOPED_TRACE(testing::Message() << std::hex << clsid);
        EXPECT_EQ(find(iid, clsid), tuva::sOk);
        EXPECT_EQ(find(0x12345678, clsid), tuva::eInterfaceNotSupported);
        EXPECT_TRUE(iid == 0 || find(iid, 0) == tuva::sOk);
    }
}

TEST_F(ServiceObjectsTest, KeepsEncryptedTextsAndUserIdsAcrossRestarts) {
    Start();
    tuva::string16_t text = u"open sesame";
    std::uint16_t user = 0;
    EXPECT_EQ(Get<IPasswordCrypt>()->Crypt(text, secure::crypt_mode::Encrypt), tuva::sOk);
    EXPECT_EQ(Get<ISystemUserIdProvider>()->GetSystemUserId("S-1-5-21-7", user), tuva::sOk);
    Restart();
    tuva::string16_t damaged = text;
    damaged[20] = damaged[20] == u'A' ? u'B' : u'A';
    EXPECT_TRUE(Failed(Get<IPasswordCrypt>()->Crypt(damaged, secure::crypt_mode::Decrypt)));
    EXPECT_EQ(Get<IPasswordCrypt>()->Crypt(text, secure::crypt_mode::Decrypt), tuva::sOk);
    EXPECT_EQ(text, u"open sesame");
    EXPECT_THAT(Traces(), testing::Not(HasSubstr("sesame")));
    std::uint16_t other = 0;
    EXPECT_EQ(Get<ISystemUserIdProvider>()->GetSystemUserId("S-1-5-21-8", other), tuva::sOk);
    EXPECT_GT(other, user);
}

}  // namespace
}  // namespace host
