/*
 * Exercises the location limitation service against a simulated registry and a notifier that never
 * fires by itself. A test changes a registry value or the result of the connection enumeration,
 * calls the callback that the notifier kept, and lets Settle run the queued work before it
 * compares the reasons that the listener heard. Live watches are counted through the lifetime of
 * their registration objects, so a count of 0 proves that the service released them.
 */
#include "bl/wifi/wlan_access_limitation.h"

#include "tuva/host/registry_notifier.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/system.h"
#include "wlan_fixture.h"

namespace bl::wifi {
namespace {

using enum WlanLimitationReason;

const std::u16string kPolicies = u"HKLM\\SOFTWARE\\Policies\\Microsoft\\Windows";
// The fixture creates only the parent of this key, so a subscription first meets a missing policy
// key.
const std::u16string kPolicy = kPolicies + u"\\LocationAndSensors";
const std::u16string kConsent =
    u"HKLM\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\CapabilityAccessManager\\ConsentStore\\location";

struct FakeNotifier final : tuva::Implements<tuva::IRegistryChangeNotifier> {
    struct Registration final : tuva::Implements<tuva::IRegistryWatch> {
        // The count follows the object's lifetime, so dropping the last reference is what ends a
        // watch here. Unwatch changes nothing.
        explicit Registration(std::atomic<int>& count) : count(count) { ++count; }
        ~Registration() override { --count; }
        std::atomic<int>& count;
    };

    result_t Watch(tuva::InterfacePtr<tuva::IRegistryWatch>& watch, winapi::HKEY, bool subtree,
                   std::uint32_t filter, std::function<void()> callback) override {
        // 5 is the name change flag, 1, plus the last write flag, 4.
        EXPECT_EQ(filter, 5u);
        if (watches == most) return tuva::eInsufficientResources;
        subtrees.push_back(subtree);
        // A later watch replaces the callback of an earlier one. That is enough, because the
        // service does the same work for both keys.
        tell = std::move(callback);
        watch = tuva::Make<Registration>(watches);
        return sOk;
    }
    result_t Unwatch(tuva::IRegistryWatch*) override { return sOk; }

    std::atomic<int> watches = 0;
    int most = 2;
    std::vector<bool> subtrees;
    std::function<void()> tell;
};

struct Listener final : tuva::Implements<IWlanAccessLimitationEvents> {
    result_t OnFunctionalityLimitationReasonChanged(WlanLimitationReason reason) override {
        heard.push_back(reason);
        if (then) then();
        return sOk;
    }
    std::vector<WlanLimitationReason> heard;
    std::function<void()> then;
};

struct WlanAccessLimitationTest : WlanFixture {
    WlanAccessLimitationTest() {
        // This is the first build that gets the real service. It has to be set before a test first
        // asks for the service, which is chosen at creation.
        machine.facts().SetVersion(10, 0, 22000);
        machine.registry().Create(kConsent);
        machine.registry().Create(kPolicies);
        Put<tuva::IRegistryChangeNotifier>(notifier);
    }

    WlanLimitationReason Reason() {
        // 9 is none of the reasons that the tests expect, so a call that leaves the output alone
        // fails the comparison.
        WlanLimitationReason reason{9};
        EXPECT_EQ(tuva::Get<IWlanAccessLimitation>(*locator)->GetLimitationReason(reason), sOk);
        return reason;
    }
    auto Events() { return tuva::Get<IWlanAccessLimitationEventsSubscription>(*locator); }
    void SetConsent(std::u16string_view consent) {
        machine.registry().SetText(kConsent, u"Value", consent);
        // Without a watch there may be no callback yet, and calling an empty std::function throws.
        if (notifier->watches) notifier->tell();
        Settle();
    }

    const tuva::InterfacePtr<FakeNotifier> notifier = tuva::Make<FakeNotifier>();
    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
};

TEST_F(WlanAccessLimitationTest, ChecksThePolicyTheConsentAndTheHost) {
    wlan->enumerated = tuva::eNotReady;
    EXPECT_EQ(Reason(), None);
    wlan->enumerated = tuva::eProhibited;
    EXPECT_EQ(Reason(), WlanProhibited);
    // The letter case doesn't matter, and the registry is checked before the enumeration, so this
    // hides the prohibition that is still set.
    SetConsent(u"dENY");
    EXPECT_EQ(Reason(), LocationDisabled);
    wlan->enumerated = sOk;
    // The whole value has to match, so a longer word that starts with "Deny" limits nothing.
    SetConsent(u"Denying");
    machine.registry().SetNumber(kPolicy, u"DisableLocation", 0);
    EXPECT_EQ(Reason(), None);
    machine.registry().SetNumber(kPolicy, u"DisableLocation", 2);
    EXPECT_EQ(Reason(), LocationDisabled);
}

TEST_F(WlanAccessLimitationTest, ReportsNoLimitationOnOlderWindows) {
    // One build below the limit gives the stub, which accepts the sink but starts no watch.
    machine.facts().SetVersion(10, 0, 21999);
    SetConsent(u"Deny");
    EXPECT_EQ(Reason(), None);
    EXPECT_EQ(Events()->Subscribe(listener.get()), sOk);
    EXPECT_EQ(notifier->watches, 0);
}

TEST_F(WlanAccessLimitationTest, ReportsNewReasonsWhileThereAreSubscribers) {
    Subscribe<IWlanAccessLimitationEvents>(listener.get());
    EXPECT_THAT(notifier->subtrees, ElementsAre(false, true));  // watches the missing policy's parent
    // The first result is reported even though it is None, because nothing was delivered before.
    // The third change gives the same reason as the second and stays silent.
    for (const auto* consent : {u"Allow", u"Deny", u"deny"}) SetConsent(consent);
    EXPECT_THAT(listener->heard, ElementsAre(None, LocationDisabled));

    // The sink is now subscribed twice, so the watches have to outlive the first Unsubscribe and
    // end with the second.
    Subscribe<IWlanAccessLimitationEvents>(listener.get());
    EXPECT_EQ(Events()->Unsubscribe(listener.get()), sOk);
    EXPECT_EQ(Events()->Unsubscribe(tuva::Make<Listener>().get()), tuva::eNotFound);
    EXPECT_EQ(notifier->watches, 2);
    EXPECT_EQ(Events()->Unsubscribe(listener.get()), sOk);
    EXPECT_EQ(notifier->watches, 0);

    // The last delivered reason survives the time without subscribers. "Deny" therefore repeats
    // LocationDisabled and isn't heard, and only "Allow" adds an entry.
    Subscribe<IWlanAccessLimitationEvents>(listener.get());
    for (const auto* consent : {u"Deny", u"Allow"}) SetConsent(consent);
    EXPECT_THAT(listener->heard, ElementsAre(None, LocationDisabled, None));
}

TEST_F(WlanAccessLimitationTest, LetsSinksUnsubscribeDuringTheirCall) {
    const auto other = tuva::Make<Listener>();
    for (Listener* sink : {listener.get(), other.get()}) {
        // Both calls return sFalse because the sink's own call is still running. The watches are
        // still there when the second sink is called, since that sink hasn't left yet.
        sink->then = [this, sink] {
            EXPECT_EQ(notifier->watches, 2);
            for (int i = 0; i < 2; ++i) EXPECT_EQ(Events()->Unsubscribe(sink), tuva::sFalse);
        };
        Subscribe<IWlanAccessLimitationEvents>(sink);
    }
    const auto tell = notifier->tell;
    tell();
    Settle();
    EXPECT_THAT(other->heard, ElementsAre(None));
    EXPECT_EQ(notifier->watches, 0);
}

TEST_F(WlanAccessLimitationTest, RefusesTheSubscriptionWhenAWatchFails) {
    notifier->most = 1;
    // The consent watch uses up the limit of 1, so the policy watch fails. The first watch and the
    // sink must both be rolled back.
    EXPECT_EQ(Events()->Subscribe(listener.get()), tuva::eInsufficientResources);
    EXPECT_EQ(notifier->watches, 0);
    EXPECT_EQ(Events()->Unsubscribe(listener.get()), tuva::eNotFound);

    // With the parent gone too, the policy gets no watch at all. This is only traced, and the
    // consent watch alone fits the limit.
    machine.registry().Delete(kPolicies);
    EXPECT_EQ(Events()->Subscribe(listener.get()), sOk);
    EXPECT_THAT(Traces(), HasSubstr("Failed to subscribe local policy key"));
}

}  // namespace
}  // namespace bl::wifi
