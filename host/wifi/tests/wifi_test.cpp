/*
 * Checks which Wi-Fi networks the product reports, how it rates them, and when it announces a
 * change. Tests join and alter networks with console commands or directly on the machine's
 * adapters, then compare the printed text. Those that involve the reputation network first accept
 * its agreement, and JoinInSilence keeps it from replying so that a rating stays pending. The
 * machine's clock moves only as far as a test advances it where waiting matters, so timeouts need
 * no real waiting.
 */
#include "bl/wifi/wireless_info.h"
#include "host/process/installation.h"
#include "host/reputation/wifi_reputation.h"
#include "host/wifi/wlan_service.h"
#include "testing/product/product_test.h"
#include "tuva/hex.h"
#include "tuva/windows/environment.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/network.h"
#include "winapi/machine/system.h"
#include "winapi/machine/wlan.h"

namespace host {
namespace {

using namespace std::literals;
using testing::Not;
using winapi::WlanAdapter;
using winapi::WlanSecurity;

// These are whole output lines with their line feeds, so tests can compare them exactly and join
// them. kCafe is a line of the list; kCafeComes and kCafeGoes are events.
constexpr char kNone[] = "The product sees no Wi-Fi networks.\n";
constexpr char kCafe[] = "Cafe: Public, insecure (no password).\n";
constexpr char kCafeComes[] = "Wi-Fi: Cafe is connected: Public, insecure (no password).\n";
constexpr char kCafeGoes[] = "Wi-Fi: Cafe is disconnected.\n";

struct WifiTest : ProductTest {
    winapi::Wlan& wlan() { return machine.network().wlan(); }
    ZephWifiReputation& zeph() { return host().Get<ZephWifiReputation>(); }

    // Returns when the product waits for a rating.
    void JoinInSilence() {
        Run("agreements accept Zeph");
        // Has to come before the join. Otherwise the reputation network could reply at once, and
        // no rating would be pending.
        zeph().SetSilent(true);
        wlan().Join("Cafe", WlanSecurity::Open);
        while (!zeph().lastRequest()) std::this_thread::yield();
    }
};

TEST_F(WifiTest, RatesNetworksByEncryptionKeyAndName) {
    Start();
    EXPECT_EQ(Run("wifi"), kNone);
    const std::pair<std::string, std::string> cases[] = {
        {"Cafe open", kCafe},
        {"\"Free WiFi\" open", "Free WiFi: Public, insecure (no password and a common name).\n"},
        {"Home wpa2 Tr0ub4dor3", "Home: Public, secure.\n"},
        {"Home wpa2 password", "Home: Public, insecure (a weak password).\n"},
        {"Home wpa2 qwertyuiop", "Home: Public, insecure (a weak password).\n"},
        {"Old wpa Tr0ub4dor3", "Old: Public, insecure (weak encryption).\n"},
        {"Older wep 12345", "Older: Public, insecure (weak encryption and a weak password).\n"},
        {"Office wpa2", "Office: Public, secure.\n"},
    };
    // Remembers where the traces end now, so the search below covers only what these joins have
    // written.
    const std::size_t start = Traces().size();
    for (const auto& [network, rating] : cases) {
        EXPECT_EQ(Run("wifi join " + network), rating);
        // Leaves after each case, so the next list holds one network only.
        EXPECT_EQ(Run("wifi leave"), kNone);
    }
    // Keys must not reach the traces, while the name of a network may. "Office" has no key and
    // thus stands for an enterprise network.
    EXPECT_THAT(Traces().substr(start),
                AllOf(HasSubstr("Password encrypted."), HasSubstr("\"ssid\":\"Office\""),
                      Not(testing::ContainsRegex("Tr0ub4dor3|qwertyuiop|<keyMaterial>"))));

    const auto md5 = tuva::DecodeHexText(u"fd34258be7a210a09c4bd708110c411c");
    const std::string file =
        machine.files().Read(tuva::GetEnvironmentString(host().environment.get(), u"%PopSSIDFile%"));
    // Entries are 16 bytes long, so a digest must start at a multiple of 16. A missing one fails
    // as well: find then returns npos, the largest value, whose remainder is 15.
    EXPECT_EQ(file.find(std::string(md5.begin(), md5.end())) % 16, 0u);
}

TEST_F(WifiTest, ChangesOnlyTheNamedNetwork) {
    Start();
    Run("net off");
    Run("wifi join Home open");
    Run("wifi join Cafe open");
    // Home was open and is now WPA2. One line for it proves that the new connection replaced the
    // old one, and Cafe is untouched.
    EXPECT_EQ(Run("wifi join Home wpa2 Tr0ub4dor3"), kCafe + "Home: Public, secure.\n"s);
    EXPECT_EQ(Run("wifi join Cafe open key"), "wifi: an open network has no key\n");
    // 33 bytes is one more than the longest name allowed.
    EXPECT_EQ(Run("wifi join " + std::string(33, 'x') + " open"), "wifi: expected a name of 1 to 32 bytes\n");
    EXPECT_EQ(Run("wifi leave Bar"), "wifi: the machine isn't connected to this network\n");
    EXPECT_EQ(Run("wifi leave Home"), kCafe);
    // "net off" was set at the start, and joining networks must not have turned it back on.
    EXPECT_EQ(machine.network().reach(), winapi::Network::Reach::Off);
    Restart();
    // The connection belongs to the machine, so it outlasts a restart of the product.
    EXPECT_EQ(Run("wifi"), kCafe);
}

TEST_F(WifiTest, UpdatesTheRatingWhenTheReputationNetworkReturns) {
    Start();
    Run("agreements accept Zeph");
    Run("zeph off");
    // With the reputation network off, the product judges by encryption, key and name alone.
    EXPECT_EQ(Run("wifi join Hotel wpa2 Tr0ub4dor3"), "Hotel: Public, secure.\n");
    Run("events on");
    EXPECT_EQ(Run("zeph wifi Hotel public"), "The reputation network rates Hotel as a public network.\n");
    // The product catches up by itself: the rating given in the meantime arrives without a new
    // connection.
    EXPECT_THAT(Run("zeph on"),
                HasSubstr("Wi-Fi: Hotel has a new rating: Public, insecure (open to the public)"));
    Run("zeph wifi Hotel home");
    Restart();
    // A verdict from the reputation network can also improve a rating, here from a public to a
    // home network.
    EXPECT_EQ(Run("wifi"), "Hotel: Home, secure; rated by the reputation network.\n");
}

TEST_F(WifiTest, ReportsAllNetworksAsDisconnectedDuringSleep) {
    Start();
    Run("wifi join Cafe open");
    Run("wifi join Home wpa2 Tr0ub4dor3");
    Run("events on");
    // The adapters keep their connections during sleep; only the product treats them as gone, and
    // it announces them again on waking.
    EXPECT_THAT(Run("suspend"), AllOf(HasSubstr(kCafeGoes), HasSubstr("Home is disconnected")));
    EXPECT_EQ(Run("wifi"), kNone);
    EXPECT_THAT(Run("wake"), AllOf(HasSubstr(kCafeComes), HasSubstr("Home is connected")));
}

TEST_F(WifiTest, ReportsNewAccessPointsAndCategories) {
    Start();
    Run("agreements accept Zeph");
    Run("events on");
    const winapi::GUID cafe = wlan().Join("Cafe", WlanSecurity::Open);
    EXPECT_EQ(Settle(), kCafeComes);
    const auto request = zeph().lastRequest().value();
    EXPECT_EQ(request.networkConfig.ipv4Config.localAddr.value, 0x0A000164u);
    EXPECT_EQ(request.availableNetworks.size(), 1u);

    wlan().Change(cafe, [](WlanAdapter& adapter) { adapter.bssid = {1, 2, 3, 4, 5, 0xFE}; });
    EXPECT_EQ(Settle(), "Wi-Fi: Cafe uses the access point 0102030405fe.\n");
    // A new category changes the rating of a network that stays connected, so a new rating is
    // reported and not a new connection.
    wlan().Change(cafe, [](WlanAdapter& adapter) { adapter.category = 3; });
    EXPECT_EQ(Settle(), "Wi-Fi: Cafe has a new rating: Work, insecure (no password).\n");
    // The adapter stays on the machine and is merely marked as not connected. The product must
    // treat that as a disconnection, and must not bring Cafe back on waking.
    wlan().Change(cafe, [](WlanAdapter& adapter) { adapter.connected = false; });
    EXPECT_EQ(Settle(), kCafeGoes);
    EXPECT_THAT(Run("wake"), Not(HasSubstr("Cafe")));
}

TEST_F(WifiTest, ListsNetworksWithUnusualNames) {
    // Covers the empty name, zero bytes, one name that begins another, the full 32 bytes, bytes
    // that aren't UTF-8, and XML tags. The tags matter because Windows describes a WLAN profile in
    // XML, where an unescaped name would change the structure.
    for (const std::string_view ssid :
         {""sv, "\0\0"sv, "A\0B"sv, "A"sv, "B\x1B[2J\n"sv, "</name>&<keyMaterial>"sv, "\xFF\xE9"sv,
          "0123456789abcdef0123456789abcdef"sv})
        wlan().Join(ssid, WlanSecurity::Wpa, "Tr0ub4dor3");
    Start();
    std::string expected;
    // The list is expected in byte order of the names and not in the order of joining: "A" comes
    // before "A\0B", and the name starting with 0xFF is last.
    for (const char* name : {"", "\\x00\\x00", "0123456789abcdef0123456789abcdef", "</name>&<keyMaterial>",
                             "A", "A\\x00B", "B\\x1b[2J\\x0a", "ÿé"})
        expected += name + ": Public, insecure (weak encryption).\n"s;
    EXPECT_EQ(Run("wifi"), expected);
}

TEST_F(WifiTest, RequiresLocationConsentOnNewerWindowsVersions) {
    // Set before the start, so the product sees this version from the beginning.
    machine.facts().SetVersion(10, 0, 22631);
    Start();
    EXPECT_EQ(Run("wifi join Cafe open"), kCafe);
    Run("events on");
    console().Run("machine location off");
    // Waits for the event before listing, since the list might otherwise be read before the
    // product has noticed the change.
    Await(kCafeGoes);
    EXPECT_EQ(Run("wifi"), kNone);
    console().Run("machine location on");
    Await(kCafeComes);
    EXPECT_EQ(Run("wifi"), kCafe);
}

TEST_F(WifiTest, ListsNothingWhenTheHostLimitsAccess) {
    wlan().Join("Cafe", WlanSecurity::Open);
    // Cafe is connected already, so an empty list can only come from the limit.
    host().Get<WlanService>().SetAccessLimited(true);
    Start();
    EXPECT_EQ(Run("wifi"), kNone);
}

TEST_F(WifiTest, LimitsTheWaitForTheReputationNetwork) {
    Start();
    Run("events on");
    JoinInSilence();
    tuva::vector_t<bl::wifi::WirelessNetworkInfo> networks;
    // The call succeeds with an empty list: a network is held back until its rating is settled,
    // and that isn't an error.
    EXPECT_EQ(Get<bl::wifi::IWirelessInfo>()->GetConnectedNetworks(networks), tuva::sOk);
    EXPECT_TRUE(networks.empty());
    auto waited = 0s;
    // Each round gives the product 20 ms of real time and then moves the machine's clock by a
    // second, so "waited" counts machine seconds.
    for (; !host().Settle(20ms); ++waited) machine.clock().Advance(1s);
    EXPECT_GE(waited, 5s);
    // After the timeout the network is announced with the product's own rating, so a silent
    // service delays the news but doesn't suppress it.
    EXPECT_EQ(Settle(), kCafeComes);
    EXPECT_THAT(Traces(), HasSubstr("Failed to send network reputation request: 0x80000051"));
}

TEST_F(WifiTest, StopsWhileWaitingForTheReputationNetwork) {
    InstallVariable(u"ZephWifiReputationInfiniteTimeout", u"1");
    Start();
    JoinInSilence();
    machine.clock().Advance(1min);
    // A minute exceeds the normal limit, yet the product is still waiting, so the variable has
    // taken effect.
    EXPECT_FALSE(host().Settle(50ms));
    // Stopping must break off the pending request; if it waited for the reply, the test would
    // hang.
    Stop();
}

}  // namespace
}  // namespace host
