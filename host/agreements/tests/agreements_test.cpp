#include <filesystem>

#include "bl/agreements/acceptance_statistic.h"
#include "bl/agreements/agreements_path.h"
#include "bl/agreements/agreements_service.h"
#include "bl/agreements/feature_permission.h"
#include "bl/agreements/manager_settings.h"
#include "bl/agreements/statistic_send_task.h"
#include "host/flags/flag_table.h"
#include "host/process/installation.h"
#include "testing/product/product_test.h"
#include "tuva/host/statistics.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace host {
namespace {

using namespace bl::agreements;
using namespace licensing::agreements;
using testing::ContainsRegex;
using testing::Not;

constexpr char kAccepted[] = "The license agreement is accepted.\n";
constexpr char kNotAccepted[] = "The license agreement isn't accepted.\n";
const std::u16string kStaging = PathIn(PathIn(u"HKLM", kProductKey), u"data\\Agreements");
const std::u16string kStore = PathIn(kDataFolder, u"Storage\\363cdee0.dat");

struct AgreementsTest : ProductTest {
    void RevokeEulaAndStop() {
        Start();
        EXPECT_EQ(Run("eula revoke"), kNotAccepted);
        Stop();
    }
    std::string EulaAfterStart() { return Start(), Run("eula"); }
    std::string SentAfterRestart() { return Restart(), Run("clock +1s"), Run("statistics"); }
};

TEST_F(AgreementsTest, AcceptsOnlyTheLicenseAgreementDuringSetup) {
    Start();
    const std::string list = Run("agreements");
    EXPECT_EQ(std::ranges::count(list, '\n'), 13);
    EXPECT_THAT(list,
                ContainsRegex(R"(Eula +2026.1  accepted [0-9: -]+ UTC  C:.*\\vesp\\en\\2026_1_eula.txt)"));
    EXPECT_EQ(list.find(" accepted"), list.rfind(" accepted"));
    EXPECT_THAT(list, ContainsRegex(R"(Marketing +2026.1  unanswered  C:.*\\en\\2026_1_marketing.txt)"));
    EXPECT_THAT(machine.registry().Children(kStaging), testing::IsEmpty());

    Run("locale de");
    EXPECT_THAT(Run("agreements"), HasSubstr(R"(\de\2026_1_eula.txt)"));
    tuva::string16_t path;
    EXPECT_EQ(Get<IAgreementsPathProvider>()->GetPath({AgreementFilter::LastAccepted, "Eula"}, path),
              tuva::sOk);
    EXPECT_THAT(machine.files().Read(path), HasSubstr("Lizenzvertrag"));

    tuva::vector_t<std::uint8_t> record;
    EXPECT_EQ(Get<tuva::IStatisticInfoProvider>()->GetInfo(AgreementAcceptanceStatistic::kSerId, record),
              tuva::sOk);
}

TEST_F(AgreementsTest, HoldsBalloonsWhileTheLicenseAgreementIsRevoked) {
    RevokeEulaAndStop();
    EXPECT_EQ(EulaAfterStart(), kNotAccepted);
    EXPECT_THAT(Run("agreements"), ContainsRegex("Eula +2026.1  revoked "));
    EXPECT_THAT(Run("balloon hello"), Not(HasSubstr("hello")));
    EXPECT_THAT(Run("eula accept"), HasSubstr("hello"));
}

TEST_F(AgreementsTest, SendsAnAnswerOnceAfterTheNextStart) {
    Start();
    Run("clock +1s");
    const std::string first = Run("statistics");  // contains the answers from setup
    EXPECT_EQ(Run("agreements accept Marketing"), "Marketing is accepted.\n");
    const std::string sent = SentAfterRestart();
    EXPECT_THAT(sent.substr(first.size()), testing::StartsWith("0x1413ab69 {"));
    EXPECT_THAT(sent, HasSubstr(R"("agreementId":"Marketing","version":"2026.1","accepted":true)"));
    EXPECT_EQ(SentAfterRestart(), sent);

    EXPECT_EQ(Run("agreements accept Nonsense"), "agreements: unknown agreement \"Nonsense\"\n");
    host().Get<FlagTable>().Set("lic.agr.DoNotCollectAcceptanceFactsChanges", "1");
    Restart();
    EXPECT_EQ(Run("agreements revoke Marketing"), "Marketing is revoked.\n");
    EXPECT_EQ(SentAfterRestart(), sent);
}

TEST_F(AgreementsTest, AppliesDefaultRulesAndChangedSettings) {
    Start();
    const auto allowed = [&](std::uint32_t id) {
        return Get<IFeatureAllowedChecker>()->IsFeatureAllowed(id) == tuva::sOk;
    };
    EXPECT_TRUE(allowed(0x440393A6));
    Run("agreements accept Zeph");
    EXPECT_FALSE(allowed(0xA40F6B9E) || allowed(0xE609045D) || allowed(0x4449545B));
    Run("agreements accept Marketing");
    EXPECT_TRUE(allowed(0xA40F6B9E) && allowed(0xE609045D) && allowed(0x4449545B));

    tuva::any_struct_t settings;
    tuva::Check(host().services->GetServiceSettings(u"AgreementsManager", settings));
    Cast<AgreementsManagerSettings>(settings).agreements.front().version = "2027.1";
    tuva::Check(host().services->SetServiceSettings(u"AgreementsManager", settings));
    EXPECT_FALSE(allowed(0x440393A6));
    Restart();
    EXPECT_THAT(Run("agreements"), ContainsRegex("Eula +2027.1  unanswered"));
}

TEST_F(AgreementsTest, TreatsADamagedOrMissingStoreAsNoConsent) {
    RevokeEulaAndStop();
    machine.files().Write(kStore, "damaged");
    EXPECT_EQ(EulaAfterStart(), kNotAccepted);
    EXPECT_EQ(Run("eula accept"), kAccepted);
    Stop();
    ASSERT_TRUE(std::filesystem::remove(machine.files().NativePath(kStore)));
    EXPECT_EQ(EulaAfterStart(), kNotAccepted);
}

TEST_F(AgreementsTest, TreatsAMissingRegistryKeyAsNoConsent) {
    RevokeEulaAndStop();
    machine.registry().Delete(kStaging);
    EXPECT_EQ(EulaAfterStart(), kNotAccepted);
    EXPECT_TRUE(machine.registry().Exists(kStaging));

    Stop();
    machine.registry().Delete(kStaging);
    std::filesystem::remove_all(machine.files().NativePath(kProductFolder));
    EXPECT_EQ(EulaAfterStart(), kNotAccepted);
}

TEST_F(AgreementsTest, IgnoresAStagedAcceptanceOlderThanTheRevocation) {
    machine.Fail("RegDeleteKeyW", {.error = 5, .about = "Eula"});
    RevokeEulaAndStop();
    ASSERT_TRUE(machine.registry().Exists(PathIn(kStaging, u"Eula")));
    EXPECT_EQ(EulaAfterStart(), kNotAccepted);

    Run("clock +1s");
    EXPECT_EQ(Get<IAgreementsService>()->ScheduleRegisterAgreement({"Eula", {}, true}), tuva::sOk);
    Stop();
    EXPECT_EQ(EulaAfterStart(), kAccepted);
}

TEST_F(AgreementsTest, CompletesStagingAfterAnInterruptedSetup) {
    machine.registry().Create(PathIn(kStaging, u"Eula"));
    EXPECT_EQ(EulaAfterStart(), kAccepted);
}

TEST_F(AgreementsTest, KeepsAStagedAnswerThatCannotBeRegistered) {
    machine.registry().SetText(PathIn(kStaging, u"Eula"), u"Accepted", u"yes");
    EXPECT_EQ(EulaAfterStart(), kNotAccepted);
    EXPECT_TRUE(machine.registry().Exists(PathIn(kStaging, u"Eula")));
}

TEST_F(AgreementsTest, SavesAnAnswerBeforeTheCallReturns) {
    Start();
    Run("eula revoke");
    const std::string atTheKill = machine.files().Read(kStore);
    Run("eula accept");
    Stop();
    machine.files().Write(kStore, atTheKill);
    Start();
    EXPECT_THAT(Run("agreements"), ContainsRegex("Eula +2026.1  revoked "));
}

TEST_F(AgreementsTest, SavesARevocationAtTheStopWhenFlushingFailed) {
    Start();
    machine.Fail("MoveFileExW", {.error = 112, .times = 2, .about = "363cdee0"});
    EXPECT_THAT(Run("eula revoke"), HasSubstr("this change can't be saved: Out of space"));
    EXPECT_THAT(Traces(), HasSubstr("SaveAgreementsInfo. Flush failed"));
    EXPECT_EQ(Run("eula"), kNotAccepted);
    Stop();
    EXPECT_EQ(EulaAfterStart(), kNotAccepted);
}

TEST_F(AgreementsTest, DistinguishesDeniedStorageAccessFromRefusedPrompts) {
    Start();
    for (const char* command : {"agreements accept Zeph", "agreements revoke Zeph"}) {
        machine.Fail("MoveFileExW", {.error = 5, .times = 2, .about = "363cdee0"});
        EXPECT_THAT(Run(command), HasSubstr("this change can't be saved: Access denied")) << command;
    }
    Run("agreements accept Zeph");
    Run("password set anna secret");
    EXPECT_THAT(Run("agreements revoke Zeph"), HasSubstr("Prompt: "));
    EXPECT_THAT(Run("refuse"), HasSubstr("the change wasn't confirmed"));
}

TEST_F(AgreementsTest, TracesAMissingStatisticsTask) {
    host().locator->SetInitializer(tuva::ClassId{0xD02D11A3},
                                   [](auto&) { return tuva::eInterfaceNotSupported; });
    Start();
    EXPECT_THAT(Traces(), HasSubstr("The statistics task did not start: 0x8000006b"));
}

TEST_F(AgreementsTest, StartsTheStatisticsTaskAfterTheLogicsAndStopsItBeforeThem) {
    struct Task : tuva::Implements<IStatisticSendTask> {
        MOCK_METHOD(tuva::result_t, Start, (tuva::IObject*, ITaskCompletion*), (override));
        MOCK_METHOD(tuva::result_t, Stop, (), (override));
    };
    const auto task = tuva::Make<Task>();
    host().locator->Add<IStatisticSendTask>(task);

    std::size_t logics = 0;
    EXPECT_CALL(*task, Start(nullptr, nullptr)).WillOnce([&] {
        logics = host().CountLogics();
        return tuva::eUnexpected;
    });
    EXPECT_EQ(Start(), "");
    EXPECT_GT(logics, 0);
    EXPECT_THAT(Traces(), HasSubstr("The statistics task did not start"));

    EXPECT_CALL(*task, Stop()).WillOnce([&] {
        EXPECT_GE(host().CountLogics(), logics);
        return tuva::sOk;
    });
    Stop();
}

}  // namespace
}  // namespace host
