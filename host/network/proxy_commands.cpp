// Commands for proxy settings, and for proxies that require a login.
#include <charconv>

#include "bl/network/proxy.h"
#include "bl/product/password_crypt.h"
#include "commands.h"
#include "host/network/proxies.h"
#include "host/notifications/question_window.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "host/security/approval.h"
#include "tuva/host/data_protector.h"
#include "tuva/host/settings_modifier.h"
#include "winapi/machine.h"
#include "winapi/machine/network.h"

namespace host::network {
namespace {

using network_services::ProxyServer;
using tuva::result_t;
using tuva::string16_t;

constexpr char kProxyAddress[] = "192.0.2.80";  // for proxies whose names the machine doesn't know

// --- Settings

ProxySettings SettingsOf(Host& host) {
    // The result is a copy, and changing it saves nothing.
    ProxySettings settings;
    Require(tuva::GetServiceSettings(*host.locator, kProxySettingsService, settings));
    return settings;
}

// Empty in two cases: the product uses no proxy, or it follows the system proxy and Windows has
// none. Callers that must tell them apart look at the settings.
std::optional<Proxies::Address> ProxyInUse(Host& host, const ProxySettings& settings) {
    if (!settings.useProxy) return std::nullopt;
    if (settings.useIEProxySettings) return host.world.Get<Proxies>().systemProxy();
    return Proxies::Address{settings.host, settings.port};
}

// Splits at the last colon. For "gate.example:8080", the colon is at 12, parsing starts at 13, and
// the result is the host "gate.example" with port 8080. `orElse` only completes the error message.
Proxies::Address ReadAddress(std::string_view word, const std::string& orElse) {
    const std::size_t colon = word.rfind(':');
    std::uint16_t port = 0;
    // Without a colon, `npos + 1` wraps to 0, so parsing starts at the beginning of the word and
    // stays in range. The check of `npos` below then rejects the word.
    const auto [end, error] = std::from_chars(word.begin() + (colon + 1), word.end(), port);
    // Rejects an empty host, port 0, characters after the number, and ports above 65535, for which
    // `from_chars` reports an error.
    Require(colon != word.npos && colon != 0 && error == std::errc() && end == word.end() && port != 0,
            "expected " + orElse + " or a host with its port, such as gate.example:8080");
    return {Wide(word.substr(0, colon)), port};
}

void SetManualProxy(ProxySettings& settings, std::string_view word) {
    const Proxies::Address proxy = ReadAddress(word, "off, system,");
    // A saved login must not reach another host.
    if (NameOf({proxy.host}) != NameOf({settings.host})) {
        // Both names are built from the host alone, so only another host gets here. A change from
        // "Gate:8080" to "gate:3128" keeps the login.
        settings.userName = settings.password = {};
        settings.useAuth = false;
    }
    settings.host = proxy.host;
    settings.port = proxy.port;
}

void SetSystemProxy(Console& console, Arguments arguments) {
    std::optional<Proxies::Address> proxy;
    // Index 0 holds the word "proxy" from the command's pattern. With "off", the address stays
    // empty, which clears the system proxy.
    if (arguments[1] != "off") proxy = ReadAddress(arguments[1], "off");
    console.host.world.Get<Proxies>().SetSystemProxy(proxy);
    console.Say("Windows uses " + (proxy ? "the proxy " + Narrow(NameOf(*proxy)) : "no proxy") + ".");
}

// "off" clears only useProxy and keeps the remaining fields. "system" sets both flags. An address
// sets useProxy, clears useIEProxySettings and goes on to SetManualProxy, which fails for a
// malformed word.
void Choose(ProxySettings& settings, const std::string& word) {
    settings.useProxy = word != "off";
    if (settings.useProxy) settings.useIEProxySettings = word == "system";
    if (settings.useProxy && !settings.useIEProxySettings) SetManualProxy(settings, word);
}

void ShowOrSetProxy(Console& console, Arguments arguments) {
    ProxySettings settings = SettingsOf(console.host);
    if (!arguments.empty()) {
        // The choice is first made on a copy. This rejects a malformed word and provides the
        // settings to be approved before anything is saved.
        Choose(settings, arguments[0]);
        RequireApprovedChange(console, tuva::any_struct_t(settings));
        // The product may have saved a login while the user was asked.
        const auto change = [&](ProxySettings& now) {
            // The word is applied again to the current record. Saving the earlier copy would
            // overwrite whatever changed in the meantime.
            Choose(now, arguments[0]);
            // The messages below then describe what was actually saved, and not the copy that was
            // approved.
            settings = now;
        };
        Require(tuva::ModifyServiceSettings<ProxySettings>(*console.host.services,
                                                           kProxySettingsProviderClass, change),
                "the settings can't be saved");
    }
    const auto proxy = ProxyInUse(console.host, settings);
    if (!settings.useProxy) return console.Say("The product uses no proxy.");
    if (settings.useIEProxySettings)
        return console.Say("The product uses the system proxy: " + (proxy ? Narrow(NameOf(*proxy)) : "none") +
                           ".");
    // Here `proxy` has a value: ProxyInUse is empty only if no proxy is used or the system has
    // none, and both cases have returned above.
    console.Say("The product uses the proxy " + Narrow(NameOf(*proxy)) +
                (settings.useAuth ? " as " + Narrow(settings.userName) : "") + ".");
}

// --- Login

// Tries the product's login at the proxy. If it is rejected, asks once more: it may have been a stored one.
class LoginAttempt final : public tuva::Implements<IProxyCredentialsCallback> {
public:
    // Takes what the callbacks need out of the console, because they can arrive after the command
    // has returned. The Proxies are held by reference and must outlive the attempt.
    explicit LoginAttempt(Console& console)
        : voice_(console.voice),
          locator_(console.host.locator),
          proxies_(console.host.world.Get<Proxies>()) {}

    void Ask(const ProxyServer& refused) {
        const auto requester = tuva::Get<IProxyCredentialsAsyncRequester>(*locator_);
        const result_t result = requester->RequestCredentialsAsync(0, refused, this, nullptr);
        // This result is checked first because the next line would report it, too, but with the
        // general message.
        Require(result != tuva::eOperationCancelled, "the product doesn't ask the user again yet");
        Require(result, "the product can't ask the user");
    }

    // The handler covers the whole body, including a failing Ask. Errors thus become a line for
    // the user and don't leave the callback as exceptions.
    result_t OnCredentials(const ProxyServer& server) override try {
        const auto protector = tuva::Get<tuva::IDataProtector>(*locator_);
        const auto user = Unprotect(*protector, server.proxyAuth.encryptedUserName);
        const auto password = Unprotect(*protector, server.proxyAuth.encryptedPassword);
        if (proxies_.Check({server.address, server.port}, user.view(), password.view()) ==
            Proxies::Verdict::Valid)
            return Show("The proxy accepts the login of " + Narrow(user.view()) + ".");
        // `exchange` sets the flag and returns its former value. The first rejection gets false
        // and asks again; the second gets true and ends the attempt, so there is no endless loop.
        // Being atomic, the flag works even if the callbacks run on different threads.
        if (askedAgain_.exchange(true))
            return Show("The proxy rejects the login of " + Narrow(user.view()) + ".");
        // This request contains the rejected login, whereas the first one contains only the host
        // and port.
        Ask(server);
        return tuva::sOk;
    } catch (const std::exception& error) {
        return Show("There is no login for the proxy: " + std::string(error.what()) + ".");
    }

    result_t OnError(result_t error) override {
        return Show("There is no login for the proxy: " + PlainWords(error) + ".");
    }

private:
    // Results are told to the user as text, so the caller of the callback gets sOk even for a
    // rejected login.
    result_t Show(const std::string& line) { return voice_->Show(line), tuva::sOk; }

    const std::shared_ptr<Voice> voice_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const Proxies& proxies_;
    std::atomic<bool> askedAgain_ = false;
};

// A proxy that requires a login must also accept connections.
void MakeReachable(const Proxies::Address& proxy) {
    winapi::Network& network = winapi::Machine::Current().network();
    const std::string name = Narrow(proxy.host);
    // Only an unknown name gets the fixed address. A name that is already known keeps its
    // addresses, and the loop below opens the port on every one of them.
    if (network.hosts().Resolve(name).empty()) network.hosts().Set(name, {kProxyAddress});
    for (const std::string& address : network.hosts().Resolve(name))
        network.SetEndpoint(address, proxy.port, winapi::Network::Endpoint::Accepts);
}

void DemandLogin(Console& console, Arguments arguments) {
    // If the product follows the system proxy, the login is demanded by that one.
    const auto proxy = ProxyInUse(console.host, SettingsOf(console.host));
    Require(proxy.has_value(),
            "the product uses no proxy; set one first, such as \"proxy gate.example:8080\"");
    string16_t password = Wide(arguments[2]);
    // Declared right after the password, so that it is wiped on every way out, including a failure
    // in one of the calls below.
    const tuva::WipeAtEnd wipe(password);
    console.host.world.Get<Proxies>().DemandLogin(*proxy, Wide(arguments[1]), password);
    MakeReachable(*proxy);
    // The demand must be registered before this. A stored login may be returned and checked at
    // once, and Check accepts any login for a proxy that demands none.
    tuva::Make<LoginAttempt>(console)->Ask({proxy->host, proxy->port});
    if (!console.ui.IsRunning())
        console.Say("If the product has a question, it waits for the user interface.");
}

// Appears both in the question and in the error message. The pattern in ReadAnswer must match it,
// but without the word "answer", which isn't among the words passed there.
constexpr char kExpected[] = "answer USER PASSWORD [save]";

// A hint other than First and Incorrect is worded as a locked account, so a new hint needs its own
// case.
std::string WordQuestion(const ProxyCredentialsPromptRequest& question) {
    const std::string proxy = "proxy " + Narrow(question.host) + ":" + std::to_string(question.port);
    const std::string user = Narrow(question.userName);
    const std::string text = question.hint == ProxyPromptHint::First ? "The " + proxy + " requires a login"
                             : question.hint == ProxyPromptHint::Incorrect
                                 ? "The login of " + user + " at the " + proxy + " is incorrect"
                                 : "The account of " + user + " at the " + proxy + " is locked";
    return text + " (" + kExpected + ").";
}

ProxyCredentialsPromptAnswer ReadAnswer(Host& host, Arguments words) {
    // Must come first, because the lines below access two words without checking their number.
    Require(Fits("USER PASSWORD [save]", words), std::string("this question expects: ") + kExpected);
    string16_t password = Wide(words[1]);
    const tuva::WipeAtEnd wipe(password);
    tuva::vector_t<std::uint8_t> block;
    // The answer carries the password only in this protected form; the plain copy is wiped when
    // the function ends.
    Require(tuva::Get<product_platform::IPasswordCrypt>(*host.locator)->Protect(password, block));
    // The pattern allows two or three words, and the third can only be "save". So "USER PASSWORD
    // save" sets the last field to true, and "USER PASSWORD" sets it to false.
    return {Wide(words[0]), {block.begin(), block.end()}, words.size() == 3};
}

}  // namespace

// Registers how this type of question is worded and how a typed answer becomes a record. The
// second function captures the host and not the console, so the host must outlive the question
// window's use of it.
void DescribeProxyQuestion(Console& console) {
    console.Get<QuestionWindow>().Describe<ProxyCredentialsPromptRequest>(
        WordQuestion,
        [&host = console.host](Arguments words) { return tuva::any_struct_t(ReadAnswer(host, words)); });
}

// The flag is needed because a change of the product's proxy requires approval, which may ask the
// user.
const Command kProxy{
    "proxy", "[off|system|HOST:PORT]", "Show or set the product's proxy", ShowOrSetProxy, {}, kMayPrompt};
const Command kNetProxy{"net", "proxy off|HOST:PORT", "Set the system proxy of Windows", SetSystemProxy,
                        "The product reads the system proxy again when the network or the VPN changes."};
const Command kProxyLogin{
    "proxy", "login USER PASSWORD", "Make the product's proxy require a login", DemandLogin,
    "A service of the host then needs a login. Unless a saved one works, the product asks the user."};

}  // namespace host::network
