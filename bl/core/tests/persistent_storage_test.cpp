#include "bl/core/persistent_storage.h"

#include "testing/logic_test.h"
#include "tuva/hex.h"
#include "tuva/text.h"
#include "tuva/windows/token.h"
#include "winapi/machine/registry.h"
#include "winapi/sessions.h"

namespace product_platform {

extern const LogicRegistryRecord kPersistentStorage;

namespace {

using tuva::sFalse;
using tuva::sOk;

struct Ticket {
    std::uint32_t seat = 0;
    TUVA_RECORD(Ticket, 0x44440003, seat)
};

struct BlPersistentStorageTest : vesp::LogicTest {
    BlPersistentStorage storage = tuva::Get<IBlPersistentStorage>(*locator);
};

TEST_F(BlPersistentStorageTest, SharesAValueThatIsOpenedSeveralTimes) {
    PersistentParam<std::uint32_t> first(*storage, {"Theatre", "Seats"}, 5);
    PersistentParam<std::uint32_t> second(*storage, {"Theatre", "Seats"}, 6);
    PersistentParam<tuva::string16_t> text(*storage, {"Theatre", "Seats"}, u"none");
    PersistentParam<std::uint64_t> wide(*storage, {"Theatre", "Seats"});
    EXPECT_EQ(second, 5);
    EXPECT_EQ(first.Set(5), sFalse);
    EXPECT_EQ(first.Set(7), sOk);
    EXPECT_EQ(second, 7);
    EXPECT_EQ(wide, 7);
    EXPECT_EQ(text.Get(), u"none");
    EXPECT_THROW(PersistentParam<Ticket>(*storage, {"Theatre", "Seats"}), tuva::CheckFailedException);
}

TEST_F(BlPersistentStorageTest, ReadsStructuresFromHexText) {
    const Ticket ticket{17};
    Store("Theatre", "Bytes", ticket);
    const auto bytes = Stored<tuva::variant_t::Bytes>("Theatre", "Bytes");
    const auto digits = tuva::text::Cast<tuva::string16_t>(tuva::ToLowerHexString(*bytes));
    Store("Theatre", "Good", u" " + digits);
    Store("Theatre", "Odd", digits + u"0");
    Store("Theatre", "Cut", digits.substr(0, digits.size() - 2));
    const auto seat = [&](const char* name) {
        return PersistentParam<Ticket>(*storage, {"Theatre", name}, {1}).Get().seat;
    };
    EXPECT_EQ(seat("Good"), 17);
    EXPECT_EQ(seat("Odd"), 1);
    EXPECT_EQ(seat("Cut"), 1);
    EXPECT_NE(Traces().find(", bad hex character at position "), std::string::npos);
}

TEST_F(BlPersistentStorageTest, StoresValuesInTheDataNode) {
    tuva::InterfacePtr<tuva::IStorage> node;
    ASSERT_EQ(tuva::Get<tuva::IRegistryStorageFactory>(*locator)->CreateRegistryStorage("HKLM\\Software\\Own",
                                                                                        node, true),
              sOk);
    PersistentParam<tuva::string16_t>(*CreatePersistentStorageOnDataNode(*locator, *node), {"", "Play"}) =
        u"Comedy";
    EXPECT_EQ(machine.registry().GetText(u"HKLM\\Software\\Own\\Data", u"Play"), u"Comedy");

    const auto storage = CreatePersistentStorageOnDataNode(*locator, *node);
    winapi::HANDLE token;
    ASSERT_TRUE(winapi::WTSQueryUserToken(1, &token));
    const tuva::windows::AccessToken user(token);
    const tuva::windows::ImpersonationScope asCaller(user);  // has no write access to this key
    EXPECT_EQ(PersistentParam<std::uint32_t>(*storage, {"Theatre", "Seats"}).Set(7), sOk);
}

TEST_F(BlPersistentStorageTest, KeepsValuesOfTheServiceInTheHostsStorage) {
    Register(kPersistentStorage);
    const auto open = [&] {
        const auto service = tuva::Get<IPersistentStorageService>(*locator);
        return std::make_unique<PersistentParam<Ticket>>(*service, PersistentName{"Theatre", "Ticket"});
    };
    EXPECT_EQ(open()->Set({3}), sOk);
    EXPECT_EQ(tuva::Get<IPersistentStorageService>(*locator)->Flush(), sOk);
    Restart();
    EXPECT_EQ(open()->Get().seat, 3);
    EXPECT_EQ(Stored<Ticket>("Theatre", "Ticket"), std::nullopt);
}

}  // namespace
}  // namespace product_platform
