/*
 * Tests signing in to the portal through the whole product, mostly by its text commands, on a
 * simulated machine with its own files, registry and clock. A test may write portal.json, which
 * has to happen before Start because the setup is read there. It then runs commands and compares
 * what they print, and Restart separates what is stored from what was only in memory. Several
 * tests end by checking that no password has reached the traces.
 */
#include "bl/portal/automatic_registration.h"
#include "bl/portal/tolk.h"
#include "bl/statistics/additional_info.h"
#include "host/process/installation.h"
#include "testing/product/product_test.h"
#include "tuva/host/serialization.h"
#include "tuva/windows/remove.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace host {
namespace {

using namespace product_platform;
using namespace testing;

// In upper case and without braces, because it is compared with the output of FormatGuid and of
// the portal command.
constexpr char kAnn[] = "6F1D2C3B-8A47-4E59-9B60-71C2D3E4F5A6";
constexpr char16_t kRegistration[] = u"C:\\ProgramData\\NorvaneLab\\Tolk\\tolk_agent.bin";
constexpr char kSignedOut[] = "Client:  not signed in\nAccount: none\nPortal:  not offered\n";
const std::string kSignedIn =
    "Client:  connected\nAccount: ann (" + std::string(kAnn) + ")\nPortal:  connected\n";

struct PortalTest : ProductTest {
    void WriteSetup(std::string_view json) {
        machine.files().MakeFolder(kDataFolder);
        machine.files().Write(PathIn(kDataFolder, u"portal.json"), json);
    }
    std::string Shown() {  // without the device, which differs on each machine
        const std::string all = Run("portal");
        // If the output has no "Device:", find returns npos and the whole text is kept, so an
        // unexpected error message stays visible in the failed comparison.
        return all.substr(0, all.find("Device:"));
    }
    // A failed ASSERT_EQ leaves just this function, and the test goes on with its next line.
    void SignIn() { ASSERT_EQ(Run("portal login ann open-sesame"), "The product is signed in as ann.\n"); }

    // Counts how many of the two agreements for signing in are accepted.
    int Accepted() {
        const std::string list = Run("agreements");
        const auto has = [&](const char* line) { return Value(list, ContainsRegex(line)); };
        // The space after the name keeps the first pattern from matching the MyNorvaneFeatures
        // line. Each match adds 1, so the result is 0, 1 or 2.
        return has("MyNorvane +[0-9.]+ +accepted") + has("MyNorvaneFeatures +[0-9.]+ +accepted");
    }

    // Stores credentials as a downloader does.
    const std::u16string dataKey = PathIn(PathIn(u"HKLM", kProductKey), u"data");
    void Preinstall(std::u16string_view secret) {
        // The array ends with a null character, which the -1 leaves out: 37 characters become the
        // 36 of the GUID.
        machine.registry().SetText(dataKey, u"UserId", std::u16string(kAnn, std::end(kAnn) - 1));
        machine.registry().SetText(dataKey, u"OneTimeRegistrationSharedSecret", secret);
    }
    // Returns what is printed while the product settles: nothing after a success, or the balloon
    // that reports a refusal. The call itself has to succeed in both cases.
    std::string RegisterPreinstalled() {
        EXPECT_EQ(Get<ITolkPreinstalledCredentialsRegistration>()->RegisterWithPreinstalledCredentials(),
                  tuva::sOk);
        return Settle();
    }
};

TEST_F(PortalTest, StaysSignedInUntilSignOut) {
    Start();
    EXPECT_EQ(Shown(), kSignedOut);
    SignIn();
    EXPECT_EQ(Shown(), kSignedIn);
    EXPECT_EQ(Accepted(), 2);
    tuva::string16_t login;
    EXPECT_EQ(Get<IMyAccountInfoProvider>()->GetMyAccountLogin(login), tuva::sOk);
    EXPECT_EQ(login, u"ann");
    EXPECT_EQ(Run("portal offline"), "The portal is unavailable.\n");
    EXPECT_THAT(Shown(), HasSubstr("Account: unknown while disconnected\n"));
    // Signing out needs the portal. The refused attempt must change nothing, so the full signed-in
    // output is back as soon as the portal is.
    EXPECT_EQ(Run("portal logout"), "portal: the product isn't connected to the portal\n");
    EXPECT_EQ(Run("portal online"), "The portal is available again.\n");
    EXPECT_EQ(Shown(), kSignedIn);

    Restart();
    EXPECT_EQ(Shown(), kSignedIn);
    EXPECT_EQ(Accepted(), 2);
    EXPECT_EQ(Run("portal logout"), "The product is signed out.\n");
    EXPECT_EQ(Accepted(), 0);
    Restart();
    EXPECT_EQ(Shown(), kSignedOut);
    EXPECT_THAT(Traces(), Not(HasSubstr("sesame")));
}

TEST_F(PortalTest, SignsOutWhenTheAgreementIsRevoked) {
    Start();
    SignIn();
    Run("portal offline");
    // Revoking one of the two agreements leaves neither accepted. The account is checked once the
    // portal is back, and again after a restart, so that a stored registration can't bring it
    // back.
    EXPECT_EQ(Run("agreements revoke MyNorvane"), "MyNorvane is revoked.\n");
    EXPECT_EQ(Accepted(), 0);
    Run("portal online");
    EXPECT_EQ(Shown(), kSignedOut);
    Restart();
    EXPECT_EQ(Shown(), kSignedOut);
}

TEST_F(PortalTest, ProvidesTheUserIdToTheReputationNetwork) {
    using bl::statistics::DwelUserId;
    Start();
    const auto provider = Get<IZephAdditionalInfoProvider>();
    tuva::vector_t<std::uint8_t> bytes;
    // There is no user ID to provide before the first sign-in, and the provider reports this as a
    // failure rather than as empty data.
    EXPECT_TRUE(Failed(provider->GetAdditionalInfo(DwelUserId::kSerId, bytes)));
    SignIn();
    ASSERT_EQ(provider->GetAdditionalInfo(DwelUserId::kSerId, bytes), tuva::sOk);
    DwelUserId id;
    tuva::Check(Get<tuva::IBinarySerializer>()->Deserialize(&id, tuva::DescriptorOf<DwelUserId>(),
                                                            bytes.data(), bytes.size()));
    EXPECT_EQ(tuva::FormatGuid(id.userId), kAnn);
}

TEST_F(PortalTest, ExplainsEachFailedSignIn) {
    WriteSetup(R"({"accounts": [
        {"login": "ann", "password": "open-sesame", "userId": "00000000-0000-0000-0000-000000000001"},
        {"login": "bob", "password": "sesame-b", "userId": "00000000-0000-0000-0000-000000000002",
         "demandsCaptcha": true},
        {"login": "cat", "password": "sesame-c", "userId": "00000000-0000-0000-0000-000000000003",
         "demandsSecretCode": true}],
        "nextRegistration": -2147483549})");
    Start();
    EXPECT_EQ(Run("portal login ann sesame"), "portal: the login or the password is wrong\n");
    EXPECT_EQ(Accepted(), 2) << "signing in accepts them before the portal answers";
    // An unknown login gets the same answer as a wrong password, so the message doesn't tell which
    // logins exist.
    EXPECT_EQ(Run("portal login eve sesame"), "portal: the login or the password is wrong\n");
    EXPECT_EQ(Run("portal login bob sesame-b"), "portal: the portal requires a captcha\n");
    EXPECT_EQ(Run("portal login cat sesame-c"), "portal: the portal requires a secret code\n");
    // The password is right here, so the failure comes from nextRegistration. It applies once: the
    // four refusals above haven't used it up, and SignIn below succeeds with the same password.
    EXPECT_THAT(Run("portal login ann open-sesame"), StartsWith("portal: "));
    EXPECT_EQ(Shown(), kSignedOut);
    SignIn();
    EXPECT_EQ(Run("portal login ann open-sesame"), "portal: the product is already signed in\n");
    EXPECT_THAT(Traces(), Not(HasSubstr("sesame")));
}

TEST_F(PortalTest, FailsToStartWithAnInvalidSetup) {
    // The first text is cut off in the middle, the second is complete but has a user ID that isn't
    // a GUID. Both contain a password, which the error must not carry into the traces.
    const std::pair<const char*, const char*> kCases[] = {
        {R"({"accounts": [{"password": "sesame")", "portal.json can't be read"},
        {R"({"accounts": [{"login": "bob", "password": "sesame", "userId": "7"}]})", "bob needs a GUID"},
    };
    for (const auto& [json, problem] : kCases) {
        WriteSetup(json);
        EXPECT_THAT([&] { Start(); }, ThrowsMessage<std::runtime_error>(HasSubstr(problem)));
        Stop();
    }
    EXPECT_THAT(Traces(), Not(HasSubstr("sesame")));
}

TEST_F(PortalTest, PausesWhileTheMachineSleeps) {
    Start();
    Run("events on");
    EXPECT_THAT(Run("suspend"), HasSubstr("Portal client: paused.\n"));
    // A sign-in during the pause is neither refused nor lost: its result appears in the output of
    // "wake".
    EXPECT_EQ(Run("portal login ann open-sesame"), "The product is waiting for the portal.\n");
    EXPECT_THAT(Run("wake"), AllOf(HasSubstr("Portal client: resumed.\n"), HasSubstr("signed in as ann.\n")));
}

TEST_F(PortalTest, TimesOutASignInByTheMachinesClock) {
    // The portal answers after 3,600,000 ms, which is one hour. The product gives up within the
    // first five minutes, and the two hours that follow let the late answer arrive, which must not
    // sign the product in.
    WriteSetup(R"({"registerMs": 3600000})");
    Start();
    EXPECT_EQ(Run("portal login ann open-sesame"), "The product is waiting for the portal.\n");
    EXPECT_EQ(Shown(), "Client:  signing in\nAccount: none\nPortal:  not offered\n");
    EXPECT_EQ(Run("portal logout"), "portal: another sign-in or sign-out is in progress\n");
    EXPECT_THAT(Run("clock +5m"), HasSubstr("portal: the portal didn't respond in time\n"));
    Run("clock +2h");
    EXPECT_EQ(Shown(), kSignedOut);
    // Unlike after a wrong password, where both agreements stay accepted.
    EXPECT_EQ(Accepted(), 0);

    EXPECT_EQ(Run("portal login ann open-sesame"), "The product is waiting for the portal.\n");
    // A sign-in that is still waiting isn't resumed after a restart.
    Restart();
    EXPECT_EQ(Shown(), kSignedOut);
}

TEST_F(PortalTest, RevokesAgreementsAfterAnInterruptedSignOut) {
    // The portal needs a minute to answer a sign-out, and the clock isn't advanced, so the restart
    // below interrupts it. The agreements stay accepted until then.
    WriteSetup(R"({"unregisterMs": 60000})");
    Start();
    SignIn();
    EXPECT_EQ(Run("portal logout"), "The product is waiting for the portal.\n");
    EXPECT_EQ(Accepted(), 2);
    Restart();
    EXPECT_EQ(Shown(), kSignedOut);
    EXPECT_EQ(Accepted(), 0);
    // The revocation left over from the interrupted sign-out must happen once. If it were repeated
    // at each start, this agreement would be gone after the second restart.
    Run("agreements accept MyNorvane");
    Restart();
    EXPECT_EQ(Accepted(), 1);
}

TEST_F(PortalTest, RegistersOnceWithPreinstalledCredentials) {
    WriteSetup(R"({"oneTimePasswords": [{"userId": ")" + std::string(kAnn) + R"(", "password": "s3cret"}]})");
    Preinstall(u"s3cret");
    Start();
    EXPECT_EQ(Shown(), kSignedOut);  // not automatic, because the portal has an agreement
    EXPECT_EQ(RegisterPreinstalled(), "");
    EXPECT_EQ(Shown(), kSignedIn);
    EXPECT_TRUE(Get<IAutomaticRegistrationIdle>()->IsIdle());
    // Credentials are erased from the registry once they are used.
    EXPECT_EQ(machine.registry().GetText(dataKey, u"UserId"), u"");
    EXPECT_EQ(machine.registry().GetText(dataKey, u"OneTimeRegistrationSharedSecret"), u"");

    Run("portal logout");
    Stop();
    // The same secret again: the portal took it once and now refuses it, so the product stays
    // signed out.
    Preinstall(u"s3cret");
    Start();
    EXPECT_EQ(
        RegisterPreinstalled(),
        "Balloon 0x3006b \"TolkConnectionFailureToastTag\" (the portal doesn't accept these credentials) "
        "pops up.\n");
    EXPECT_EQ(Shown(), kSignedOut);
    EXPECT_THAT(Traces(), Not(HasSubstr("s3cret")));
}

TEST_F(PortalTest, IgnoresADamagedRegistration) {
    Start();
    SignIn();
    Stop();
    // One added space is enough for the file to count as damaged. The product starts anyway,
    // signed out, and can sign in again.
    machine.files().Write(kRegistration, machine.files().Read(kRegistration) + " ");
    EXPECT_THAT(Start(), HasSubstr("tolk_agent.bin.damaged"));
    EXPECT_EQ(Shown(), kSignedOut);
    SignIn();
}

TEST_F(PortalTest, KeepsTheStatusWhenTheDiskFails) {
    Start();
    // A folder in the place of the file makes storing the registration fail, although the portal
    // accepts the login. The product must then not appear signed in.
    machine.files().MakeFolder(kRegistration);
    EXPECT_THAT(Run("portal login ann open-sesame"), StartsWith("portal: "));
    EXPECT_EQ(Shown(), kSignedOut);

    // An unreadable file doesn't count as missing.
    Restart();
    EXPECT_THAT(Run("portal"), StartsWith("portal: the portal client can't be started"));
    // No restart follows, so the client has to try to start again at the next command.
    tuva::Check(tuva::filesystem::RemoveAll(kRegistration));
    SignIn();

    // Windows error 5 is "access denied". While the stored registration can't be deleted, the
    // product stays signed in, rather than signing out now and returning signed in after a
    // restart.
    machine.Fail("DeleteFileW", {.error = 5});
    EXPECT_EQ(Run("portal logout"), "portal: Access denied\n");
    EXPECT_EQ(Shown(), kSignedIn);
}

}  // namespace
}  // namespace host
