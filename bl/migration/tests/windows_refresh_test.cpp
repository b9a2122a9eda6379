#include "bl/migration/windows_refresh.h"

#include "bl/agreements/acceptance_events.h"
#include "bl/core/init_mode.h"
#include "bl/product/product_information.h"
#include "host/framework/documents.h"
#include "testing/fake_agreements.h"
#include "testing/logic_test.h"
#include "winapi/machine/files.h"
#include "winapi/machine/system.h"

namespace bl::migration {

extern const product_platform::LogicRegistryRecord kRestoreAfterWindowsRefresh;

namespace {

using namespace product_platform;
using namespace tuva;
using licensing::agreements::IAcceptanceFactChangedEvent;
using ::testing::HasSubstr;

constexpr char16_t kFile[] = u"C:\\Data\\last_settings.xml";
constexpr char16_t kOldFile[] = u"C:\\Windows.old\\Data\\last_settings.xml";

std::string Saved(const std::string& zeph, const std::string& eula = "21.3",
                  const std::string& major = "10") {
    return "<root useZeph='" + zeph + "' versionOfAcceptedEula='" + eula + "' osMajorVersion='" + major +
           "' osMinorVersion='0'/>";
}

struct Neighbours final : Implements<IProductInformationProvider, IRestoreAfterWindowsRefreshEvent> {
    result_t GetProductType(string16_t&) override { return eNotImplemented; }
    result_t GetProductName(string16_t&) override { return eNotImplemented; }
    result_t GetProductVersion(string16_t&) override { return eNotImplemented; }
    bool UseUnifiedAppId() override { return true; }
    result_t OnRestoreAfterWindowsRefresh() override { return ++restores, sOk; }
    int restores = 0;
};

struct WindowsRefreshTest : vesp::LogicTest {
    WindowsRefreshTest() {
        machine.facts().SetVersion(10, 0, 19045);
        machine.files().MakeFolder(u"C:\\Data");
        environment->Set(u"DataFolder", u"C:\\Data");
        environment->Set(u"ProductVersion", u"21.3");
        Put<IXmlStorageFactory>(Make<host::XmlStorageFactory>());
        Put<IStructureXmlSerializer>(Make<host::Serializer>(Make<host::MetaInfoProvider>()));
        Put<INumberedValueStore>(values);
        Put<IProductInformationProvider>(neighbours);
        Put<agreements::IAgreementsService>(answers);
        PutEvents<IAcceptanceFactChangedEvent>();
        Register(kRestoreAfterWindowsRefresh);
    }

    result_t Restore() { return Get<IRestoreAfterWindowsRefresh>()->Restore(); }
    bool IsAccepted(std::string_view id) { return answers->IsAgreementAccepted(id) == sOk; }
    void Answer(const char* id, bool accepted) {
        answers->Answer(id, accepted);
        Fire(&IAcceptanceFactChangedEvent::OnAcceptanceFactChanged, agreements::AgreementAcceptanceFact{id});
    }
    std::string File() { return machine.files().Read(kFile); }

    const InterfacePtr<vesp::FakeAgreements> answers = Make<vesp::FakeAgreements>();
    const InterfacePtr<Neighbours> neighbours = Make<Neighbours>();
    const InterfacePtr<host::NumberedValueStore> values = Make<host::NumberedValueStore>(u"C:\\values.dat");
};

TEST_F(WindowsRefreshTest, SavesAfterInstallationsAndAgreementChanges) {
    const std::pair<std::function<void()>, const char*> saves[] = {
        {[&] { Fire(&IPostInstallEvent::OnPostInstall, InstallReason::Upgrade); }, R"(useZeph="false")"},
        {[&] { Fire(&IPostMigrateEvent::OnPostMigrate); }, R"(versionOfAcceptedEula="")"},
        {[&] { Fire(&IPostOsUpgradeEvent::OnPostOsUpgrade); }, R"(osMajorVersion="10")"},
        {[&] { Answer("Zeph", true); }, R"(useZeph="true")"},
        {[&] { Answer("Eula", true); }, R"(versionOfAcceptedEula="21.3")"},
        {[&] { Answer("Marketing", true); }, "<damaged"},
    };
    for (const auto& [trigger, content] : saves) {
        machine.files().Write(kFile, "<damaged");
        trigger();
        EXPECT_THAT(File(), HasSubstr(content));
    }
}

TEST_F(WindowsRefreshTest, KeepsTheOldFileWhenSavingFails) {
    Fire(&IPostMigrateEvent::OnPostMigrate);
    const std::string before = File();
    for (const char* function : {"WriteFile", "MoveFileExW"}) {
        machine.Fail(function, {.error = 112});
        Answer("Zeph", true);
        EXPECT_EQ(File(), before);
        EXPECT_FALSE(machine.files().Exists(kFile + std::u16string(u".new")));
    }
}

TEST_F(WindowsRefreshTest, RestoresTheAnswersOnlyOnce) {
    EXPECT_EQ(Restore(), sFalse);
    EXPECT_THAT(Traces(), HasSubstr("Old settings are not found"));
    machine.files().Write(kOldFile, Saved("true"));
    EXPECT_EQ(Restore(), sOk);
    EXPECT_TRUE(IsAccepted("Zeph") && IsAccepted("Eula"));
    EXPECT_EQ(Stored<bool>("RestoreAfterWindowsRefresh", "Restored"), true);

    Answer("Zeph", false);
    Restart();
    EXPECT_EQ(Restore(), sFalse);
    EXPECT_FALSE(IsAccepted("Zeph"));
    EXPECT_TRUE(machine.files().Exists(kOldFile));
}

TEST_F(WindowsRefreshTest, RestoresRefusalsButNotTheEulaOfAnotherVersion) {
    answers->Answer("Zeph", true);
    machine.files().Write(kOldFile, Saved("false", "21.2"));
    EXPECT_EQ(Restore(), sOk);
    EXPECT_FALSE(IsAccepted("Zeph") || IsAccepted("Eula"));
    EXPECT_THAT(Traces(), HasSubstr("eula state has not been found for current version."));
}

TEST_F(WindowsRefreshTest, DeletesTheFileOfAnotherWindowsVersion) {
    machine.files().Write(kOldFile, Saved("true", "21.3", "6"));
    EXPECT_EQ(Restore(), sOk);
    EXPECT_FALSE(machine.files().Exists(kOldFile));
    EXPECT_EQ(Restore(), eFileNotFound);
    EXPECT_THAT(answers->facts, ::testing::IsEmpty());
}

TEST_F(WindowsRefreshTest, RestoresNothingOnWindows7) {
    machine.facts().SetVersion(6, 1, 7601);
    Restart();
    machine.files().Write(kOldFile, Saved("true"));
    EXPECT_EQ(Restore(), sFalse);
    EXPECT_TRUE(machine.files().Exists(kOldFile));
}

TEST_F(WindowsRefreshTest, KeepsTheAgreementsIfTheFileIsDamaged) {
    answers->Answer("Zeph", true);
    const std::string whole = Saved("false");
    std::vector<std::string> files{
        Saved("perhaps"), whole + std::string(1 << 20, ' '),
        "<root versionOfAcceptedEula='21.3' osMajorVersion='10' osMinorVersion='0'/>"};
    for (std::size_t size = 0; size < whole.size(); ++size) files.push_back(whole.substr(0, size));
    for (const std::string& file : files) {
        machine.files().Write(kOldFile, file);
        EXPECT_TRUE(Failed(Restore())) << file.substr(0, 100);
        EXPECT_TRUE(IsAccepted("Zeph") && !IsAccepted("Eula") && machine.files().Exists(kOldFile));
    }
}

TEST_F(WindowsRefreshTest, RetriesARestoreAfterAFailure) {
    machine.files().Write(kOldFile, Saved("true"));
    Create(kRestoreAfterWindowsRefresh);
    machine.Fail("RegSetValueExW", {.error = 5});
    EXPECT_EQ(Restore(), eAccessDenied);
    EXPECT_FALSE(IsAccepted("Zeph"));

    answers->changeResult = eLocked;
    EXPECT_EQ(Restore(), eLocked);
    answers->changeResult = sOk;
    Restart();
    Subscribe<IRestoreAfterWindowsRefreshEvent>(neighbours.get());
    EXPECT_EQ(Restore(), sOk);
    EXPECT_TRUE(IsAccepted("Zeph"));
    EXPECT_EQ(neighbours->restores, 0);  // there were no items to restore
}

TEST_F(WindowsRefreshTest, RestoresItemsBeforeAgreements) {
    machine.files().Write(kOldFile, Saved("true"));
    Subscribe<IRestoreAfterWindowsRefreshEvent>(neighbours.get());
    EXPECT_EQ(Get<IRestoreAfterWindowsRefreshItems>()->SetItems({u"a", u"b"}), sOk);
    values->SetRestoreResult(sFalse);
    EXPECT_TRUE(Failed(Restore()));
    EXPECT_FALSE(IsAccepted("Zeph"));

    values->SetRestoreResult(sOk);
    EXPECT_EQ(Restore(), sOk);
    EXPECT_EQ(values->lastRestore().items, (vector_t<string16_t>{u"a", u"b"}));
    EXPECT_TRUE(values->lastRestore().unifiedAppId);
    EXPECT_EQ(neighbours->restores, 1);
}

}  // namespace
}  // namespace bl::migration
