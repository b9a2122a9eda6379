/*
 * Checks that an accepted agreement outlives a refresh of Windows, which leaves the earlier files
 * in the Windows.old folder. One simulated machine saves the answer to a file; a second one finds
 * a copy in that folder at its first start and restores the answer. Revoking it must then hold
 * through a reboot and an upgrade.
 */
#include "bl/agreements/agreements_service.h"
#include "host/process/installation.h"
#include "testing/product/product_test.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using bl::agreements::IAgreementsService;

const std::u16string kFile = PathIn(kDataFolder, u"last_settings.xml");

// A separate machine. Only one can exist at a time.
struct Computer : ProductTest {
    // GoogleTest leaves this function abstract, so without a body the fixture couldn't be created
    // as a plain object.
    void TestBody() override {}
    // Stops the product while the base, with its simulated machine, still exists.
    ~Computer() override { Stop(); }

    void AnswerZeph(bool accepted) {
        EXPECT_EQ(Get<IAgreementsService>()->SetAgreementAccepted("Zeph", accepted), tuva::sOk);
    }
    bool IsZephAccepted() { return Get<IAgreementsService>()->IsAgreementAccepted("Zeph") == tuva::sOk; }
    void Reboot() {
        Run("clock +1m");
        Stop();
        machine.Reboot();
        machine.accounts().LogOn(u"User", 1);
        Start();
    }

    using ProductTest::machine, ProductTest::Restart, ProductTest::Run, ProductTest::Start,
        ProductTest::Traces;
};

TEST(RefreshedMachineTest, RestoresTheAcceptedAgreementUntilItIsRevoked) {
    std::string saved;
    {
        Computer before;
        before.Start();
        before.Restart();  // this run requests no restore, but must still save the answer
        before.AnswerZeph(true);
        saved = before.machine.files().Read(kFile);
    }
    Computer refreshed;
    // substr(2) drops the drive, so C:\ProgramData\... becomes C:\Windows.old\ProgramData\... The
    // copy must be in place before the start.
    refreshed.machine.files().Write(u"C:\\Windows.old" + kFile.substr(2), saved);
    refreshed.Start();
    EXPECT_TRUE(refreshed.IsZephAccepted());

    // From here on, restoring the old acceptance once more would undo the user's revocation.
    refreshed.AnswerZeph(false);
    refreshed.Reboot();
    EXPECT_FALSE(refreshed.IsZephAccepted());
    refreshed.Run("upgrade");
    refreshed.Restart();
    EXPECT_FALSE(refreshed.IsZephAccepted());
    EXPECT_THAT(refreshed.Traces(), testing::Not(HasSubstr("Unknown logic (iid=0xAE37BA11")));
}

}  // namespace
}  // namespace host
