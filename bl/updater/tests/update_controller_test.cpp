#include "bl/core/lifecycle.h"
#include "bl/updater/hotfix_events.h"
#include "bl/updater/update_categories.h"
#include "tuva/host/feature_flags.h"
#include "tuva/host/service_settings.h"
#include "tuva/text.h"
#include "update_fixture.h"
#include "winapi/machine/system.h"

namespace bl::updater {
namespace {

using ost::UpdateProtocol;
using ::updater::IUpdateProcessEvents;

struct FakeFilters final : tuva::Implements<IUpdateFilters> {
    result_t GetTaskFilters(categories_suite suite, UpdaterStartInitiator start,
                            tuva::string16_t& filters) override {
        filters =
            tuva::ToString16(static_cast<int>(suite)) + u"/" + tuva::ToString16(static_cast<int>(start));
        return tuva::sOk;
    }
    result_t GetServiceFilters(tuva::string16_t&) override { return tuva::eUnexpected; }
};

struct FakeSwitches final : tuva::Implements<tuva::IHostFeatureFlags> {
    result_t IsEnabled(std::string_view name) override { return name == on ? tuva::sOk : tuva::sFalse; }
    result_t GetSwitch(std::string_view, bool&, bool&) override { return tuva::eUnexpected; }
    result_t GetStringSwitch(std::string_view, std::optional<tuva::string8_t>&) override {
        return tuva::eUnexpected;
    }
    result_t GetSnapshot(tuva::InterfacePtr<tuva::IFeatureFlagsSnapshot>&) override {
        return tuva::eUnexpected;
    }
    std::string on;
};

struct Listener final : tuva::Implements<IHotfixUpdateStartedEvent, IHotfixUpdateFinishedEvent,
                                         IUpdateFinishedEvent, IComponentUpdateCheckEvent> {
    result_t OnHotfixUpdateStarted() override { return Note(u"hotfix"); }
    result_t OnHotfixUpdateFinished(std::u16string_view names) override { return Note(names); }
    result_t OnUpdateFinished() override { return Note(u"finished"); }
    result_t CheckComponentUpdate(std::u16string_view name) override { return Note(name); }
    result_t Note(std::u16string_view event) { return heard.emplace_back(event), answer; }
    std::vector<std::u16string> heard;
    result_t answer = tuva::sOk;
};

struct UpdateControllerTest : UpdateFixture {
    UpdateControllerTest() {
        Put<IUpdateFilters>(tuva::Make<FakeFilters>());
        Put<tuva::IHostFeatureFlags>(switches);
        PutEvents<::updater::IUpdateEvents>();
        Register(kUpdateController);
        Fire(&ISetSettingsEvent::OnSetSettings, ost::cBLSettings());
    }

    result_t Start(const ost::cProfileBase& task, bool scheduled = true, ost::Object* client = nullptr) {
        ost::cTaskStartInfo start;
        start.scheduled = scheduled;
        start.initiator = client;
        const result_t decision = *Hub<ITaskStartingEvent>()->FirstAnswer(
            [](auto) { return true; }, &ITaskStartingEvent::OnTaskStarting, task, &start);
        Fire(&ITaskStartDecidedEvent::OnTaskStartDecided, task, &start, decision);
        return decision;
    }
    template <class Record = ost::UpdaterTaskSettings>
    Record Customized(Record settings = {}, std::string_view profile = "Updater",
                      ost::CustomizeReason reason = ost::CustomizeReason::Run) {
        Fire(&ICustomizeSettingsEvent::OnCustomizeSettings, profile, settings, 1, reason, nullptr);
        return settings;
    }
    ost::UpdaterSettings Settings() { return Customized().settings; }

    const tuva::InterfacePtr<FakeSwitches> switches = tuva::Make<FakeSwitches>();
    const ost::cProfileBase update = Task(TaskState::NeverRun), rollback = Rollback(TaskState::NeverRun);
};

TEST_F(UpdateControllerTest, AdmitsOnlyOneKindOfRunAtATime) {
    EXPECT_EQ(Start(update), tuva::sOk);
    EXPECT_EQ(Start(rollback), tuva::eNotReady);
    EXPECT_EQ(Start(rollback), tuva::eNotReady);  // the refusal didn't end the update
    EXPECT_EQ(Start(update), tuva::sOk);
    Notify(Task(TaskState::Failed));
    EXPECT_EQ(Start(rollback), tuva::sOk);
    EXPECT_EQ(Start(update), tuva::eNotReady);
    Fire(&ITaskStartDecidedEvent::OnTaskStartDecided, rollback, nullptr, tuva::eOperationCancelled);
    EXPECT_EQ(Start(update), tuva::sOk);
}

TEST_F(UpdateControllerTest, ChoosesSpeedAndComponentsByInitiator) {
    const auto run = [&](bool scheduled, ost::Object* client) {
        EXPECT_EQ(Start(update, scheduled, client), tuva::sOk);
        const auto settings = Settings();
        Notify(Task(TaskState::Stopped));
        return settings.filters + (settings.useLowIoMode ? u" slow" : u"");
    };
    const auto client = [&](ost::PropertyId id, std::uint64_t value) {
        ost::ObjectPtr object;
        tuva::Check(Succeeded(ost::GetRoot()->CreateObject(ost::kPlainReceiverClass, object)) &&
                    Succeeded(object->SetProperty(id, value)) && Succeeded(object->CompleteCreation()));
        return object;
    };
    using enum ost::PropertyId;
    EXPECT_EQ(run(true, client(ClientType, 0).get()), u"1/0 slow");
    EXPECT_EQ(run(false, nullptr), u"1/-1 slow");
    EXPECT_EQ(run(false, client(ClientType, 0).get()), u"1/1");
    EXPECT_EQ(run(false, client(ClientType, 2).get()), u"0/3");
    EXPECT_EQ(run(false, client(ClientType, 4).get()), u"1/-1 slow");
    EXPECT_EQ(run(false, client(SessionId, 1).get()), u"1/1");
    EXPECT_EQ(run(false, client(SessionId, ~0ull).get()), u"1/-1 slow");

    EXPECT_EQ(Get<IUpdateController>()->StartUpdater(updater_io_mode::NormalLevel),
              tuva::eNotSupported);  // the test has no task runner
    EXPECT_EQ(run(false, nullptr), u"1/-1");
    environment->Set(u"FastUpdate", u"yes");
    EXPECT_EQ(run(true, nullptr), u"1/0");
    environment->Set(u"FastUpdate", u"0");
    Raise("BasesCorrupted");
    EXPECT_EQ(run(false, client(ClientType, 1).get()), u"0/2 slow");
}

TEST_F(UpdateControllerTest, FillsTheSettingsOfARun) {
    ost::UpdaterTaskSettings given;
    given.settings.updateBases = false;
    given.settings.useHardLinks = true;
    given.settings.mandatoryCategories = {u"A"};
    for (const std::uint32_t protocol : {1, 2, 7})
        given.sources.emplace_back().protocol = UpdateProtocol{protocol};
    const auto protocols = [&] {
        std::vector<int> all;
        for (const auto& source : Customized(given).sources) all.push_back(static_cast<int>(source.protocol));
        return all;
    };
    const auto task = Customized(given);
    EXPECT_TRUE(task.settings.updateBases && task.settings.updatePatches && task.settings.useLowIoMode);
    EXPECT_FALSE(task.settings.useHardLinks || task.lowIoMode2 || task.settings.verifyLocalFiles);
    EXPECT_THAT(task.settings.mandatoryCategories, IsEmpty());
    EXPECT_THAT(protocols(), ElementsAre(1, 7, 7));
    switches->on = "dovhux.bl.httpsUpdatesDisabledByVX";
    EXPECT_THAT(protocols(), ElementsAre(1, 2, 2));

    EXPECT_EQ(Get<IUpdatePatchesSwitch>()->EnableAp(false), tuva::sOk);
    EXPECT_FALSE(Customized(ost::UpdaterTaskSettings2()).settings.updatePatches);
    EXPECT_TRUE(Customized(given, "Scan").settings.updatePatches);
    EXPECT_TRUE(Customized(given, "Updater", ost::CustomizeReason::SettingsChange).settings.updatePatches);

    machine.facts().SetVersion(6, 1, 7601);
    Restart();
    EXPECT_TRUE(Customized().lowIoMode2);
}

TEST_F(UpdateControllerTest, VerifiesLocalFilesAfterFailures) {
    const auto seconds = [] { return static_cast<std::uint32_t>(DateTime::Now().ToEpochSeconds()); };
    AddProfile(u"Off", u"", false,
               [](auto& profile) { profile.state = TaskState::Failed, profile.persistent = 1; });
    EXPECT_FALSE(Settings().verifyLocalFiles);
    AddProfile(u"Scan", u"", true,
               [&](auto& profile) { profile.state = TaskState::Failed, profile.lastRunTime = seconds(); });
    EXPECT_TRUE(Settings().verifyLocalFiles);
    Notify(Task(TaskState::Completed));
    EXPECT_TRUE(Settings().verifyLocalFiles);  // the task failed in the same second
    Advance(1s);
    Notify(Task(TaskState::Completed));
    EXPECT_FALSE(Settings().verifyLocalFiles);

    ost::cBLSettings on, off;
    off.selfProtection = 0;
    Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, on, off);
    Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, off, on);
    EXPECT_TRUE(Settings().verifyLocalFiles);

    EXPECT_EQ(taskManager->DeleteProfile("Scan", nullptr), ost::sOk);
    Store("UpdateController", "LastCrash", DateTime::Now());
    Restart();
    Fire(&ISetSettingsEvent::OnSetSettings, on);
    EXPECT_TRUE(Settings().verifyLocalFiles);
    Advance(1s);
    Notify(Task(TaskState::Completed));
    EXPECT_FALSE(Settings().verifyLocalFiles);
    machine.clock().SetTime(machine.clock().Now() - winapi::Ticks100ns(1h).count());
    EXPECT_TRUE(Settings().verifyLocalFiles);
}

TEST_F(UpdateControllerTest, RemembersHowRunsEnded) {
    const auto lastSuccess = [&] {
        const auto own = Stored<DateTime>("UpdateController", "LastSuccessfulUpdate");
        EXPECT_EQ(own, Stored<DateTime>("", "LastSuccessfulUpdate"));
        return own;
    };
    Notify(Task(TaskState::Completed));
    const DateTime first = DateTime::Now();
    Advance(1h);
    Notify(Task(TaskState::Failed, 0xA042000A));
    Notify(Rollback(TaskState::Failed));
    EXPECT_THAT(Traces(), HasSubstr("Tls error occured, isStartedByWembel = false"));
    EXPECT_EQ(lastSuccess(), first);
    EXPECT_TRUE(Settings().liteConsistencyCheck);

    Notify(Rollback(TaskState::Completed));
    EXPECT_EQ(lastSuccess(), DateTime::Invalid());
    EXPECT_EQ(Stored<bool>("UpdateController", "updaterLiteConsistencyCheck"), false);
    EXPECT_FALSE(Settings().liteConsistencyCheck);
    EXPECT_TRUE(Customized({}, "RollbackUpdate").settings.liteConsistencyCheck);
    Notify(Task(TaskState::Stopped));
    EXPECT_TRUE(Settings().liteConsistencyCheck);

    Raise("BasesCorrupted");
    Fire(&IProductStateChangedEvent::OnProductStateChanged, ProductStateChange());
    Notify(Task(TaskState::Completed));
    EXPECT_FALSE(Settings().liteConsistencyCheck);
    container().StartShutdown(false);  // a run may end after this
    Notify(Rollback(TaskState::Completed));
    EXPECT_EQ(lastSuccess(), DateTime::Invalid());
}

TEST_F(UpdateControllerTest, CancelsTheSwitchToNormalSpeedWhenTheRunEnds) {
    Notify(Task(TaskState::Running));
    Advance(2h - 1s);
    EXPECT_TRUE(Settings().useLowIoMode);
    Advance(1s);
    EXPECT_FALSE(Settings().useLowIoMode);
    Notify(Task(TaskState::Completed));

    Notify(Task(TaskState::Running));
    Notify(Task(TaskState::Stopped));
    Advance(2h);
    EXPECT_TRUE(Settings().useLowIoMode);

    Notify(Task(TaskState::Running));
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Notify(Task(TaskState::Running));
    Advance(2h);
    EXPECT_TRUE(Settings().useLowIoMode);
}

TEST_F(UpdateControllerTest, ReportsReplacedBinariesAsAHotfix) {
    const auto listener = tuva::Make<Listener>();
    Subscribe<IHotfixUpdateStartedEvent>(listener.get());
    Subscribe<IHotfixUpdateFinishedEvent>(listener.get());
    Subscribe<IUpdateFinishedEvent>(listener.get());
    const auto replace = [&](const char16_t* name, std::uint32_t marker, bool binary) {
        ::updater::ComponentUpdate component;
        component.files.resize(1);
        component.files[0].marker = marker, component.files[0].binaryReplaced = binary,
        component.files[0].componentName = name;
        Fire(&IUpdateProcessEvents::OnComponentsUpdating, component);
    };
    Fire(&IUpdateProcessEvents::OnUpdateStarted);
    replace(u"X", 0, true), replace(u"Y", 1, false);
    EXPECT_THAT(listener->heard, IsEmpty());
    replace(u"B", 1, true), replace(u"A", 1, true), replace(u"B", 1, true);
    Fire(&IUpdateProcessEvents::OnUpdateFinished, true);
    EXPECT_EQ(Stored<bool>("UpdateController", "bRollbackAllowed"), true);
    Fire(&IUpdateProcessEvents::OnUpdateStarted);
    Fire(&IUpdateProcessEvents::OnUpdateFinished, false);
    EXPECT_EQ(Stored<bool>("UpdateController", "bRollbackAllowed"), false);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Fire(&IUpdateProcessEvents::OnUpdateFinished, true);
    EXPECT_THAT(listener->heard, ElementsAre(u"hotfix", u"A.B", u"finished", u"finished"));
}

TEST_F(UpdateControllerTest, StopsCheckingAComponentAfterTheFirstRefusal) {
    const auto first = tuva::Make<Listener>(), second = tuva::Make<Listener>();
    Subscribe<IComponentUpdateCheckEvent>(first.get());
    Subscribe<IComponentUpdateCheckEvent>(second.get());
    const auto controller = Get<IUpdateController>();
    auto& sink = dynamic_cast<::updater::IUpdateEvents&>(*controller);
    EXPECT_EQ(sink.CheckingComponentUpdate({{}, u"A"}), tuva::sOk);
    first->answer = tuva::Result(0x800000C5);
    EXPECT_EQ(sink.CheckingComponentUpdate({{}, u"B"}), tuva::eNotFound);
    EXPECT_THAT(second->heard, ElementsAre(u"A"));
    EXPECT_THAT(Traces(), HasSubstr("Checking 'B' component update done, err = 0x800000C5"));
}

TEST_F(UpdateControllerTest, ExpandsTheFoldersOfTheUpdater) {
    for (const auto* name : {u"BaseFolder", u"DataFolder", u"Temp", u"UpdateRoot", u"UpdateConfig"})
        environment->Set(name, u"C:\\" + std::u16string(name));
    const auto customized = [&](std::u16string_view service) {
        tuva::any_struct_t settings{tuva::UpdaterFacadeSettings()};
        Fire(&ICustomizeServiceSettingsEvent::OnCustomizeServiceSettings, service, settings);
        return tuva::Cast<tuva::UpdaterFacadeSettings>(settings);
    };
    const auto facade = customized(u"UpdaterFacadeProxyFactory");
    EXPECT_THAT((std::array{facade.baseFolder, facade.dataFolder, facade.tempFolder, facade.downloadFolder,
                            facade.updateRoot, facade.configFile}),
                ElementsAre(u"C:\\BaseFolder", u"C:\\DataFolder", u"C:\\Temp",
                            u"C:\\DataFolder\\Updater\\Temporary Files\\temporaryFolder", u"C:\\UpdateRoot",
                            u"C:\\UpdateConfig"));
    EXPECT_EQ(std::pair(facade.mode, facade.signatureMode), std::pair(7u, 2u));
    switches->on = "dovhux.bl.Gost2012BasesSignatureDisabled";
    EXPECT_EQ(customized(u"UpdaterFacadeProxyFactory").signatureMode, 0);
    EXPECT_EQ(customized(u"Other").mode, 0);
}

}  // namespace
}  // namespace bl::updater
