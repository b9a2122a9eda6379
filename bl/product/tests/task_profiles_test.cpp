#include "bl/product/task_profiles.h"

#include <latch>

#include "bl/core/package.h"
#include "host/ostrel/ostrel.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "testing/logic_test.h"

namespace bl::product {
extern const product_platform::ServiceObject kTuvaTmProvider;

namespace {

using namespace tuva;

class TaskProfilesTest : public vesp::LogicTest {
protected:
    TaskProfilesTest() {
        framework.AddServices(*locator);
        ost::cProfileEx profile;
        profile.name = u"Backup";
        profile.cfg.enabled = 1;
        profile.persistent = 1;
        ost::cProfileEntry& components = profile.entries.emplace_back();
        components.name = u"components";
        components.value = u"KDB;EMU";
        framework.AddProfile("Protection", profile);
        locator->Add(kTuvaTmProvider.create(*locator).As<ITaskManager2>(), ITaskManager2::kServiceKey);
    }
    ~TaskProfilesTest() override { Settle(); }

    InterfacePtr<ITaskProfile> Profile(std::string_view name) {
        InterfacePtr<ITaskProfile> profile;
        const result_t result =
            tuva::Get<ITaskManager2>(*locator, ITaskManager2::kServiceKey)->GetTaskProfile(name, profile);
        EXPECT_EQ(result, profile ? sOk : eNotFound);
        return profile;
    }

    host::OstrelFramework framework{{.locator = locator.get()}};
};

TEST_F(TaskProfilesTest, ReadsTextsAndStatesOfProfiles) {
    vector_t<string8_t> names;
    const auto manager = tuva::Get<ITaskManager2>(*locator, ITaskManager2::kServiceKey);
    EXPECT_EQ(manager->GetProfileNames(names), sOk);
    EXPECT_EQ(names, (vector_t<string8_t>{"Product", "Protection", "Backup", "Updater", "RollbackUpdate"}));
    vector_t<TaskDescriptor> tasks;
    EXPECT_EQ(manager->GetTaskList("updater", tasks), sOk);
    EXPECT_THAT(tasks, ::testing::ElementsAre(::testing::FieldsAre("Updater", "updater")));
    EXPECT_FALSE(Profile("ids"));

    const auto backup = Profile("Backup");
    string16_t text;
    EXPECT_EQ(backup->GetTextValue("components", text), sOk);
    EXPECT_EQ(text, u"KDB;EMU");
    EXPECT_EQ(backup->GetTextValue("other", text), eNotFound);

    TaskSessionState state;
    EXPECT_EQ(backup->RequestState(ost::TaskRequest::Start), sOk);
    EXPECT_EQ(backup->GetSessionStateInfo(state), sOk);
    EXPECT_EQ(state.state, TaskSessionState::kRunning);
    EXPECT_EQ(backup->RequestState(ost::TaskRequest::Stop), sOk);
    EXPECT_EQ(backup->GetSessionStateInfo(state), sOk);
    EXPECT_EQ(state.state, TaskSessionState::kOver);
}

struct SwitchOff final : Implements<IProfileSwitch> {
    result_t OnModify(bool& enabled) override { return allowed.wait(), enabled = false, sOk; }
    std::latch allowed{1};
};

TEST_F(TaskProfilesTest, DisablesAProfileAsynchronously) {
    const auto callback = Make<SwitchOff>();
    ITaskProfile::Operation operation;
    EXPECT_EQ(Profile("Backup")->ModifyAsync(callback.get(), operation), sOk);
    EXPECT_EQ(operation->GetResult(), eNotReady);
    callback->allowed.count_down();
    EXPECT_EQ(operation->Wait(), sOk);
    EXPECT_EQ(operation->GetResult(), sOk);
    TaskProfileSettings settings{true};
    EXPECT_EQ(Profile("Backup")->GetSettings(settings), sOk);
    EXPECT_FALSE(settings.enabled);
}

struct Imported final : Implements<ITaskSettingsProvider> {
    result_t GetSettings(ost::cCfg& configuration) override {
        configuration.runAs.userName = u"Operator";
        return answer;
    }
    result_t answer = sOk;
};

TEST_F(TaskProfilesTest, AppliesOnlyTheSelectedMembersOfSettings) {
    const auto imported = Make<Imported>();
    for (const result_t answer : {eAccessDenied, sOk}) {
        imported->answer = answer;
        ITaskProfile::Operation operation;
        EXPECT_EQ(Profile("Backup")->ApplySettings(ost::kRunAsMember, imported.get(), operation), sOk);
        EXPECT_EQ(operation->Wait(), sOk);
        EXPECT_EQ(operation->GetResult(), answer);
        ost::cCfg stored;
        EXPECT_EQ(framework.taskManager().GetProfileInfo("Backup", stored), ost::sOk);
        EXPECT_EQ(stored.runAs.userName.Equals("Operator"), answer == sOk);
        EXPECT_TRUE(stored.enabled);
    }
    ITaskProfile::Operation operation;
    EXPECT_EQ(Profile("Backup")->ApplySettings(ost::kSettingsMember, imported.get(), operation), sOk);
    EXPECT_EQ(operation->Wait(), sOk);
    TaskProfileSettings settings{true};
    EXPECT_EQ(Profile("Backup")->GetSettings(settings), sOk);
    EXPECT_FALSE(settings.enabled) << "kSettingsMember also applies the enabled state";
}

TEST_F(TaskProfilesTest, ModifiesTheSettingsOfAProfile) {
    const auto modify = [](ost::SerializablePtr& settings) {
        settings.As<ost::cBLSettingsBase>()->useLightDnd = 0;
        return sOk;
    };
    EXPECT_EQ(ModifyProfileSettings(*locator, "Product", modify), sOk);
    ost::cBLSettings settings;
    EXPECT_EQ(framework.taskManager().GetProfileInfo("Product", settings), ost::sOk);
    EXPECT_EQ(settings.useLightDnd, 0);
    EXPECT_EQ(ModifyProfileSettings(*locator, "Product", [](auto&) { return eAccessDenied; }), eAccessDenied);
    EXPECT_THROW(static_cast<void>(ModifyProfileSettings(*locator, "ids", modify)),
                 CheckResultFailedException);
}

}  // namespace
}  // namespace bl::product
