// Tests the network, proxies, and the hosts file with the whole product.
#include "winapi/machine/network.h"

#include <fstream>

#include "bl/network/proxy.h"
#include "bl/product/password_crypt.h"
#include "host/network/proxies.h"
#include "ostrel/network_messages.h"
#include "ostrel/records/config.h"
#include "testing/product/product_test.h"
#include "tuva/windows/token.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace network_services;
using testing::ElementsAre;
using testing::Not;
using tuva::sOk;

using NetworkTest = ProductTest;

// Follows the announcements as the network and Internet access come and go, with and without a
// proxy. The exact comparisons also prove that nothing else is announced.
TEST_F(NetworkTest, DetectsTheNetworkAndInternetAccess) {
    Start();
    EXPECT_THAT(Run("status"), HasSubstr("Network:  connected, with Internet access\n"));
    Run("events on");
    EXPECT_EQ(Run("net off"), "Network: lost.\nInternet: lost.\nThe network is not connected.\n");
    // Only the network is back, so there is no line about the Internet.
    EXPECT_EQ(Run("net local"),
              "Network: detected.\n"
              "The network is connected, without Internet access.\n");
    EXPECT_EQ(Run("net on"),
              "Internet: detected.\n"
              "The network is connected, with Internet access.\n");

    // The setting alone announces nothing. The unreachable proxy shows its effect at the next
    // reconnection, which finds the network but no Internet access.
    EXPECT_EQ(Run("proxy nowhere.example:8080"), "The product uses the proxy nowhere.example:8080.\n");
    Run("net off");
    EXPECT_EQ(Run("net on"),
              "Network: detected.\n"
              "The network is connected, without Internet access.\n");
    EXPECT_EQ(Run("proxy off"), "The product uses no proxy.\n");
    // No network event follows the removal of the proxy, so Internet access has to be found again
    // by the passing of time alone.
    EXPECT_THAT(Run("clock +3m"), HasSubstr("Internet: detected.\n"));

    Run("net local");
    // The machine keeps its connectivity over the restart, and the product its choice of no proxy.
    Restart();
    EXPECT_THAT(Run("status"), HasSubstr("Network:  connected, without Internet access\n"));
    EXPECT_EQ(Run("proxy"), "The product uses no proxy.\n");
    // In turn: no port, port zero, no host, a port one above the largest (65535), and a port with
    // a letter after it.
    for (const char* bad : {"proxy gate", "proxy gate:0", "proxy :80", "proxy gate:65536", "proxy gate:80x"})
        EXPECT_THAT(Run(bad), HasSubstr("proxy: expected off, system, or a host with its port")) << bad;
}

// A login is asked for, rejected, corrected and saved, then used without a question after a
// restart. At the end, no trace or file may contain the password.
TEST_F(NetworkTest, AsksForAProxyLoginUntilItIsSaved) {
    Start();
    EXPECT_THAT(Run("proxy login ann secret"), HasSubstr("proxy: the product uses no proxy"));
    Run("proxy gate.example:8080");
    EXPECT_EQ(Run("proxy login ann secret"),
              "Question: The proxy gate.example:8080 requires a login (answer USER PASSWORD [save]).\n");
    // Neither an incomplete answer nor a wrong login closes the question: the next `answer` still
    // reaches it.
    EXPECT_EQ(Run("answer ann"), "answer: this question expects: answer USER PASSWORD [save]\n");
    EXPECT_THAT(Run("answer ann wrong"),
                HasSubstr("The login of ann at the proxy gate.example:8080 is incorrect"));
    EXPECT_EQ(Run("answer ann secret save"), "The proxy accepts the login of ann.\n");

    Restart();
    // The same command raised a question before; now the saved login answers it.
    EXPECT_EQ(Run("proxy login ann secret"), "The proxy accepts the login of ann.\n");
    EXPECT_EQ(Run("proxy"), "The product uses the proxy gate.example:8080 as ann.\n");
    EXPECT_THAT(Run("status"), HasSubstr("connected, with Internet access"));

    // The saved password no longer fits, so the question returns in spite of the saved login.
    EXPECT_THAT(Run("proxy login ann changed"), HasSubstr("Question: "));
    EXPECT_THAT(Run("refuse"), HasSubstr("There is no login for the proxy"));
    Run("clock +3s");
    EXPECT_THAT(Run("proxy login ann changed"), HasSubstr("Question: "));  // ended by the stop
    Stop();

    using namespace std::string_view_literals;
    // Joins the traces and the content of each regular file of the machine into one text to
    // search.
    std::string everything = Traces();
    const auto root = machine.files().NativePath(u"C:\\").parent_path();
    for (const auto& entry : std::filesystem::recursive_directory_iterator(root))
        if (entry.is_regular_file())
            everything += (std::ostringstream() << std::ifstream(entry.path()).rdbuf()).str();
    // Shows that the search covers real data. With an empty text, the checks below would pass
    // without proving anything.
    EXPECT_TRUE(everything.find("gate.example") != everything.npos);
    // The password may be stored in several encodings, for example with a zero byte after each
    // letter as in UTF-16. The `sv` suffix keeps those zeros, at which a plain C string would end.
    for (const auto password : {"secret"sv, "s\0e\0c\0r\0e\0t"sv, "c2VjcmV0"sv})
        EXPECT_TRUE(everything.find(password) == everything.npos);
}

// Lists and removes a redirection of a product site while the rest of the file stays the same byte
// for byte.
TEST_F(NetworkTest, RemovesOnlyRedirectionsFromTheHostsFile) {
    constexpr char16_t kHosts[] = u"C:\\Windows\\System32\\drivers\\etc\\hosts";
    Start();
    EXPECT_EQ(Run("hosts"), "The hosts file redirects none of the product's sites.\n");
    // The user's own entry is a hard case for rewriting: it ends in a byte that is not valid
    // UTF-8, and has no line break after it.
    const std::string plain = machine.files().Read(kHosts), mine = "10.0.0.1 printer # caf\xE9";
    machine.files().Write(kHosts, plain + "6.6.6.6 updates.norvane.example\r\n" + mine);
    EXPECT_EQ(Run("hosts"), "Redirects a site: 6.6.6.6 updates.norvane.example\n");
    EXPECT_EQ(Run("hosts cure"), "Removed: 6.6.6.6 updates.norvane.example\n");
    // The removed entry takes its line break with it, so no blank line stays between the two
    // parts.
    EXPECT_EQ(machine.files().Read(kHosts), plain + mine);
}

// Subscribes a plain receiver to the older framework's network messages and compares them with the
// state that the bridge reports.
TEST_F(NetworkTest, ReportsNetworkChangesToTheOlderFramework) {
    using namespace ost;
    Start();
    // Static, because `note` has no captures and could not reach a local variable. It outlives the
    // test, so it is cleared first for repeated runs.
    static std::vector<MessageId> heard;
    heard.clear();
    ObjectPtr listener, bridge;
    Root& root = host().framework->root();
    ASSERT_EQ(root.CreateObject(kPlainReceiverClass, listener), ost::sOk);
    const MessageProcedure note = [](Object&, const Message& message) {
        return heard.push_back(message.id), ost::sOk;
    };
    ASSERT_EQ(listener->SetProperty(PropertyId::MessageProcedure, note), ost::sOk);
    ASSERT_EQ(listener->CompleteCreation(), ost::sOk);
    ASSERT_EQ(host().framework->taskManager().Subscribe(MessageClass::Network, false, *listener), ost::sOk);
    // Not completed, so that the host's own bridge stays the only subscriber.
    ASSERT_EQ(root.CreateObject(kNetDetectBridgeClass, bridge), ost::sOk);
    auto& detection = static_cast<INetDetectBridge&>(*bridge->Implementation());

    EXPECT_EQ(detection.GetNetworkState(), ost::sOk);
    Run("net local");
    // A network without Internet access counts as a failure here, not as success.
    EXPECT_EQ(detection.GetNetworkState(), eUnspecifiedError);
    Run("net on");
    machine.network().SetConnectivity(0);
    Settle();
    // The order is checked too: each message about the Internet follows one about the network.
    // `kNetworkDetected` comes twice with no loss between, unlike in the console's announcements.
    EXPECT_THAT(heard, ElementsAre(kNetworkDetected, kInternetLost, kNetworkDetected, kInternetDetected,
                                   kNetworkLost, kInternetLost));
}

// Checks under which account the product connects when it probes the network: the updater's
// configured account if its password works, otherwise not that account.
TEST_F(NetworkTest, ProbesTheNetworkAsTheUpdatersAccountOrTheUser) {
    const std::string runner = machine.accounts().AddUser(u"Runner");
    machine.accounts().SetPassword(u"Runner", u"hush");
    // Shared with the callback, which may still be called after the test's own variables are gone.
    const auto prober = std::make_shared<std::string>();
    // Runs during the connection, so the effective token belongs to the account that connects.
    machine.network().OnConnect([prober](const std::string&, winapi::WORD) {
        tuva::windows::AccessToken token;
        tuva::security::PrincipalId user;
        tuva::Check(OpenEffectiveToken(token));
        tuva::Check(token.GetUserSid(user));
        tuva::string8_t sid;
        tuva::Check(tuva::security::SidToString(user, sid));
        *prober = sid;
    });
    Start();
    // No account is configured for the updater yet, so the user's is taken.
    EXPECT_EQ(*prober, machine.accounts().Find(u"User")->sid);

    // The second case also writes the account with its machine name; both forms mean the same
    // user.
    for (const auto& [account, password, works] :
         {std::tuple(u"Runner", u"wrong", false), {u"TESTPC\\Runner", u"hush", true}}) {
        tuva::string16_t stored(password);
        // Encrypts `stored` in place, since the configuration holds the password in encrypted
        // form.
        tuva::Check(Get<product_platform::IPasswordCrypt>()->Crypt(stored, {}));
        ost::cCfg config(ost::kRunAsMember);
        config.runAs.userName = account;
        config.runAs.password = stored.c_str();
        ASSERT_EQ(host().framework->taskManager().SetProfileInfo("Updater", config, nullptr, 0), ost::sOk);
        // Losing and regaining the network brings a new probe, which updates `prober`.
        Run("clock +31s"), Run("net off"), Run("net on");
        EXPECT_EQ(*prober == runner, works);
    }
    EXPECT_THAT(Traces(), Not(HasSubstr("hush")));
}

// A region in the updater's settings changes which site is contacted. The traces must lack that
// site before the reconnection, or finding it afterwards would prove nothing.
TEST_F(NetworkTest, ProbesASiteInTheUpdatersRegionFirst) {
    Start();
    const tuva::any_struct_t german{tuva::UpdaterFacadeSettings{.region = u"de"}};
    ASSERT_EQ(host().services->SetServiceSettings(u"UpdaterFacadeProxyFactory", german), sOk);
    EXPECT_THAT(Traces(), Not(HasSubstr("updates-ds")));
    Run("net local");
    Run("net on");
    EXPECT_THAT(Traces(), HasSubstr("Successful connection to \"updates-ds.norvane.example\""));
}

// Covers the cached system proxy, local targets and remembered logins through the public proxy
// services.
TEST_F(NetworkTest, FindsTheSystemProxyAndSuccessfulLogins) {
    Start();
    // Gives "user@host", "@host" for a proxy without a login, and an empty string for a direct
    // connection.
    const auto proxyFor = [&](std::u16string_view target) {
        tuva::vector_t<ProxyInfo> proxies;
        EXPECT_EQ(
            Get<IProxyProvider>()->ResolveProxy({tuva::string16_t(target), 443}, ProxyType::HTTP, proxies),
            sOk);
        return proxies.empty() ? u"" : proxies[0].userName + u'@' + proxies[0].host;
    };
    EXPECT_EQ(Run("net proxy system.example:3128"), "Windows uses the proxy system.example:3128.\n");
    // The detector still holds the earlier answer "no proxy"; the change in Windows counts only
    // after the cache is invalidated.
    EXPECT_EQ(proxyFor(u"site.example"), u"");
    EXPECT_EQ(Get<IProxySettingsControl>()->InvalidateProxyDetectorCache(), sOk);
    // A name without a dot, a loopback address, and a URL with the IPv6 loopback address as its
    // host.
    for (const auto* local : {u"intranet", u"127.0.0.1", u"http://[::1]/a"}) EXPECT_EQ(proxyFor(local), u"");

    // Stored with a capital letter and without a scheme, then looked up as a lowercase URL: both
    // reduce to the same host.
    EXPECT_EQ(Get<IProxyAuthStore>()->StoreSucceedProxyAuth({u"Site.example", 443},
                                                            {u"system.example", 3128, u"ann"}),
              sOk);
    EXPECT_EQ(proxyFor(u"https://site.example/path"), u"ann@system.example");
    // Looks like a loopback address but is a name, so it uses the proxy. The login belongs to
    // another target host and is not offered here.
    EXPECT_EQ(proxyFor(u"127.example"), u"@system.example");
    EXPECT_EQ(Run("proxy system"), "The product uses the system proxy: system.example:3128.\n");
}

}  // namespace
}  // namespace host
