#include "bl/product/task_profiles.h"

#include <gtest/gtest.h>

#include "bl/core/package.h"
#include "host/ostrel.h"
#include "host/service_locator.h"
#include "ostrel/records/bl_settings.h"
#include "winapi/machine.h"

namespace bl::product {
extern const product_platform::ServiceObject kTuvaTmProvider;

namespace {

using namespace tuva;

class TaskProfilesTest : public testing::Test {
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
    ~TaskProfilesTest() override { locator->Close(); }

    InterfacePtr<ITaskProfile> Profile(std::string_view name) {
        InterfacePtr<ITaskProfile> profile;
        const result_t result =
            Get<ITaskManager2>(*locator, ITaskManager2::kServiceKey)->GetTaskProfile(name, profile);
        EXPECT_EQ(Succeeded(result), bool(profile));
        return profile;
    }

    winapi::Machine machine;
    const InterfacePtr<host::ServiceLocator> locator = Make<host::ServiceLocator>();
    host::OstrelFramework framework{{.locator = locator.get()}};
};

TEST_F(TaskProfilesTest, ProfilesTellTheirTextsAndStates) {
    vector_t<string8_t> names;
    EXPECT_EQ(Get<ITaskManager2>(*locator, ITaskManager2::kServiceKey)->GetProfileNames(names), sOk);
    EXPECT_EQ(names, (vector_t<string8_t>{"Product", "Protection", "Backup", "Updater", "RollbackUpdate"}));
    EXPECT_FALSE(Profile("ids"));

    const auto backup = Profile("Backup");
    string16_t text;
    EXPECT_EQ(backup->GetText("components", text), sOk);
    EXPECT_EQ(text, u"KDB;EMU");
    EXPECT_EQ(backup->GetText("other", text), eNotFound);

    TaskSessionState state;
    EXPECT_EQ(backup->RequestState(ost::TaskRequest::Start), sOk);
    EXPECT_EQ(backup->GetSessionState(state), sOk);
    EXPECT_EQ(state.state, TaskSessionState::kRunning);
    EXPECT_EQ(backup->RequestState(ost::TaskRequest::Stop), sOk);
    EXPECT_EQ(backup->GetSessionState(state), sOk);
    EXPECT_EQ(state.state, TaskSessionState::kOver);
}

struct SwitchOff final : Implements<IProfileSwitch> {
    result_t OnModify(bool& enabled) override { return enabled = false, sOk; }
};

TEST_F(TaskProfilesTest, ACallbackSwitchesAProfile) {
    EXPECT_EQ(Profile("Backup")->Modify(Make<SwitchOff>().get()), sOk);
    bool enabled = true;
    EXPECT_EQ(Profile("Backup")->IsEnabled(enabled), sOk);
    EXPECT_FALSE(enabled);
}

TEST_F(TaskProfilesTest, SettingsAreModifiedInPlace) {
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
