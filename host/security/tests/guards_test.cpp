// Tests with the whole product what other processes can access, and for which reason the user would be asked.
#include "bl/security/secure_tm_facade.h"
#include "bl/security/security_controller.h"
#include "host/process/access_point.h"
#include "host/process/settings.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "testing/product/product_test.h"
#include "tuva/host/compatibility_settings.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/processes.h"

namespace host {
namespace {

using namespace huxwend_common;
using namespace huxwend_common::secure_desktop;
using tuva::any_struct_t;
using tuva::eAccessDenied;
using tuva::eProhibited;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using Facade = InterfacePtr<ost::IOstrelTmFacade>;
using Reason = secure_desktop_request_reason;

// Serves both to pass records to the facade and to compare whole records by their bytes.
ost::Blob ToBlob(const ost::Serializable& record) {
    ost::Blob blob;
    ost::PutToBlob(record, blob);
    return blob;
}

// Records the number of each reason, followed by "!" if an administrator's password is required.
struct FakeDesktop final
    : tuva::Implements<ISecureDesktopController, secure_Ostrel_tm_facade::ITmFacadeAuthorizer> {
    // The verdict and the result are set separately, so a test can combine an approval with a
    // failed call.
    result_t RequestSecureDesktop(Reason reason, secure_desktop_request_mode mode, const char16_t*,
                                  std::int32_t& verdict) override {
        verdict = approves;
        std::ignore = Check(reason);
        // Example: reason 3 with an administrator's password is recorded as "3!".
        if (mode == secure_desktop_request_mode::AdminPassword) asked += "!";
        return result;
    }
    // The facade for other programs asks here and not through RequestSecureDesktop. Both ways
    // write to the same record.
    result_t Check(Reason reason) override {
        return asked += std::to_string(static_cast<int>(reason)), result;
    }
    // Clears the record, so each expectation sees only the questions since the last one.
    std::string Take() { return std::exchange(asked, {}); }

    bool approves = false;
    result_t result = sOk;
    std::string asked;
};

// The simplest case: switching `enabled` off counts as turning something off.
struct Plain {
    bool enabled = false;
    TUVA_RECORD(Plain, 0x7E570001, enabled)
};
// The switch is wrapped in a value that can be locked. The tests expect the same reason as for a
// plain one.
struct Locked {
    tuva::LockableValue<bool> enabled;
    TUVA_RECORD(Locked, 0x7E570002, enabled)
};
// The switch lies one level deeper and must still be found.
struct Nested {
    Locked part;
    TUVA_RECORD(Nested, 0x7E570003, part)
};
// Has a field `enabled` of its own beside the nested switch. The tests expect the general reason 3
// here, so the nested one doesn't count.
struct Shadowed {
    Plain part;
    std::uint32_t enabled = 0;
    TUVA_RECORD(Shadowed, 0x7E570004, part, enabled)
};
// A switch inside a list doesn't count as the switch of the settings.
struct Listed {
    tuva::vector_t<Plain> parts;
    TUVA_RECORD(Listed, 0x7E570005, parts)
};
// Absent from kTestRecords, so the host doesn't know this type. A change to it fails on its own,
// and in a batch it calls for an administrator's password.
struct ForAdministrators {
    bool enabled = false;
    TUVA_RECORD(ForAdministrators, 0x01040EF9, enabled)
};
constexpr Package kTestRecords{.records = tuva::kRecords<Plain, Locked, Nested, Shadowed, Listed>};

struct GuardsTest : ProductTest {
    // The package has to be in the list before Start, so that the product knows the test's
    // records.
    GuardsTest() { packages.push_back(&kTestRecords); }

    void StartWithFakeDesktop() {
        // Add the fake before Start, so that the product finds it in place of a real prompt.
        host().locator->Add<ISecureDesktopController>(desktop);
        for (const auto* name : {u"ids", u"ProtectionAndControls", u"OvalScanTask1", u"Once"}) {
            ost::cProfileEx task;
            task.name = name;
            task.cfg.enabled = 1;
            // Only "Once" gets this kind. The tests below use the same kind for their temporary
            // profiles.
            if (task.name == u"Once") task.kind = 5;
            host().framework->AddProfile("Product", task);
        }
        Start();
    }
    // A failed read fails the test but still returns a default record, so the caller continues.
    template <class T = ost::cProfile>
    T Stored(std::string_view name) {
        T record;
        EXPECT_EQ(host().framework->taskManager().GetProfileInfo(name, record), ost::sOk);
        return record;
    }
    // Uses the same service name each time, so a new definition takes the place of the last. The
    // eNotFound at the end of the test of stored settings depends on this.
    template <class T>
    void Define(const T& stored, std::vector<std::string> profiles) {
        ServiceDefinition definition = Named(u"Test", any_struct_t(stored));
        definition.profiles = std::move(profiles);
        host().services->Define(definition);
    }
    // The scope makes OpenTasks see a remote call from a new process with this path. Without such
    // a scope, access is denied.
    result_t Connect(const std::u16string& path, Facade& facade, const std::u16string& commandLine = {}) {
        const winapi::ScopedRpcCall call(machine.processes().Add({path, commandLine, 1}));
        return AccessPoint(host()).OpenTasks(nullptr, facade);
    }

    const InterfacePtr<FakeDesktop> desktop = tuva::Make<FakeDesktop>();
};

// --- Access point

TEST_F(GuardsTest, GrantsAccessOnlyToTheProductsPrograms) {
    Start();
    // The login can't help yet: as long as the product has no password, only the user interface
    // gets in.
    EXPECT_EQ(Run("client qmx.com anna secret"),
              "client: this isn't allowed, or only with the right password\n");
    Run("password set anna secret");
    // With the right password, the client sees the same list as the console.
    EXPECT_EQ(Run("client qmx.com anna secret"), Run("tasks"));
    // Five ways to fail: a foreign program, the right name in a wrong folder, a path that leaves
    // the product's folder, a wrong password, and no login at all. The correct password in the
    // second and third case shows that the location counts too.
    for (const std::string words : {"C:\\Temp\\x.exe", "C:\\Temp\\qmx.com anna secret",
                                    "..\\x.exe anna secret", "qmx.com anna wrong", "qmx.com"}) {
        // Measures the machine's clock. Only the wrong password costs five seconds; the other
        // attempts are turned away without this delay.
        const auto begin = machine.clock().Uptime();
        EXPECT_EQ(RunLong("client " + words), "client: Access denied\n") << words;
        EXPECT_EQ(machine.clock().Uptime() - begin, std::chrono::seconds(words.ends_with("wrong") ? 5 : 0))
            << words;
    }
    EXPECT_EQ(Run("client x.exe"), "client: the product has no such program\n");

    // Grants the account "User" all areas. After that, the client needs no login, because the
    // rights of its user are enough.
    auto settings = Stored<ost::cBLSettings>("Product");
    ost::AclRule& rule = settings.passwordProtection.aclRules.emplace_back();
    rule.principal += machine.accounts().Find(u"User")->sid;
    rule.allowedAreas = ~0u;
    ASSERT_EQ(host().framework->taskManager().SetProfileInfo("Product", settings, nullptr, 0), ost::sOk);
    EXPECT_EQ(Run("client qmx.com"), Run("tasks"));
    // The output has no prompt in it, since the new rule also covers the change of the password
    // protection.
    EXPECT_EQ(Run("password off"), "Password protection is off.\n");
}

TEST_F(GuardsTest, DeterminesTheRoleFromTheProgram) {
    const std::u16string folder = u"C:\\Program Files\\Product\\";
    Start();
    Facade facade;
    // Outside a remote call there is no caller whose program could be determined.
    EXPECT_EQ(AccessPoint(host()).OpenTasks(nullptr, facade), eAccessDenied) << "no remote call";
    // The file name alone doesn't make a program the user interface; its folder must match as
    // well.
    EXPECT_EQ(Connect(u"C:\\Temp\\qmxui.exe", facade), eAccessDenied);
    EXPECT_FALSE(facade);
    Run("ui off");
    // The first program lies in a subfolder, the second has an extra command line. Both belong to
    // the product and may connect, but neither gets the role of the user interface.
    for (const auto& [program, commandLine] :
         {std::pair(u"sub\\qmxui.exe", u""), {u"qmxui.exe", u"x -securedesktop"}}) {
        ASSERT_EQ(Connect(folder + program, facade, commandLine), sOk);
        EXPECT_EQ(facade->CanGetProfileInfo("Product"), eProhibited) << "not the user interface";
        const winapi::ScopedRpcCall call(machine.processes().Add({folder + program, commandLine, 1}));
        AccessPoint::PromptServices services;
        // The command line of a prompt process isn't enough: the process must also have been
        // registered when the service started it.
        EXPECT_EQ(AccessPoint(host()).OpenPromptServices(services), eAccessDenied)
            << "the service didn't start this process";
    }
    // Even the real user interface can't use the services that are meant for prompt processes.
    console().ui.Start();
    console().ui.Call([&](auto&) {
        AccessPoint::PromptServices services;
        EXPECT_EQ(AccessPoint(host()).OpenPromptServices(services), eAccessDenied);
    });
}

TEST_F(GuardsTest, PreventsClientsFromStoppingTheProductWithoutApproval) {
    StartWithFakeDesktop();
    // Runs twice, for the user interface and for another program of the product, because neither
    // may stop the product without approval.
    const auto attempt = [&](ost::IOstrelTmFacade& tasks) {
        using enum ost::MessageClass;
        ost::Blob none;
        // These messages would reach into the product's control, its schedules or the state of its
        // profiles, so they are blocked outright without a question to the user.
        for (const auto& [messageClass, id] : {std::pair(Core, ost::kStop),
                                               {Core, ost::kRelease},
                                               {Schedules, {}},
                                               {Profiles, ost::kProfileStateChanged}})
            EXPECT_EQ(tasks.SysSendMessage(messageClass, id, none), eProhibited);
        // A harmless message still passes, which shows that the filter doesn't simply block all
        // messages.
        EXPECT_TRUE(Succeeded(tasks.SysSendMessage(Reports, ost::kFlushReports, none)));
        // In the first round the request succeeds but the user refuses, so Exit returns
        // eProhibited. In the second, the verdict says yes but the request itself fails, and this
        // failure must win. Both rounds ask once, with reason 27.
        for (const result_t result : {sOk, tuva::eNotReady}) {
            desktop->result = result;
            desktop->approves = Failed(result);
            EXPECT_EQ(tasks.Exit(), Failed(result) ? result : eProhibited);
            EXPECT_EQ(desktop->Take(), "27");
        }
    };
    console().ui.Call(attempt);
    Facade other;
    ASSERT_EQ(Connect(u"C:\\Program Files\\Product\\qmx.com", other), sOk);
    attempt(*other);
    // None of the attempts has stopped the product.
    EXPECT_THAT(Run("status"), HasSubstr("started"));
}

TEST_F(GuardsTest, RefusesCallsWhenTheGuardLacksAService) {
    // Passes all requests on to the real locator, except the one for the settings store.
    struct Bare final : tuva::Implements<tuva::IServiceLocator> {
        result_t GetInterface(tuva::InterfaceId iid, std::uint32_t key, void** out) override {
            if (iid != tuva::ICompatibilitySettingsStore::kIid) return all->GetInterface(iid, key, out);
            return *out = nullptr, tuva::eInterfaceNotSupported;
        }
        tuva::IServiceLocator* all;
    };
    Start();
    const auto bare = tuva::Make<Bare>();
    bare->all = host().locator.get();
    const auto locator = tuva::Make<ServiceLocator>();
    tuva::Check(locator->RegisterLocator(bare.get()));
    locator->SetModule(Module::LoadBesideProgram().getObjectFactory);
    InterfacePtr<ost::IOstrelTmFacadeSecurityController> guard;
    // The guard must not come into being without the store. A guard that worked without it
    // couldn't determine what a change turns off.
    EXPECT_EQ(tuva::GetInterfaceNoThrow(*locator, guard), tuva::eNotInitialized);
    locator->Close();
}

// --- Facade for other programs

TEST_F(GuardsTest, ChecksTheRightForEachProfileOperation) {
    StartWithFakeDesktop();
    const auto factory = Get<secure_Ostrel_tm_facade::ISecureOstrelTmFacadeFactory>();
    Facade tasks;
    // Without an authorizer nobody could check the rights, so the factory refuses to create the
    // facade.
    EXPECT_EQ(factory->Create(1, nullptr, tasks), tuva::eInvalidArgument);
    ASSERT_EQ(factory->Create(1, desktop.get(), tasks), sOk);
    ost::cCfg off(ost::kSwitchAndLevel);
    // Pairs each call with the number of the reason for which it must ask. EnableProfile and
    // SetProfileState are two ways to change the state of a task, so they share a reason.
    const std::pair<const char*, std::function<result_t(ost::Blob)>> calls[] = {
        {"59", [&](ost::Blob blob) { return tasks->GetProfileInfo("Updater", blob); }},
        {"8", [&](ost::Blob) { return tasks->SetProfileInfo("ids", ToBlob(off), 0); }},
        {"55", [&](ost::Blob) { return tasks->EnableProfile("Updater", false, false); }},
        {"55", [&](ost::Blob) { return tasks->SetProfileState("Updater", ost::TaskRequest::Stop, 0, 0); }},
        {"60", [&](ost::Blob blob) { return tasks->CloneProfile("Updater", 0, blob); }},
        {"65", [&](ost::Blob) { return tasks->DeleteProfile("Once"); }},
    };
    // A copy of the whole profile tree, to prove that refused calls change nothing.
    const ost::Blob before = ToBlob(Stored<ost::cProfileEx>("Product"));
    // sFalse means "no" and becomes eProhibited, while a failure is passed on unchanged. sOk comes
    // last, because only then do the calls take effect, including the deletion of "Once".
    for (const result_t answer : {tuva::sFalse, eAccessDenied, sOk}) {
        desktop->result = answer;
        for (const auto& [reason, call] : calls) {
            const result_t result = call(ToBlob(ost::cProfile()));
            // Maps the various success codes to sOk, so that one comparison fits all calls.
            EXPECT_EQ(Failed(result) ? result : sOk, answer == tuva::sFalse ? eProhibited : answer) << reason;
            EXPECT_EQ(desktop->Take(), reason);
        }
        // Compared after all six calls of a round: the tree is unchanged after both refusals and
        // differs after the approval.
        EXPECT_EQ(ToBlob(Stored<ost::cProfileEx>("Product")) == before, answer != sOk);
    }

    // This profile needs no right, and an unknown one fails before a right is checked. The empty
    // record below confirms that neither call asked.
    EXPECT_EQ(tasks->CanSetProfileInfo("ParCtl", ToBlob(off), 0), sOk);
    EXPECT_EQ(tasks->SetProfileInfo("Unknown", ToBlob(off), 0), tuva::eNotFound);
    EXPECT_EQ(desktop->Take(), "");
    // Makes the call under the given Windows account, because the right to start a task for a user
    // also depends on who calls.
    const auto mayStart = [&](const char16_t* user, const char* profile, ost::TaskRequest request) {
        result_t result{};
        machine.accounts().RunAs(user, [&] { result = tasks->CanSetProfileState(profile, request, 0); });
        return result;
    };
    using enum ost::TaskRequest;
    // Only the combination of guest, this task and StartForUser is denied. The next three lines
    // each change one part of it and succeed.
    EXPECT_EQ(mayStart(u"Guest", "OvalScanTask1", StartForUser), eAccessDenied);
    EXPECT_EQ(mayStart(u"Guest", "OvalScanTask1", Start), sOk);
    EXPECT_EQ(mayStart(u"Guest", "OvalScan", StartForUser), sOk);
    EXPECT_EQ(mayStart(u"User", "OvalScanTask1", StartForUser), sOk);
}

// --- Reasons

TEST_F(GuardsTest, DerivesTheReasonFromTheStoredProfile) {
    StartWithFakeDesktop();
    // Returns the recorded reason, or the text of the error if the call fails. An empty string
    // means approval without a question.
    const auto reasonOf = [&](const char* name, const ost::Serializable& record) {
        const result_t result =
            Get<ost::IOstrelTmFacadeSecurityController>()->IsSetProfileInfoApproved(name, record);
        const std::string asked = desktop->Take();
        if (Failed(result)) return std::string(tuva::GetResultCodeText(result));
        // The fake refuses by default, so a question must end in sFalse, and sOk is right only if
        // nothing was asked.
        EXPECT_EQ(result, asked.empty() ? sOk : tuva::sFalse);
        return asked;
    };
    const ost::cProfile off, product = Stored("Product");
    ost::cProfile temporary, withPassword = product;
    temporary.kind = 5;
    withPassword.cfg.settings.As<ost::cBLSettings>()->passwordProtection.login = u"eve";
    // Claims another name and a temporary kind, though it is sent for "Product". It must still
    // lead to 4, because the stored profile decides and not what the record says about itself.
    ost::cProfile disguised = withPassword;
    disguised.name = u"x";
    disguised.kind = 5;
    disguised.persistent = 0;
    // The switched-off profile "ids" is hidden two levels deep, below one that is less important.
    ost::cProfileEx profiles;
    profiles.children.emplace_back().name = u"Updater";
    profiles.children.back().children.emplace_back().name = u"ids";
    ost::cCfgEx configs;
    configs.children.emplace_back().name = u"ProtectionAndControls";

    // Even an unchanged profile asks for the general reason 3. A new login for the password
    // protection raises it to 4.
    EXPECT_EQ(reasonOf("Product", product), "3");
    EXPECT_EQ(reasonOf("Product", withPassword), "4");
    // The name is compared without regard to case, as it is for "protection" and "IDS" below.
    EXPECT_EQ(reasonOf("PRODUCT", withPassword), "4");
    EXPECT_EQ(reasonOf("Product", disguised), "4");
    // The bare configuration and the bare settings give 3, although they contain the same new
    // login as the whole profile.
    EXPECT_EQ(reasonOf("Product", withPassword.cfg), "3");
    EXPECT_EQ(reasonOf("Product", *withPassword.cfg.settings), "3");
    // The product's profile must bring its settings along. Without them there is nothing to
    // compare, so the call fails.
    EXPECT_EQ(reasonOf("Product", off), "Invalid type");
    EXPECT_EQ(reasonOf("Protection", Stored("Protection")), "3");
    EXPECT_EQ(reasonOf("protection", off), "8");
    EXPECT_EQ(reasonOf("IDS", off.cfg), "8");
    // The record says that it is temporary, but the stored "ids" isn't, so the question remains.
    EXPECT_EQ(reasonOf("ids", temporary), "8");
    EXPECT_EQ(reasonOf("Updater", off), "3");
    EXPECT_EQ(reasonOf("Updater", ost::cTaskSchedule()), "3");
    // With an empty name, the names inside the tree decide. "Updater" alone would give 3, but
    // "ids" below it gives 8.
    EXPECT_EQ(reasonOf("", profiles), "8");
    EXPECT_EQ(reasonOf("", configs), "10");
    EXPECT_EQ(reasonOf("Once", off), "3");
    EXPECT_EQ(reasonOf("Unknown", off), "Not found");
    // Joined into one string, so a question from one of these six calls would show up. Temporary
    // profiles and "ParCtl" are among the cases that need no approval.
    EXPECT_EQ(reasonOf("Once", temporary) + reasonOf("Unknown", temporary) + reasonOf("Once", off.cfg) +
                  reasonOf("Once", ost::cBLSettings()) + reasonOf("ParCtl", off) + reasonOf("", off),
              "");
}

TEST_F(GuardsTest, DerivesTheReasonFromStoredSettingsAndTheirProfiles) {
    StartWithFakeDesktop();
    // Stores one version of the settings and asks for a change to another. By default the service
    // belongs to a general profile and to "Protection", so switching off gives 8.
    const auto reasonOf = [&]<class T>(const T& stored, const T& wanted,
                                       std::vector<std::string> profiles = {"Updater", "Protection"}) {
        Define(stored, profiles);
        // Starts as true to show both outcomes: a refusal must reset it, and a failure must leave
        // it alone.
        bool approved = true;
        const result_t result =
            Get<ISecurityController>()->IsApprovedChangeSettings(SettingsReference(wanted), approved);
        EXPECT_EQ(approved, Failed(result));
        return Failed(result) ? "failed" : desktop->Take();
    };
    using namespace tuva;
    EXPECT_EQ(reasonOf(SingleSwitchSettings1{2}, {0}), "8");
    // The profiles of the service decide what is being turned off: here it is a control, so the
    // reason is 9. With "Updater" alone, the next line expects only 3.
    EXPECT_EQ(reasonOf(SingleSwitchSettings2{1}, {0}, {"ids", ""}), "9");
    EXPECT_EQ(reasonOf(SingleSwitchSettings1{1}, {0}, {"Updater"}), "3");
    // Two results in a row: switching on and leaving off are both ordinary changes with the reason
    // 3.
    EXPECT_EQ(reasonOf(SingleSwitchSettings1{0}, {1}) + reasonOf(SingleSwitchSettings1{0}, {0}), "33");
    EXPECT_EQ(reasonOf(DoubleSwitchSettings1{true, true}, {true, false}), "8");
    // One switch goes off while the other goes on. The one that goes off determines the reason.
    EXPECT_EQ(reasonOf(DoubleSwitchSettings2{true, false}, {false, true}), "8");
    EXPECT_EQ(reasonOf(DoubleSwitchSettings2{true, false}, {true, true}), "3");
    // From true to false gives 8; from true to true gives 3, since nothing is turned off.
    EXPECT_EQ(reasonOf(Plain{true}, {false}) + reasonOf(Plain{true}, {true}), "83");
    // Only the value of the switch matters, not the two other parts of the lockable value, which
    // also change here.
    EXPECT_EQ(reasonOf(Locked{{true}}, {{false, true, true}}), "8");
    EXPECT_EQ(reasonOf(Nested{{{true}}}, {}), "8");
    EXPECT_EQ(reasonOf(Shadowed{{true}, 1}, {}) + reasonOf(Listed{{{true}}}, {}), "33");
    EXPECT_EQ(reasonOf(ForAdministrators{true}, {}), "failed");  // the host doesn't know the type

    GeneralSettings15 locked, renamed;
    locked.passwordProtection.login.VXOSTSS_ValLck = true;
    renamed.passwordProtection.login.VXOSTSS_Val = u"eve";
    // Locking the login leaves its value as it was and gives 3. A different value changes the
    // password protection and gives 4.
    EXPECT_EQ(reasonOf(GeneralSettings15(), locked, {}) + reasonOf(GeneralSettings15(), renamed, {}), "34");
    GeneralSettings18 ordered, swapped;
    ordered.passwordProtection.accountRules = {{{1}}, {{2}}};
    swapped.passwordProtection.accountRules = {{{2}}, {{1}}};
    // The same rules in another order count as a change, so the second result is 4.
    EXPECT_EQ(reasonOf(ordered, ordered, {}) + reasonOf(ordered, swapped, {}), "34");
    bool approved = false;
    // The stored settings are now of the type GeneralSettings18, so there is nothing with which to
    // compare the older type.
    EXPECT_EQ(Get<ISecurityController>()->IsApprovedChangeSettings(SettingsReference(locked), approved),
              eNotFound);
}

TEST_F(GuardsTest, AsksOncePerBatchWithItsMostImportantReason) {
    StartWithFakeDesktop();
    // The empty profile name makes this service count as a control, so switching it off gives 9
    // below.
    Define(Plain{true}, {""});
    const auto reasonOf = [&](const AggregatedSettingsChange& changes) {
        bool approved = false;
        const result_t result =
            Get<ISecurityController>()->IsApprovedChangeAggregatedSettings(changes, approved);
        // The order matters: the record is read only if the call has neither failed nor been
        // approved, so a question is expected in the remaining case.
        return Failed(result) ? "failed" : approved ? "approved" : desktop->Take();
    };
    auto product = Stored("Product");
    product.cfg.settings.As<ost::cBLSettings>()->passwordProtection.protectedAreas = 0;
    const ost::Blob off = ToBlob(ost::cCfg());
    const any_struct_t controlOff(Plain{false});

    // An empty batch changes nothing and passes without a question.
    EXPECT_EQ(reasonOf({}), "approved");
    EXPECT_EQ(reasonOf({.profiles = {{"ParCtl", off}}}), "approved");
    // These bytes aren't a valid record. The batch must fail, even though this profile would
    // otherwise need no approval.
    EXPECT_EQ(reasonOf({.profiles = {{"ParCtl", {1, 2, 3}}}}), "failed");
    // The same record gives 9 in `settings` but only 3 in this list, so the list in which a change
    // arrives matters too.
    EXPECT_EQ(reasonOf({.third = {controlOff}}), "3");
    EXPECT_EQ(reasonOf({.settings = {controlOff}}), "9");
    // Turning off protection (8) and a control (9) in one batch merges into the reason 10, so the
    // user gets one question instead of two. The trace shows the single reasons from which it was
    // derived.
    EXPECT_EQ(reasonOf({.profiles = {{"ids", off}}, .settings = {controlOff}}), "10");
    EXPECT_THAT(Traces(), HasSubstr("GetAggregatedReason] reasons = [ 3,8,9 ]"));
    // The change of the password protection outranks the 10 that the first profile alone would
    // give.
    EXPECT_EQ(reasonOf({.profiles = {{"ProtectionAndControls", off}, {"Product", ToBlob(product)}}}), "4");
    // The second type is unknown to the host. The reason stays 3, but an administrator's password
    // is now required.
    EXPECT_EQ(reasonOf({.further = {controlOff, any_struct_t(ForAdministrators())}}), "3!");
}

}  // namespace
}  // namespace host
