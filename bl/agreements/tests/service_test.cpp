/*
 * Tests the agreements service through its interfaces, with the registry, the files and the
 * clients' sinks supplied by the fixture. A test fills `settings` where it needs extra agreements,
 * calls Start(), gives answers and compares the results. Facts are compared as text: "+Eula(1)" is
 * an accepted version 1, "-Zeph()" a refusal without a version. Two listeners are told apart:
 * Heard() holds the changes in effect, `sink` the answers as they were registered. Later tests put
 * staged answers into the registry and look up text files below C:\Doc.
 */
#include "agreements_fixture.h"
#include "bl/agreements/agreements_path.h"
#include "bl/agreements/agreements_service.h"
#include "bl/security/secure_desktop.h"
#include "tuva/windows/token.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace licensing::agreements {
namespace {

using namespace bl::agreements;
using namespace huxwend_common;

// Each staged answer is a subkey named after the agreement's ID, with the values Accepted,
// ModificationTime and Version.
const std::u16string kStaging = u"HKLM\\Software\\NorvaneLab\\QMX21.26\\data\\Agreements";

struct RegisteredSink final : tuva::Implements<IAgreementFactRegisteredEvent> {
    result_t OnAgreementFactRegistered(const Fact& fact) override {
        heard.push_back(Text(fact));
        // Runs inside the service's call to the sink and after the fact is recorded, so a test can
        // check what holds at the moment of the event.
        if (then) then();
        return sOk;
    }
    Lines heard;
    std::function<void()> then;
};

struct ServiceTest : AgreementsFixture {
    // Hides the fixture's Start(). It isn't called by a constructor, because tests first change
    // `settings` or put in their own services.
    void Start() {
        AgreementsFixture::Start();
        service = Service<IAgreementsService>();
        tuva::Check(Service<IAgreementFactRegisteredEventSubscription>()->Subscribe(sink.get()));
    }
    // Writes the registry directly and so gets round the checks in ScheduleRegisterAgreement(). A
    // null `time` or `version` leaves that value out, which is how a test stages an incomplete
    // answer.
    void Stage(const char16_t* id, std::uint32_t accepted, const char16_t* time,
               const char16_t* version = nullptr) {
        const std::u16string key = kStaging + u"\\" + id;
        machine.registry().SetNumber(key, u"Accepted", accepted);
        if (time) machine.registry().SetText(key, u"ModificationTime", time);
        if (version) machine.registry().SetText(key, u"Version", version);
    }

    tuva::InterfacePtr<IAgreementsService> service;
    const tuva::InterfacePtr<RegisteredSink> sink = tuva::Make<RegisteredSink>();
};

// Eula's current version is "2" here. Accepting "1" gives an accepted fact, but the state stays
// eInvalidState until the current version is answered.
TEST_F(ServiceTest, RevokesOtherVersionsWhenAnAgreementIsAnswered) {
    Start();
    EXPECT_EQ(service->SetAgreementVersionAccepted("Eula", "1", true), sOk);
    Fact fact;
    EXPECT_EQ(service->GetAcceptedFact("Eula", fact), sOk);
    EXPECT_EQ(Text(fact), "+Eula(1)");
    EXPECT_EQ(service->GetAgreementState("Eula"), tuva::eInvalidState);

    EXPECT_EQ(service->SetAgreementAccepted("Eula", true), sOk);
    // The second answer names no version. It takes effect as "+Eula(2)" and revokes version 1,
    // while the registered event repeats the answer as given, "+Eula()". The revocation gets no
    // registered event of its own.
    EXPECT_THAT(Heard(), ElementsAre("+Eula(1)", "+Eula(2)", "-Eula(1)"));
    EXPECT_THAT(sink->heard, ElementsAre("+Eula(1)", "+Eula()"));
    EXPECT_EQ(service->GetAgreementState("Eula"), sOk);
    EXPECT_EQ(service->SetAgreementAccepted("Eula", false), sOk);
    EXPECT_EQ(service->GetAgreementState("Eula"), sFalse);
    EXPECT_EQ(service->IsAgreementAccepted("Eula"), sFalse);

    EXPECT_EQ(service->GetAgreementState("Old"), tuva::eNotFound);
    EXPECT_EQ(service->IsAgreementKnown("Old"), sFalse);
    EXPECT_EQ(service->IsAgreementKnown("ads"), sOk);
}

TEST_F(ServiceTest, SendsNoEventsWhenRegisteringAnAnswerFails) {
    Start();
    EXPECT_EQ(service->SetAgreementAccepted("Nonsense", true), tuva::eNotFound);
    EXPECT_EQ(service->SetAgreementVersionAccepted("Eula", "3", true), tuva::eInvalidArgument);
    // Makes saving fail for the whole batch: neither agreement may count as accepted, and neither
    // listener may hear of it.
    serializer->failure = tuva::eOutOfSpace;
    EXPECT_EQ(service->SetAgreementsAccepted({{"Eula", true}, {"Zeph", true}}), tuva::eOutOfSpace);
    EXPECT_EQ(service->IsAgreementAccepted("Zeph"), sFalse);
    EXPECT_EQ(Heard().size() + sink->heard.size(), 0);
}

TEST_F(ServiceTest, RequiresConfirmationToRevokeConsent) {
    struct Desktop final : tuva::Implements<secure_desktop::ISecureDesktopController> {
        result_t RequestSecureDesktop(secure_desktop_request_reason reason, secure_desktop_request_mode,
                                      const char16_t*, std::int32_t& answer) override {
            EXPECT_EQ(static_cast<int>(reason), 3);
            // Stores the verdict and then returns sOk, so a refusal reaches the service through
            // `answer` and not through a failed call.
            return answer = verdict, sOk;
        }
        std::int32_t verdict = 0;
    };
    const auto desktop = tuva::Make<Desktop>();
    Put<secure_desktop::ISecureDesktopController>(desktop);
    settings.agreements.push_back({"Marketing", "1"});
    Start();
    for (const char* id : {"Zeph", "Marketing"}) {
        desktop->verdict = 0;
        // The last answer for `id` in the batch is an acceptance, so nothing is revoked and the
        // call succeeds although the verdict is 0.
        EXPECT_EQ(service->SetAgreementsAccepted({{id, false}, {id, true}, {"Eula", true}}), sOk);
        // The denied revocation takes the whole batch with it, so Eula stays accepted. On its own,
        // Eula can be refused with the same verdict of 0, as the next call but one shows.
        EXPECT_EQ(service->SetAgreementsAccepted({{"Eula", false}, {id, false}}), tuva::eAccessDenied);
        EXPECT_EQ(service->IsAgreementAccepted("Eula"), sOk);
        EXPECT_EQ(service->SetAgreementsAccepted({{"Eula", false}}), sOk);
        desktop->verdict = 1;
        EXPECT_EQ(service->SetAgreementsAccepted({{id, false}}), sOk);
        EXPECT_EQ(service->IsAgreementAccepted(id), sFalse);
    }
}

TEST_F(ServiceTest, StoresACallersAnswersAsTheService) {
    Start();
    // The temporary scope reports the token that the thread was impersonating, if there was one,
    // and ends with the expression.
    const auto impersonating = [] { return bool(tuva::windows::RevertToSelfScope().caller()); };
    sink->then = [&] { EXPECT_FALSE(impersonating()); };
    tuva::windows::AccessToken caller;
    tuva::Check(tuva::windows::OpenEffectiveToken(caller));
    const tuva::windows::ImpersonationScope asCaller(caller);
    // The unknown ID decides the result, but the answer for Eula is still registered. Its single
    // event also proves that the check in the hook has run.
    EXPECT_EQ(service->SetAgreementsAccepted({{"Eula", true}, {"Nonsense", true}}), tuva::eNotFound);
    EXPECT_EQ(sink->heard.size(), 1);
    // The service has to give the thread its caller's identity back before it returns.
    EXPECT_TRUE(impersonating());
}

TEST_F(ServiceTest, StagesAnswersOnlyInTheKeyFromTheSetup) {
    Start();
    // Without the setup's key all three calls fail, and none of them may create it.
    EXPECT_TRUE(Failed(service->ScheduleRegisterAgreement({"Eula", {}, true})));
    EXPECT_TRUE(Failed(service->RegisterScheduledAgreements()));
    EXPECT_TRUE(Failed(service->ClearScheduledAgreements()));
    winapi::Registry& registry = machine.registry();
    EXPECT_FALSE(registry.Exists(kStaging));

    registry.Create(kStaging);
    // A backslash in the ID would name a key one level deeper.
    EXPECT_EQ(service->ScheduleRegisterAgreement({"a\\b"}), tuva::eInvalidArgument);
    EXPECT_EQ(service->ScheduleRegisterAgreement({"Eula", DateTime(120), true, "1"}), sOk);
    EXPECT_EQ(registry.GetNumber(kStaging + u"\\Eula", u"Accepted"), 1u);
    EXPECT_EQ(registry.GetText(kStaging + u"\\Eula", u"ModificationTime"), u"120");
    EXPECT_EQ(registry.GetText(kStaging + u"\\Eula", u"Version"), u"1");
    EXPECT_EQ(service->ScheduleRegisterAgreement({"Zeph"}), sOk);  // gets a time, so it is valid

    // Calls the service from inside its own event, so events have to be sent at a point where a
    // sink can call back.
    sink->then = [&] { EXPECT_EQ(service->IsAgreementKnown("Eula"), sOk); };
    // Registering leaves the staged answers in place, so the second pass sends the same two events
    // again. Clearing removes the answers but keeps the key, which is why the third pass succeeds
    // with nothing to do.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(service->RegisterScheduledAgreements(), sOk);
    EXPECT_EQ(service->ClearScheduledAgreements(), sOk);
    EXPECT_EQ(service->RegisterScheduledAgreements(), sOk);
    EXPECT_THAT(sink->heard, ElementsAre("+Eula(1)", "-Zeph()", "+Eula(1)", "-Zeph()"));
    EXPECT_THAT(registry.Children(kStaging), ElementsAre());
}

TEST_F(ServiceTest, RegistersOnlyCompleteStagedAnswers) {
    for (const char* id : {"A", "B", "C", "D", "E", "F"})
        settings.agreements.push_back({id, "1", "explicit"});
    Start();
    Answer("Eula", true, "1");
    // Any number but 0 accepts. With no version staged, the current version 2 is taken and the
    // earlier answer for version 1 is revoked.
    Stage(u"Eula", 2, u"5");
    // Complete, but not an explicit agreement, so it is passed over.
    Stage(u"ads", 1, u"5");
    Stage(u"A", 1, nullptr);
    Stage(u"B", 1, u"5 o'clock");
    Stage(u"C", 1, u"5", u"unknown");
    // Time 0 is passed over with a refusal (D) but registered with an acceptance (E).
    Stage(u"D", 0, u"0");
    Stage(u"E", 1, u"0");
    EXPECT_EQ(service->RegisterScheduledAgreements(), sOk);
    EXPECT_THAT(Answered(), ElementsAre("+E(1)", "+Eula(2)", "-Eula(1)"));

    Stage(u"F", 1, u"5");
    // A missing Version is fine, but one of the wrong type fails the call.
    machine.registry().SetNumber(kStaging + u"\\F", u"Version", 1);
    EXPECT_EQ(service->RegisterScheduledAgreements(), tuva::eBadCast);
    machine.registry().SetText(kStaging + u"\\F", u"Version", u"older");
    // Error 5 is "access denied". A version that can't be read must not be taken for a missing
    // one, or F would be accepted in its current version.
    machine.Fail("RegQueryValueExW", {.error = 5, .times = 100, .about = "Version"});
    EXPECT_EQ(service->RegisterScheduledAgreements(), tuva::eAccessDenied);
    EXPECT_EQ(service->IsAgreementAccepted("F"), sFalse);
}

TEST_F(ServiceTest, ReadsTheExplicitAgreementsOnce) {
    machine.registry().Create(kStaging);
    service = Service<IAgreementsService>();
    // This first call comes before the settings exist. Its outcome is kept: after Start() the call
    // succeeds, yet the staged Eula isn't registered.
    EXPECT_EQ(service->RegisterScheduledAgreements(), tuva::eNotFound);
    Start();
    Stage(u"Eula", 1, u"5");
    EXPECT_EQ(service->RegisterScheduledAgreements(), sOk);
    EXPECT_THAT(Answered(), ElementsAre());
}

TEST_F(ServiceTest, FindsTheTextOfAnAgreement) {
    settings.agreements[2].version = "A.b/ (c)";
    Start();
    // "myvesp" contains the product only as part of a word, "vesp-file" is a file, and
    // "fr\ads.txt" is a folder, so none of them may be found for "vesp".
    for (const char16_t* file :
         {u"myvesp\\de\\ads.txt", u"dov-VESP\\de\\ads.txt", u"dov-VESP\\de-CH\\ads.txt",
          u"dov-VESP\\de\\a_b___c__eula.txt", u"dov-VESP\\fr\\ads.txt\\inside", u"de\\ads.txt", u"secret.txt",
          u"vesp-file"})
        machine.files().Write(std::u16string(u"C:\\Doc\\") + file, "");
    const std::tuple<const char*, const char16_t*, const char16_t*, result_t, const char16_t*> cases[] = {
        {"Eula", u"de", u"vesp", sOk, u"\\dov-VESP\\de\\a_b___c__eula.txt"},
        {"Ads", u"de-CH", u"vesp", sOk, u"\\dov-VESP\\de-CH\\ads.txt"},
        {"ads", u"de-Latn-AT", u"vesp", sOk, u"\\dov-VESP\\de\\ads.txt"},
        {"ads", u"de", u"esp", sOk, u"\\de\\ads.txt"},
        {"ads", u"fr", u"vesp", tuva::eNotFound, u"\\dov-VESP"},
        {"secret", u"..", u"vesp", tuva::eNotFound, u"\\dov-VESP"},
        {"../../secret", u"de", u"vesp", tuva::eNotFound, u"\\dov-VESP"},
        {"de\\ads", u"", u"vesp", tuva::eNotFound, u"\\dov-VESP"},
        {"ads", u"myvesp/de", u"none", tuva::eNotFound, u""},
    };
    for (const auto& [id, language, product, result, expected] : cases) {
        tuva::string16_t path;
        EXPECT_EQ(Service<IAgreementsPath>()->FindAgreementPath(u"C:\\Doc", language, {id}, product, path),
                  result)
            << id;
        // The path is set on failure too: it then holds the product's folder, or C:\Doc itself if
        // no folder matches.
        EXPECT_EQ(std::u16string(path), std::u16string(u"C:\\Doc") + expected) << id;
    }
}

}  // namespace
}  // namespace licensing::agreements
