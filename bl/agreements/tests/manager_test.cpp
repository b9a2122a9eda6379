/*
 * Tests the manager, its history and the settings upgrader through the interfaces of the
 * registered package. ManagerTest lays the manager's storage open, so tests can prepare nodes,
 * inspect them and restart on the same data. HistoryTest replaces the transport with a fake that
 * notes each record sent and can fail or call back. SettingsStore does the same job for upgrades
 * by holding a single record in memory.
 */
#include "agreements_fixture.h"
#include "bl/agreements/feature_permission.h"
#include "persistent_data.h"
#include "tuva/host/json.h"
#include "tuva/host/statistics.h"
#include "tuva/host/upgrade.h"

namespace licensing::agreements {
namespace {

using Bytes = tuva::vector_t<std::uint8_t>;

struct ManagerTest : AgreementsFixture {
    // Serves both to create a node and to reach one that the manager has written.
    tuva::InterfacePtr<tuva::IStorage> Node(std::string_view name) {
        tuva::InterfacePtr<tuva::IStorage> node;
        tuva::Check(storage->AppendNode(name, node));
        return node;
    }
    ManagerTest() {
        tuva::Check(storages.Open(kAgreementsManagerClass, storage));
        // Every class gets the same storage, so the test and the manager see the same nodes.
        locator->SetStorage([root = storage](tuva::ClassId) { return root; });
    }
    // Frees the services while `storage` still exists, because PersistentData may save once more
    // in its destructor.
    ~ManagerTest() override { std::ignore = locator->FreeUnusedServices(); }

    // Declared before `storage`, so it is destroyed after it.
    host::PersistentStorages storages{u"C:\\Own", tracer};
    tuva::InterfacePtr<tuva::IPersistentStorage> storage;
};

TEST_F(ManagerTest, SortsAgreementsByIdWithAuxiliaryVersionsLast) {
    EXPECT_EQ(Manager()->RegisterAcceptanceFact({"Eula"}), tuva::eInvalidArgument);  // not initialized
    Start();
    Answer("Eula", true, "1");
    tuva::vector_t<AgreementDescription> agreements;
    EXPECT_EQ(Manager()->GetAgreements(agreements), sOk);
    EXPECT_EQ(agreements.size(), 3);
    EXPECT_EQ(Manager()->GetAuxiliaryAgreements(agreements), sOk);
    EXPECT_EQ(agreements.size(), 2);

    tuva::vector_t<bl::agreements::AgreementFact> facts;
    EXPECT_EQ(Service<IAgreementFactsProvider>()->GetAgreementFacts(facts), sOk);
    // Fills the same vector again. The five lines below show that the call replaces the old
    // contents instead of adding to them.
    EXPECT_EQ(Service<IUserAgreementsProvider>()->GetAllUserAgreements(facts), sOk);
    Lines lines;
    for (const auto& fact : facts) lines.push_back(Text(fact.T, fact.V, fact.A));
    // Capitals sort before small letters, so Zeph precedes ads. For Eula, the current version 2
    // comes before the auxiliary version 1.
    EXPECT_THAT(lines, ElementsAre("-Eula(2)", "+Eula(1)", "-Old(1)", "-Zeph(1)", "-ads(1)"));

    Fact fact;
    EXPECT_EQ(Manager()->GetAcceptanceFact("Eula", fact), sOk);
    EXPECT_EQ(Text(fact), "-Eula(2)");
    EXPECT_EQ(Manager()->GetAcceptanceFact(AgreementKey{"Eula", "1"}, fact), sOk);
    // With a key, an empty version doesn't stand for the current one.
    EXPECT_EQ(Manager()->GetAcceptanceFact(AgreementKey{"Eula", ""}, fact), tuva::eNotFound);
    // An ID alone finds only current agreements, and Old is just an auxiliary one. The failed
    // calls leave `fact` as it was, so it still holds Eula(1).
    EXPECT_EQ(Manager()->GetAcceptanceFact("Old", fact), tuva::eNotFound);
    EXPECT_EQ(Text(fact), "+Eula(1)");
    // Five ticks are less than a millisecond, so the time shows as the very start of 1601.
    EXPECT_THAT(Traces(),
                HasSubstr("] Agreement Eula(1) is accepted, modification date = 1601-01-01T00:00:00.000Z"));
}

TEST_F(ManagerTest, RegistersAllFactsOfABatchOrNone) {
    Start();
    // Each is unknown for its own reason: the case of the ID differs, an auxiliary agreement lacks
    // its version, or the version isn't in the settings. The valid answer for Zeph must fall with
    // them.
    for (const Fact& unknown : {Fact{"eula"}, Fact{"Old"}, Fact{"Eula", {}, true, "3"}})
        EXPECT_EQ(Manager()->RegisterAcceptanceFacts({{"Zeph", DateTime(5), true}, unknown}),
                  tuva::eInvalidArgument);
    EXPECT_THAT(
        Traces(),
        HasSubstr("agr_mgr\t\tlicensing::agreements::AgreementsManager::RegisterAcceptanceFactsImpl() "
                  "Unknown agreement: Eula(3): 0x80000046"));
    EXPECT_EQ(Manager()->RegisterAcceptanceFacts({}), sOk);
    std::uint32_t nodes = 0;
    EXPECT_EQ(storage->GetNodesCount(nodes), sOk);
    // None of the numbers can be negative, so a sum of 0 means no stored node, no answer and no
    // event, even after the empty batch.
    EXPECT_EQ(nodes + Answered().size() + Heard().size(), 0);

    EXPECT_EQ(
        Manager()->RegisterAcceptanceFacts(
            {{"Zeph", DateTime(5), true}, {"Old", DateTime(5), true, "1"}, {"Zeph", DateTime(6), false}}),
        sOk);
    // Both answers for Zeph are reported in their order, with the version as it was passed. Only
    // the last one counts after the restart, and there the version is filled in.
    EXPECT_THAT(Heard(), ElementsAre("+Zeph()", "+Old(1)", "-Zeph()"));
    Start();
    EXPECT_THAT(Answered(), ElementsAre("+Old(1)", "-Zeph(1)"));
    // Loading stored answers isn't a change, so nobody is told.
    EXPECT_THAT(Heard(), ElementsAre());
}

TEST_F(ManagerTest, StoresAnswersAndHistoryUnderFixedNames) {
    settings = {.agreements = {{"A", "1"}, {"B", "1"}, {"C", "1"}}};
    Start();
    EXPECT_EQ(Manager()->RegisterAcceptanceFacts({{"A", DateTime(5), true}, {"B", DateTime(5), false}}), sOk);
    tuva::any_struct_t info{AgreementsInfo()}, history{StatisticsHistory()};
    tuva::Check(serializer->real->Deserialize(info, Node("AgreementsInfo").get()));
    tuva::Check(serializer->real->Deserialize(history, Node("StatisticsHistory").get()));
    // The dots stand for braces and brackets. The states are 1 for A, 0 for the refused B and 2
    // for C, which has no answer.
    EXPECT_THAT(std::string(WriteObjectAsJson(*locator, info.view())),
                testing::MatchesRegex(
                    R"(."agreements":.."id":"A","version":"1","modificationTimestamp":.*,"accepted":1.*)"
                    R"("B".*"accepted":0.*"C".*"accepted":2...)"));
    EXPECT_THAT(
        std::string(WriteObjectAsJson(*locator, history.view())),
        testing::MatchesRegex(R"(."records":.."statistic":."acceptanceFacts":.*"sentCount":0,"addons":.*)"));
}

TEST_F(ManagerTest, TreatsInvalidStoredAnswersAsNoConsent) {
    // Eula(2) is stored as having no answer, Eula(1) lacks a time and Zeph lacks a version, so
    // none of them counts. The unknown state 7 of Old is taken as a refusal, and only ads is valid
    // consent.
    const AgreementsInfo info{{{"Eula", "2", DateTime(5), 2},
                               {"Eula", "1", DateTime(), 1},
                               {"Zeph", "", DateTime(5), 1},
                               {"Old", "1", DateTime(5), 7},
                               {"ads", "1", DateTime(5), 1}}};
    tuva::Check(serializer->real->Serialize({&info, &tuva::DescriptorOf<AgreementsInfo>()},
                                            Node("AgreementsInfo").get()));
    Start();
    EXPECT_THAT(Answered(), ElementsAre("-Old(1)", "+ads(1)"));
    serializer->failure = tuva::eInvalidType;  // reported after filling the record
    Start();
    // The stored record and the one filled by the serializer still contain consent to ads, but the
    // failed read must discard it.
    EXPECT_THAT(Answered(), ElementsAre());
}

TEST_F(ManagerTest, RevokesAgreementsMissingInNewSettings) {
    Start();
    Answer("Zeph", true);
    Answer("Eula", true);
    Heard();
    const AgreementsManagerSettings good = settings;
    // An alternative lists IDs first and then pairs of ID and version. Old has no current version,
    // New isn't in the settings, and Eula has no version 3.
    const AgreementAlternative unknown[] = {{{"Old"}}, {{}, {{"New", ""}}}, {{}, {{"Eula", "3"}}}};
    for (const auto& alternative : unknown) {
        settings.featureRules3 = {{1, {alternative}}};
        EXPECT_EQ(Reset(), tuva::eUnspecifiedError);
    }
    settings = {.auxiliaryAgreements = {{"Zeph", ""}}};
    EXPECT_EQ(Reset(), tuva::eUnspecifiedError);
    EXPECT_THAT(Traces(), HasSubstr("ApplySettings() tuva::Exception Empty version is not allowed"));
    // Refused settings change nothing: the answers given under the earlier ones remain.
    EXPECT_THAT(Answered(), ElementsAre("+Eula(2)", "+Zeph(1)"));

    settings = good;
    // The first entry is Zeph. The user accepted its version 1, which is now gone, so that consent
    // is revoked and reported. Version 2 has no answer yet and isn't listed.
    settings.agreements[0].version = "2";
    EXPECT_EQ(Reset(), sOk);
    EXPECT_THAT(Heard(), ElementsAre("-Zeph(1)"));
    EXPECT_THAT(Answered(), ElementsAre("+Eula(2)"));
}

TEST_F(ManagerTest, AllowsFeaturesByTheirRules) {
    // One alternative is enough, but all its agreements must be accepted. Feature 3 needs the
    // current Zeph or Eula(1), and feature 2 needs both Eula and Zeph. In feature 4, the pair
    // counts and the ID beside it doesn't; its empty version accepts any version of Eula.
    settings.featureRules = {
        {1, {{{"Eula"}}}},
        {2, {{{"Eula", "Zeph"}}}},
        {3, {{{"Zeph"}}, {{}, {{"Eula", "1"}}}}},
        {4, {{{"Nobody looks"}, {{"Eula", ""}}}}},
        {5, {}},
        {6, {{}}},
        {7, {}, 1},
    };
    // This empty rule doesn't open feature 1 while `featureRules` still asks for Eula.
    settings.featureRules4 = {{1, {}}};
    Start();
    const auto checker = Service<IFeatureAllowedChecker2>();
    const auto allowed = [&] {
        std::string all;
        for (std::uint32_t id = 1; id <= 8; ++id)
            if (checker->IsFeatureAllowed(id) == sOk) all += std::to_string(id);
        return all;
    };
    // Features 5 and 6 ask for no agreement. Feature 7 has a rule only for subid 1, and 8 has
    // none, so neither ever shows up here.
    EXPECT_EQ(allowed(), "56");
    Answer("Eula", true, "1");
    // Eula(1) satisfies the second alternative of 3 and the open version of 4, but not feature 1,
    // which needs the current version 2.
    EXPECT_EQ(allowed(), "3456");
    Answer("Eula", false, "1");
    Answer("Eula", true);
    // With Eula(2) instead of Eula(1), feature 1 opens and 3 closes, while 4 accepts either
    // version.
    EXPECT_EQ(allowed(), "1456");
    Answer("Zeph", true);
    EXPECT_EQ(allowed(), "123456");
    EXPECT_EQ(checker->IsFeatureAllowed(7, 1), sOk);
    EXPECT_THAT(Traces(), HasSubstr("Feature (id: 7 [0x00000007], subid: 1 [0x00000001]) is allowed"));

    settings.featureRules.clear();
    EXPECT_EQ(Reset(), sOk);
    Answer("Zeph", false);
    EXPECT_EQ(allowed(), "123456");  // without their rules, features keep their permission
    // Feature 1 still has its rule in `featureRules4`, but feature 2 has none left.
    EXPECT_EQ(checker->HasAgreementRequirement(1, 0), sOk);
    EXPECT_EQ(checker->HasAgreementRequirement(2, 0), sFalse);
}

// Plays the send checker, the source of system information and the stream sender in one object.
struct Transport final
    : tuva::Implements<tuva::IZephSendChecker, tuva::IStatisticInfoProvider, tuva::IStatisticsStreamSender> {
    result_t GetInfo(tuva::SerId id, Bytes& bytes) override {
        return bytes = {system}, id == tuva::SerId{0x9EED5951} ? sFalse : sOk;
    }
    result_t GetSender(std::u16string_view stream, IZephAdditionalInfoProvider* source,
                       tuva::InterfacePtr<tuva::IStatisticsStreamSender>& sender) override {
        EXPECT_EQ(stream, u"0x1413ab69");
        info = tuva::InterfacePtr(source);
        // With sFalse the call succeeds but leaves `sender` empty, which means that nothing is to
        // be sent now.
        if (wanted == sOk) sender = tuva::InterfacePtr(this);
        return wanted;
    }
    result_t Send(tuva::anydescrptr_t record) override {
        std::string line;
        for (const auto& fact :
             static_cast<const AgreementAcceptanceStatistic*>(record.object)->acceptanceFacts)
            line += Text(fact.agreementId, fact.version, fact.accepted);
        // One line per record, with its facts joined, as in "+A(1)-B(1)".
        sent.push_back(line);
        // Lets a test call the manager in the middle of a send.
        if (meanwhile) meanwhile();
        return result;
    }
    std::uint8_t system = 1;
    result_t wanted = sOk, result = sOk;
    tuva::InterfacePtr<IZephAdditionalInfoProvider> info;
    Lines sent;
    std::function<void()> meanwhile;
};

struct HistoryTest : AgreementsFixture {
    HistoryTest() { settings = {.agreements = {{"A", "1"}, {"B", "1"}}, .statisticsSendLimit = 2}; }
    // Lets go of the source kept by GetSender before the fixture's services are destroyed.
    ~HistoryTest() override { transport->info.reset(); }
    result_t Run() { return Service<IAgreementsStatisticsSender>()->SendAgreementsStatistics(); }
    Lines Sent() {
        // Holds for a failing transport too: the manager reports sOk even if Send returned an
        // error.
        EXPECT_EQ(Run(), sOk);
        return std::exchange(transport->sent, {});
    }
    const tuva::InterfacePtr<Transport> transport = tuva::Make<Transport>();
};

TEST_F(HistoryTest, KeepsRecordsUntilTheyWereSentOftenEnough) {
    Start();
    EXPECT_EQ(Run(), sOk);  // an empty history needs no transport
    Answer("A", true);
    Answer("B", true);
    EXPECT_EQ(Run(), tuva::eInterfaceNotSupported);
    Put<tuva::IZephSendChecker>(transport);
    transport->wanted = sFalse;
    EXPECT_THAT(Sent(), ElementsAre());
    transport->wanted = sOk;
    transport->result = tuva::eNetworkError;
    transport->meanwhile = [&] { EXPECT_EQ(Answered().size(), 2); };
    // Neither the refusal above nor this network error counts towards the limit of 2, so both
    // records stay.
    EXPECT_EQ(Sent().size(), 2);

    transport->result = sFalse;
    // The first send that counts, as sFalse is a success code. Each record holds the state of all
    // agreements after one answer, so B shows as not accepted in the first.
    EXPECT_THAT(Sent(), ElementsAre("+A(1)-B(1)", "+A(1)+B(1)"));
    // No IStatisticInfoProvider is registered here, so the records have no system information to
    // offer.
    EXPECT_EQ(transport->info, nullptr);
    // Its check expects two answers, but only A remains after the next lines.
    transport->meanwhile = nullptr;
    settings.agreements.pop_back();
    Start();
    // The second send that counts, so the count of the first has survived the restart. B is left
    // out because the settings no longer contain it. Both records have now reached the limit and
    // are gone in the next run.
    EXPECT_THAT(Sent(), ElementsAre("+A(1)", "+A(1)"));
    EXPECT_THAT(Sent(), ElementsAre());
}

TEST_F(HistoryTest, DropsUnsentRecordsWhenTheLimitIsZero) {
    settings.statisticsSendLimit = 0;
    Put<tuva::IZephSendChecker>(transport);
    Start();
    Answer("A", true);
    // With a limit of 0, a record has been sent often enough from the start. This run drops it
    // although there is no sender, so the next one finds nothing.
    transport->wanted = sFalse;
    Sent();
    transport->wanted = sOk;
    EXPECT_THAT(Sent(), ElementsAre());
}

TEST_F(HistoryTest, SendsSystemInformationFromTheTimeOfTheAnswer) {
    Put<tuva::IZephSendChecker>(transport);
    Put<tuva::IStatisticInfoProvider>(transport);
    Start();
    Answer("A", true);
    // Changes the system after the answer, so 1 marks information saved with the answer and 2
    // marks information fetched later.
    transport->system = 2;
    Sent();
    // The last ID is the one for which GetInfo returns sFalse, and only its value is the later
    // one.
    for (const auto [id, expected] : {std::pair(0xBD8F6221u, 1), {0x0490077B, 1}, {0x9EED5951, 2}}) {
        Bytes bytes;
        EXPECT_TRUE(Succeeded(transport->info->GetAdditionalInfo(tuva::SerId{id}, bytes)));
        EXPECT_THAT(bytes, ElementsAre(expected));
    }
}

// Holds a single record, for the name "AgreementsManager". The upgrade uses only the two methods
// that work by name; the mocked ones just complete the interface.
struct SettingsStore : tuva::Implements<tuva::ISettingsStore> {
    MOCK_METHOD(result_t, GetServiceSettings, (tuva::ClassId, tuva::any_struct_t&), (override));
    MOCK_METHOD(result_t, SetServiceSettings, (tuva::ClassId, tuva::anydescrptr_t), (override));
    MOCK_METHOD(result_t, GetServiceNames, (tuva::vector_t<tuva::string16_t>&), (override));
    result_t GetServiceSettingsByName(std::u16string_view name, tuva::any_struct_t& out) override {
        // An empty `held` counts as missing settings.
        return name == u"AgreementsManager" && held ? (out = held, sOk) : tuva::eNotFound;
    }
    result_t SetServiceSettingsByName(std::u16string_view name, tuva::anydescrptr_t record) override {
        return name == u"AgreementsManager" && !full ? (held = tuva::any_struct_t(record), sOk)
                                                     : tuva::eOutOfSpace;
    }
    tuva::any_struct_t held;
    bool full = false;
};

TEST_F(ManagerTest, CopiesTheNewSettingsDuringAnUpgrade) {
    const auto source = tuva::Make<SettingsStore>(), target = tuva::Make<SettingsStore>();
    const auto upgrade = [&] {
        return tuva::Get<tuva::ISettingsUpgrader>(*locator, 0x98010B85)
            ->Upgrade(nullptr, nullptr, source.get(), target.get());
    };
    // The source is still empty. This failure and that of the full target below must reach the
    // caller unchanged.
    EXPECT_EQ(upgrade(), tuva::eNotFound);
    EXPECT_THAT(Traces(), HasSubstr("Failed to get settings for AgreementsManager (0x8000004c (Not found))"));
    source->held = tuva::any_struct_t(settings);
    target->full = true;
    EXPECT_EQ(upgrade(), tuva::eOutOfSpace);
    target->full = false;
    EXPECT_EQ(upgrade(), sOk);
    EXPECT_TRUE(Equal(target->held.view(), source->held.view()));
}

}  // namespace
}  // namespace licensing::agreements
