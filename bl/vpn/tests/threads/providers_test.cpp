/*
 * Tests how the VPN providers for a region are fetched, cached and answered, and how one of them
 * is then chosen with the help of an accepted statement. Offers set on the fake client travel
 * through the regional settings requester to a Receiver, which logs them as one line of text.
 * Offer also drops the cache, because a cached answer would hide the change. The mode tests build
 * on the same fixture, so real regional settings feed the decision, and its answers, its change
 * events and the provider ordered from the client are checked separately.
 */
#include "bl/core/living_logics.h"
#include "bl/vpn/provider_mode.h"
#include "bl/vpn/regional_settings.h"
#include "bl/vpn_features/vpn_statements.h"
#include "servers_fixture.h"

namespace bl::vpn {

extern const product_platform::LogicRegistryRecord kVpnProviderRegionalSettingsRequester,
    kVpnProviderModeRequester, kPreferredVpnProviderConfigurator;

namespace {

using namespace std::chrono_literals;
using namespace product_platform;
using namespace vesp;
using host::VpnSetup;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using vpn_client_facade::VpnProvider;
using enum VpnProvider;
using Controller = InterfacePtr<tuva::IAsyncController>;
using Offers = tuva::vector_t<host::VpnProviderOffer>;

constexpr char kSection[] = "VpnProviderRegionalSettingsRequester";
constexpr char kDefaults[] = "SdWanGlobal: SdWanGlobal SdWanRu Pango RuvuVpn";
constexpr char kUsualOffer[] = "SdWanGlobal: SdWanGlobal Pango";

// Lists the promoted provider, then all: "-" marks those that aren't for sale, "!" flagged ones.
std::string Describe(const RegionalSettings& settings) {
    // With nothing promoted the text starts with a bare colon, so a lone Pango that isn't for sale
    // reads ": -Pango", and empty settings read ":".
    std::string text =
        std::string(settings.promoteVpnProvider ? GetName(*settings.promoteVpnProvider) : "") + ":";
    for (const auto& entry : settings.vpnProviderSettings)
        text.append(entry.isSalesEnabled ? " " : " -")
            .append(GetName(entry.provider))
            .append(entry.flag ? "!" : "");
    return text;
}

struct Receiver final : tuva::Implements<IVpnProviderRegionalSettingsCallback>, Log {
    // The hook runs before the line is added: a hook that throws leaves no line, while one that
    // cancels its own request still does.
    result_t OnRegionalSettingsReceived(const RegionalSettings& settings) override {
        if (meanwhile) meanwhile();
        return Add(Describe(settings));
    }
    std::function<void()> meanwhile;
};

struct RegionalSettingsTest : ServersTest {
    RegionalSettingsTest() {
        Put<IProductLocaleManager>(locale);
        Register(kVpnProviderRegionalSettingsRequester);
    }

    Controller Request(const InterfacePtr<Receiver>& callback) {
        Controller controller;
        EXPECT_EQ(Get<IVpnProviderRegionalSettingsRequester>()->PerformRequest(callback.get(), controller),
                  sOk);
        return controller;
    }
    // The temporary controller lives until the whole expression ends, so the request keeps its
    // controller while Heard collects the answer.
    Lines Ask() { return Request(receiver), Heard(receiver); }
    void Offer(const Offers& offers) {
        client->Change([&](VpnSetup& setup) { setup.providers = offers; });
        EXPECT_EQ(Get<IVpnProviderRegionalSettingsCacheInvalidator>()->InvalidateCache(), sOk);
    }
    void SetFate(host::VpnRequestFate fate) {
        client->Change([&](VpnSetup& setup) { setup.providersRequests = fate; });
    }

    const InterfacePtr<Locale> locale = tuva::Make<Locale>();
    const InterfacePtr<Receiver> receiver = tuva::Make<Receiver>();
};

TEST_F(RegionalSettingsTest, PromotesTheFirstKnownProviderThatIsForSale) {
    // The extra "-x" means that the "sr-Latn-RS" offer below can match only as the beginning of
    // this tag.
    locale->tag = "sr-Latn-RS-x";
    // In the first row the unknown provider 9 is dropped and Pango is listed but not for sale, so
    // RuvuVpn is promoted although it comes last. The second row has nothing to promote, yet it
    // isn't replaced by the defaults. In the third the offer for the locale displaces the general
    // one. An offer of unknown providers alone counts as empty and gives the defaults.
    const std::pair<Offers, const char*> kCases[] = {
        {{{"", VpnProvider{9}}, {"", Pango, true, true}, {"", RuvuVpn}}, "RuvuVpn: -Pango! RuvuVpn"},
        {{{"", Pango, false, true}}, ": -Pango"},
        {{{"", Pango}, {"sr-Latn-RS", SdWanRu}}, "SdWanRu: SdWanRu"},
        {{{"", VpnProvider{9}}}, kDefaults},
        {{}, kDefaults},
    };
    for (const auto& [offers, expected] : kCases) {
        Offer(offers);
        EXPECT_THAT(Ask(), ElementsAre(expected));
        // What is stored must match what was answered, and that includes the defaults.
        EXPECT_EQ(Describe(Stored<RegionalSettings>(kSection, "Settings").value()), expected);
    }
    EXPECT_EQ(Stored<bool>(kSection, "SettingsExists"), true);

    Offer({{"", Pango}});
    // With this variable set the servers' offer of Pango is passed over in favour of the defaults.
    environment->Set(u"AutotestFacadeAssembly", u"1");
    EXPECT_THAT(Ask(), ElementsAre(kDefaults));
}

TEST_F(RegionalSettingsTest, UsesTheLastAnswerOrDefaultsWhileTheServersFail) {
    // A refusal is final for the request, so the caller gets the defaults at once. They don't
    // count as a last answer: the failed connection further down would otherwise be answered with
    // them instead of with nothing.
    SetFate({.error = tuva::eAccessDenied});
    EXPECT_THAT(Ask(), ElementsAre(kDefaults));
    SetConsent(false);
    EXPECT_THAT(Ask(), ElementsAre(kDefaults));
    SetConsent(true);
    locale->tag = "";
    EXPECT_THAT(Ask(), ElementsAre(kDefaults));
    locale->tag = "en";

    // A failed connection leaves the caller waiting, and a retry within the next 50 ms of test
    // time brings the real offer.
    SetFate({.error = kCouldntConnect});
    EXPECT_THAT(Ask(), IsEmpty());
    SetFate({});
    Advance(50ms);
    EXPECT_THAT(Heard(receiver), ElementsAre(kUsualOffer));

    SetFate({.held = true});
    EXPECT_THAT(Ask(), ElementsAre(kUsualOffer));  // from the cache
    // After the restart the answer has to come from the stored settings. The connection fails as
    // it did before, but this time the caller isn't kept waiting, because an earlier answer
    // exists.
    Restart();
    SetFate({.error = kCouldntConnect});
    EXPECT_THAT(Ask(), ElementsAre(kUsualOffer));
    EXPECT_THAT(
        Traces(),
        HasSubstr("Settings from cache:\n\t\tPromote vpn provider: SdWanGlobal\n\t\tVpn provider settings: "
                  "\n\t\t\tVpn provider: SdWanGlobal\n\t\t\tIs sales enabled: yes"));
}

TEST_F(RegionalSettingsTest, UsesDefaultsWhenTheStoredAnswerIsDamaged) {
    Store(kSection, "SettingsExists", true);
    // The flag promises a stored answer, but the value has another type than the RegionalSettings
    // read from there. The servers refuse as well, which leaves only the defaults.
    Store(kSection, "Settings", ProviderRegionalSettings());
    SetFate({.error = tuva::eAccessDenied});
    EXPECT_THAT(Ask(), ElementsAre(kDefaults));
}

TEST_F(RegionalSettingsTest, AnswersOtherCallersWhenOneCancelsOrThrows) {
    // Holding the requests keeps all four callers pending, so the hook that needs its own
    // controller can be set after the request was made.
    SetFate({.held = true});
    const auto cancelling = tuva::Make<Receiver>(), throwing = tuva::Make<Receiver>();
    throwing->meanwhile = [] { throw std::runtime_error("no"); };
    Controller cancelled = Request(receiver);
    const Controller own = Request(cancelling), failed = Request(throwing), last = Request(receiver);
    cancelling->meanwhile = [&] { EXPECT_EQ(own->Cancel(), sOk); };
    EXPECT_EQ(cancelled->Cancel(), sOk);
    EXPECT_EQ(cancelled->Wait(), sOk);
    // Cancelling the first request completes it alone; the last one, made with the same receiver,
    // is still pending.
    EXPECT_EQ(last->WaitFor(0), tuva::sFalse);

    client->AnswerHeldRequests();
    for (const Controller& controller : {own, failed, last}) EXPECT_EQ(controller->Wait(), sOk);
    // The receiver was passed twice but hears one line, since its cancelled request must stay
    // silent.
    EXPECT_THAT(receiver->Take(), ElementsAre(kUsualOffer));
    EXPECT_THAT(cancelling->Take(), ElementsAre(kUsualOffer));

    const auto requester = Get<IVpnProviderRegionalSettingsRequester>();
    // The controller argument must be empty on entry. This one still holds the cancelled request,
    // so the call is refused.
    EXPECT_EQ(requester->PerformRequest(receiver.get(), cancelled), tuva::eInvalidArgument);
    Controller none;
    EXPECT_EQ(requester->PerformRequest(nullptr, none), tuva::eInvalidArgument);
    EXPECT_FALSE(none);
}

TEST_F(RegionalSettingsTest, ReleasesWaitingCallersWhenTheProductStops) {
    SetFate({.held = true});
    Controller controller = Request(receiver);
    // A stop completes the pending request with empty settings instead of leaving the caller
    // blocked in Wait.
    stopping = true;
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(controller->Wait(), sOk);
    EXPECT_THAT(receiver->Take(), ElementsAre(":"));

    // An unannounced stop must release callers, too.
    Restart();
    stopping = false;
    controller = Request(receiver);
    Stop();
    // A zero timeout proves that the controller was already complete when Stop returned.
    EXPECT_EQ(controller->WaitFor(0), sOk);
}

// --- The provider mode --------------------------------------------------------------------------------

struct Statement final : tuva::Implements<IVpnStatement> {
    explicit Statement(VpnProvider provider) : provider(provider) {}
    result_t GetProvider(VpnProvider& of) override { return of = provider, sOk; }
    result_t IsAccepted() override { return sOk; }
    result_t GetAgreementInfo(agreements::AgreementInfo&) override { return tuva::eNotImplemented; }
    result_t SetAccepted(bool) override { return tuva::eNotImplemented; }
    const VpnProvider provider;
};

struct Statements final : tuva::Implements<IVpnStatementProvider> {
    result_t GetStatement(VpnProvider, InterfacePtr<IVpnStatement>&) override {
        return tuva::eNotImplemented;
    }
    // The accepted provider is read before the hook runs, so a hook that accepts another one makes
    // this call return an outdated statement. The hook is removed before it is called; otherwise a
    // nested call from within it would run it again without end.
    result_t GetAcceptedStatement(InterfacePtr<IVpnStatement>& statement) override {
        if (const auto now = accepted.load()) statement = tuva::Make<Statement>(*now);
        if (meanwhile) std::exchange(meanwhile, {})();
        return statement ? sOk : tuva::sFalse;
    }
    std::atomic<std::optional<VpnProvider>> accepted;
    std::function<void()> meanwhile;
};

// Answers and change events are logged in the same form, so the fixture uses two objects to tell
// them apart.
struct Modes final : tuva::Implements<IVpnProviderModeCallback, IVpnProviderModeRequesterEvents>, Log {
    result_t OnVpnProviderModeReceived(const VpnProviderMode& mode) override { return Add(ToString(mode)); }
    result_t OnVpnProviderModeChanged(const VpnProviderMode& mode) override { return Add(ToString(mode)); }
};

struct ProviderModeTest : RegionalSettingsTest {
    ProviderModeTest() {
        Put<IVpnStatementProvider>(statements);
        PutEvents<IVpnStatementProviderEvents>();
        Register(kVpnProviderModeRequester);
        Register(kPreferredVpnProviderConfigurator);
        Subscribe<IVpnProviderModeRequesterEvents>(changes.get());
    }
    void RequestMode() {
        Controller controller;
        EXPECT_EQ(Get<IVpnProviderModeRequester>()->PerformRequest(answers.get(), controller), sOk);
    }
    // The provider is stored before the event is fired, so a listener that asks for the accepted
    // statement finds the new one.
    void Accept(VpnProvider provider) {
        statements->accepted = provider;
        Fire(&IVpnStatementProviderEvents::OnStatementChanged, tuva::Make<Statement>(provider).get());
    }
    std::optional<VpnProvider> Preferred() { return Settle(), client->orders().provider; }

    const InterfacePtr<Statements> statements = tuva::Make<Statements>();
    const InterfacePtr<Modes> answers = tuva::Make<Modes>(), changes = tuva::Make<Modes>();
};

TEST_F(ProviderModeTest, PrefersTheAcceptedProviderIfItIsForSale) {
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    EXPECT_EQ(Preferred(), SdWanGlobal);
    EXPECT_THAT(changes->Take(), ElementsAre("SdWanGlobal - source is RegionalSettings"));

    // RuvuVpn is accepted in each row. It loses when it isn't offered, as in the first row, and
    // wins over the promoted Pango in the second. The third lists it twice, and the entry that
    // isn't for sale decides. In the last row no provider is left for the mode, but the client
    // keeps Pango from the row before. isNew is false where the mode equals the previous one, as
    // then no change is announced.
    const struct {
        Offers offers;
        const char* mode;
        bool isNew;
        VpnProvider preferred;
    } kCases[] = {
        {{{"", SdWanGlobal}}, "SdWanGlobal - source is RegionalSettings", false, SdWanGlobal},
        {{{"", Pango}, {"", RuvuVpn}}, "RuvuVpn - source is VpnStatement", true, RuvuVpn},
        {{{"", RuvuVpn, false, true}, {"", Pango}, {"", RuvuVpn}},
         "Pango - source is RegionalSettings",
         true,
         Pango},
        {{{"", RuvuVpn, false, true}}, "<None> - source is RegionalSettings", true, Pango},
    };
    for (const auto& [offers, mode, isNew, preferred] : kCases) {
        // The offer goes first so that the decision started by Accept already sees it.
        Offer(offers);
        Accept(RuvuVpn);
        EXPECT_EQ(Heard(changes), isNew ? Lines{mode} : Lines{});
        EXPECT_EQ(Preferred(), preferred);
        RequestMode();
        EXPECT_THAT(Heard(answers), ElementsAre(mode));
    }
}

TEST_F(ProviderModeTest, UsesAStatementThatChangesDuringTheDecision) {
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    Settle();
    // The decision for SdWanGlobal has read its statement when Pango is accepted and a caller asks
    // for the mode. That caller must hear Pango once, not the outdated choice.
    statements->meanwhile = [&] {
        Accept(Pango);
        RequestMode();
    };
    Accept(SdWanGlobal);
    EXPECT_THAT(Heard(answers), ElementsAre("Pango - source is VpnStatement"));
    EXPECT_EQ(Preferred(), Pango);

    // A late answer must not replace it, either.
    const auto configurator = Get<IVpnProviderModeCallback>(kPreferredVpnProviderConfigurator.clsid);
    EXPECT_EQ(configurator->OnVpnProviderModeReceived({SdWanGlobal}), sOk);
    EXPECT_EQ(Preferred(), Pango);
}

TEST_F(ProviderModeTest, DestroysWaitingLogicsAfterAnUnannouncedStop) {
    SetFate({.held = true});
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    // Taken before Stop so that the count can still be read afterwards; a logic kept alive by its
    // held request would show up in it.
    const auto living = context->living;
    Stop();
    EXPECT_EQ(living->Count(), 0u);
}

TEST_F(ProviderModeTest, ReportsNoProviderWithoutRegionalSettings) {
    // Refuses without ever calling back. The mode requester must then answer by itself, or its
    // caller would wait forever.
    struct Refusing final : tuva::Implements<IVpnProviderRegionalSettingsRequester> {
        result_t PerformRequest(IVpnProviderRegionalSettingsCallback*, Controller&) override {
            return tuva::eNotReady;
        }
    };
    Put<IVpnProviderRegionalSettingsRequester>(tuva::Make<Refusing>());
    RequestMode();
    EXPECT_THAT(Heard(answers), ElementsAre("<None> - source is RegionalSettings"));
    EXPECT_THAT(Traces(), HasSubstr("Regional settings request cannot perform rc=0x80000063"));
}

}  // namespace
}  // namespace bl::vpn
