#include "network_environment.h"
#include "stored_key.h"
#include "tuva/hex.h"
#include "winapi/machine/files.h"
#include "wlan_categorizer.h"
#include "wlan_fixture.h"

namespace bl::wifi {
namespace {

using namespace std::literals;
using enum WlanSecurityFlaw;
using enum WlanNetworkType;
using Flaws = tuva::vector_t<WlanSecurityFlaw>;

constexpr auto kSecure = WlanSecuringType::Secure, kUnsecure = WlanSecuringType::Unsecure;
constexpr char kStrong[] = "Tr0ub4dor3";

struct CategorizerTest : WlanFixture {
    NetworkReputation Rate(const WlanConnectionInfo& connection) {
        return MakeWlanCategorizer(*locator)->Categorize(connection);
    }
};

TEST(SsidTest, ConvertsEveryNameToText) {
    EXPECT_EQ(GetSsidText(Connection("Caf\xC3\xA9")), u"Café");
    EXPECT_EQ(GetSsidText(Connection("\xFF\x80\0a"sv)), u"\xFF\x80\0a"sv);
    EXPECT_EQ(SsidToText(Connection("a\xFF")), u"a\xFFFD");
    EXPECT_EQ(SsidToText(Connection("\0a"sv)), u"");

    WlanConnectionInfo full = Connection(std::string(32, 'x'));
    EXPECT_EQ(SsidToText(full).size(), 32u);
    full.ssidLength = full.bssidLength = 33;
    EXPECT_EQ(SsidToText(full), u"");
    EXPECT_EQ(GetSsidText(full).size(), 32u);
    EXPECT_EQ(BssidBytes(full).size(), 8u);
    EXPECT_EQ(GetName(WlanNetworkType{7}), "");
}

TEST_F(CategorizerTest, RatesAlgorithmsAndStoredKeys) {
    WlanConnectionInfo connection = Join("Home", "weak");
    const Flaws open{NoPassword}, weak{WeakEncryption, WeakPassword}, sound{WeakPassword};
    const std::tuple<int, int, Flaws> cases[] = {
        {0, 0, open}, {0, 3, open}, {0, 1, weak}, {0, 4, weak},  {0, 5, weak},  {2, 3, weak},  {3, 3, weak},
        {1, 3, weak}, {6, 3, weak}, {5, 1, weak}, {4, 2, sound}, {5, 3, sound}, {7, 3, sound}, {8, 2, sound}};
    for (const auto& [authentication, cipher, flaws] : cases) {
        connection.authAlgorithm = authentication;
        connection.cipherAlgorithm = cipher;
        const int reads = machine.Calls("WlanGetProfile");
        EXPECT_EQ(Rate(connection), (NetworkReputation{Public, kUnsecure, {}, flaws}))
            << authentication << " " << cipher;
        EXPECT_EQ(machine.Calls("WlanGetProfile") - reads, flaws == open ? 0 : 1);
    }
    EXPECT_EQ(Rate(Join("Strong", kStrong)), (NetworkReputation{Public, kSecure}));
    EXPECT_THAT(Traces(), Not(testing::ContainsRegex("Tr0ub4dor3|weak|keyMaterial")));
}

TEST(StoredKeyTest, RequiresADigitAndBothCasesInStrongPasswords) {
    EXPECT_TRUE(IsStrongPassword(u"aB3.....") && IsStrongPassword(u"aB3" + std::u16string(125, u'.')));
    for (const std::u16string& weak : {u"aB3...."s, u"ab3....."s, u"AB3....."s, u"aBc....."s, u"äB3....."s,
                                       u"aB3.....\n"s, u"aB3" + std::u16string(126, u'.')})
        EXPECT_FALSE(IsStrongPassword(weak)) << testing::PrintToString(weak);
}

TEST(StoredKeyTest, FindsTheKeyWithinOneLineInLinearTime) {
    std::u16string many;
    for (int i = 0; i < 100'000; ++i) many += u"<keyMaterial>";
    const std::pair<std::u16string, std::u16string> cases[] = {
        {u"<keyMaterial>a</keyMaterial>b</keyMaterial>\n</keyMaterial>", u"a</keyMaterial>b"},
        {u"<keyMaterial>a\r\n</keyMaterial><keyMaterial></keyMaterial>", u""},
        {many + u"\n<keyMaterial>last</keyMaterial>", u"last"}};
    tuva::sensitive_string16_t key;
    for (const auto& [xml, expected] : cases) {
        EXPECT_EQ(GetPasswordFromXML(nullptr, xml, key), sOk);
        EXPECT_EQ(key.view(), expected);
    }
    EXPECT_EQ(GetPasswordFromXML(nullptr, u"</keyMaterial><keyMaterial>a", key), tuva::eNotFound);
}

TEST_F(CategorizerTest, IgnoresKeysThatCannotBeRead) {
    EXPECT_EQ(Rate(Join("Enterprise", "")).securingType, kSecure);
    EXPECT_EQ(Rate(Join("Bed & Breakfast", "weak")).securingType, kSecure);

    const WlanConnectionInfo home = Join("Home", kStrong);
    for (const std::u16string key : {u"no hex", u"00FF"}) {
        SetProfile(home, u"<SSID><name>Home</name></SSID><protected>true</protected><keyMaterial>" + key +
                             u"</keyMaterial>");
        EXPECT_EQ(Rate(home).securingType, kSecure);
    }
    EXPECT_THAT(Traces(), HasSubstr("(PasswordToBlob(protectedString, blob))"));
}

TEST_F(CategorizerTest, RecognizesPopularNamesByTheirExactBytes) {
    EXPECT_THAT(Rate(Connection("abc")).flaws, ElementsAre(NoPassword));
    EXPECT_THAT(Traces(), HasSubstr("wlan_cat\tPopular ssid local database has 0 entries."));

    const auto abc = tuva::DecodeHexText(u"900150983cd24fb0d6963f7d28e17f72");
    machine.files().Write(kPopularNames, std::string(16, 'x').append(abc.begin(), abc.end()));
    EXPECT_THAT(Rate(Connection("abc")).flaws, ElementsAre(NoPassword, PopularSSID));
    EXPECT_THAT(Rate(Connection("ABC")).flaws, ElementsAre(NoPassword));

    std::string content = machine.files().Read(kPopularNames);
    for (const std::size_t size : {33, 1'600'000}) {  // damaged
        content.resize(size, 'x');
        machine.files().Write(kPopularNames, content);
        EXPECT_THAT(Rate(Connection("abc")).flaws, ElementsAre(NoPassword));
    }
}

TEST_F(CategorizerTest, CombinesLocalRatingsWithTheReputationNetwork) {
    const WlanConnectionInfo good = Join("Good", kStrong), bad = Join("Bad", "weak");
    wlan->category = 3;
    const std::tuple<WlanConnectionInfo, Response, NetworkReputation> cases[] = {
        {good, {2, 1, 0, {}}, {Home, kSecure, 2}},
        {good, {1, 2, 0, {4, 3, 2, 0, 3}}, {Public, kUnsecure, 1, {PublicNetwork, PopularSSID}}},
        {good, {4, 0, 0, {}}, {Work, kSecure, 4}},
        {good, {5, 3, 2, {}}, {Unknown, WlanSecuringType::Unknown, 0}},
        {bad, {2, 1, 0, {}}, {Home, kUnsecure, 2, {WeakPassword}}},
        {bad, {2, 1, 2, {2}}, {Home, kSecure, 2, {PublicNetwork, WeakPassword}}},
        // Verdicts that don't count:
        {good, {1, 2, 2, {1}}, {Work, kSecure}},
        {good, {1, 2, 1, {2}}, {Work, kSecure, {}, {PublicNetwork}}},
        // Unknown flaw numbers:
        {good, {1, 1, 0, {5}}, {Work, kSecure}},
        {good, {1, 2, 0, {5, 3}}, {Public, kUnsecure, 1, {PopularSSID}}},
    };
    for (int row = 0; const auto& [connection, response, expected] : cases) {
        zeph->answers[tuva::string8_t(SsidBytes(connection))] = response;
        EXPECT_EQ(Rate(connection), expected) << row;
        ++row;
    }
    zeph->answers.clear();
    wlan->category = 4;
    EXPECT_EQ(Rate(good).networkType, Unknown);
    wlan->category.reset();
    EXPECT_EQ(Rate(good).networkType, Public);
}

TEST_F(CategorizerTest, RatesLocallyAfterATimeoutOfFiveSeconds) {
    zeph->waited = tuva::eOperationTimeout;
    EXPECT_EQ(Rate(Connection("Cafe")), (NetworkReputation{Public, kUnsecure, {}, {NoPassword}}));
    EXPECT_EQ(zeph->timeout, 5000u);
}

using RequestTest = WlanFixture;

TEST_F(RequestTest, DescribesTheMachineTheNetworkAndItsAdapter) {
    Join("Other", "");
    WlanConnectionInfo home = Join("Home\0\xFF"sv, "");
    home.connectionAttribute = 0x1234;
    adapters().Change(home.adapterId, [](auto& adapter) {
        adapter.ip = {.addresses = {"fd00::5", "10.1.2.3", "10.9.9.9"},
                      .gateways = {"10.1.0.1", "fe80::1"},
                      .dnsServers = {"1.0.0.1", "2001:db8::53", "1.0.0.2", "1.0.0.3"},
                      .dhcpServers = {"10.1.0.2", "fe80::2"},
                      .mask = "255.255.0.0"};
    });
    const auto same = []<class T>(const T& a, const T& b) {
        return tuva::Equal({&a, &tuva::DescriptorOf<T>()}, {&b, &tuva::DescriptorOf<T>()});
    };

    const auto request = MakeReputationRequest(*locator, home);
    EXPECT_EQ(request.machineId[15], 7);
    EXPECT_EQ(tuva::FormatGuid(request.pcid), "00112233-4455-6677-8899-AABBCCDDEEFF");
    EXPECT_TRUE(same(request.networkDescriptor, {{"Home\0\xFF", 6}, {2, 0, 0, 0, 0xAB, 1}, 32, 32, 0x34}));
    EXPECT_TRUE(same(request.networkConfig.ipv4Config,
                     {{0x0A010001}, {0xFFFF0000}, {0x0A010002}, {0x01000001}, {0x01000002}, {0x0A010203}}));
    EXPECT_TRUE(same(
        request.networkConfig.ipv6Config,
        {{0xFE80ull << 48, 1}, {0xFE80ull << 48, 2}, {0x20010DB8ull << 32, 0x53}, {}, {0xFDull << 56, 5}}));

    EXPECT_TRUE(same(MakeReputationRequest(*locator, Connection("Gone")).networkConfig, {}));
    machine.Fail("GetAdaptersAddresses", {.error = 111, .times = 4});
    EXPECT_TRUE(same(MakeReputationRequest(*locator, home).networkConfig, {}));
    EXPECT_THAT(Traces(), HasSubstr("GetAdaptersAddresses failed, rc 111, iteration 3\n"));
    environment->Set(u"PCID", u"none");
    EXPECT_ANY_THROW(MakeReputationRequest(*locator, home));
}

TEST_F(RequestTest, UsesOneBitForEachAlgorithm) {
    std::vector<std::uint32_t> authentications, ciphers;
    for (auto connection = Connection("a"); connection.authAlgorithm < 10; ++connection.authAlgorithm) {
        connection.cipherAlgorithm = connection.authAlgorithm;
        const auto network = MakeReputationRequest(*locator, connection).networkDescriptor;
        authentications.push_back(network.authAlgorithm);
        ciphers.push_back(network.cipherAlgorithm);
    }
    EXPECT_THAT(authentications, ElementsAre(1, 2, 4, 8, 16, 32, 64, 128, 256, 0));
    EXPECT_THAT(ciphers, ElementsAre(1, 4, 16, 32, 8, 2, 64, 0, 0, 0));
}

TEST_F(RequestTest, ListsTheTenStrongestNetworks) {
    const auto qualities = [&] {
        std::vector<int> all;
        for (const auto& network : MakeReputationRequest(*locator, Connection("a")).availableNetworks)
            all.push_back(network.signalQuality);
        return all;
    };
    wlan->connections = {Connection("twice"), Connection("twice")};
    EXPECT_THAT(qualities(), ElementsAre(0, 0));
    wlan->enumerated = tuva::eProhibited;
    EXPECT_THROW(qualities(), tuva::CheckFailedException);

    for (int i = 0; i < 30; ++i)
        wlan->available.emplace_back(Connection("net", i % 15)).connectionAttribute = i % 15;
    EXPECT_THAT(qualities(), ElementsAre(14, 13, 12, 11, 10, 9, 8, 7, 6, 5));
}

}  // namespace
}  // namespace bl::wifi
