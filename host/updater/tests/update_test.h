// Fixture with the whole product, a publisher, and a listener for updater events.
#pragma once

#include <fstream>
#include <sstream>

#include "bl/core/persistent_param.h"
#include "bl/product/task_profiles.h"
#include "bl/updater/update_check.h"
#include "bl/updater/updater_events.h"
#include "host/framework/files.h"
#include "host/process/installation.h"
#include "host/updater/publisher.h"
#include "host/updater/signatures.h"
#include "ostrel/records/profile.h"
#include "ostrel/records/updater.h"
#include "testing/product/product_test.h"
#include "tuva/text.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"

namespace host::updater {

// Runs the whole product on a simulated machine and gives the updater tests a common way to
// publish, run and observe updates. A test publishes files, starts a run and reads its result from
// the task, while the listener records each event as a short text, so that one comparison checks
// both the events and their order. Events arrive only after Listen(), and reading them clears the
// record. Through a function that the test supplies, the listener can also reject an update.
struct UpdateListener final
    : tuva::Implements<::updater::IUpdateProcessEvents, ::updater::IUpdateEvents,
                       ::updater::IUpdateCheckInfoEvents, ::updater::IUpdaterTaskStateEvent> {
    using result_t = tuva::result_t;
    using ComponentUpdate = ::updater::ComponentUpdate;

    result_t OnUpdateStarted() override { return Hear("started"); }
    result_t ComponentInstalling(std::u16string_view name) override { return Hear("installing ", name); }
    result_t CheckingComponentUpdate(const ComponentUpdate& update) override {
        std::ignore = Hear("checking ", update.componentName);
        // The answer comes from the check, not from Hear(), and an empty check accepts the update.
        return check ? check(update) : tuva::sOk;
    }
    result_t OnComponentsUpdating(const ComponentUpdate& update) override {
        // Keeps the update of the last component that got this far. A later run without changes
        // leaves the old value here.
        return last = update, Hear("updating ", update.componentName);
    }
    result_t ComponentInstalled(std::u16string_view name) override { return Hear("installed ", name); }
    result_t OnUpdateFinished(bool success) override { return Hear(success ? "finished" : "failed"); }
    result_t OnUpdateCheckInfo(result_t, const ::updater::UpdateCheckInfo& info) override {
        return Hear(IsSuccessfulUpdateCheck(info) ? "good check" : "bad check");
    }
    result_t OnTaskStateChanged(std::uint32_t, std::string_view task, std::uint32_t,
                                const bl::product::TaskSessionState& state) override {
        // Gives texts such as "Updater 6/2"; the tests expect 6/2 after a success and 6/3 after a
        // failure.
        return Hear(std::string(task) + " " + std::to_string(state.state) + "/" +
                    std::to_string(state.reason));
    }

    result_t Hear(const std::string& what, std::u16string_view name = {}) {
        return heard.push_back(what + std::string(tuva::text::Utf16ToUtf8(name))), tuva::sOk;
    }

    // Called while the new files are in place but can still be undone. A failure makes the run
    // restore the old ones.
    std::function<result_t(const ComponentUpdate&)> check;
    std::vector<std::string> heard;
    ComponentUpdate last;
};

struct UpdateTest : ProductTest {
    static std::u16string Base(std::u16string_view name) { return PathIn(PathIn(kDataRoot, u"Bases"), name); }
    static std::u16string Published(std::u16string_view location) {
        return PathIn(kPublishedFolder, location);
    }
    static inline const std::u16string kIndex = Published(u"index\\u1313g.xml");
    static inline const std::u16string kDownloads = PathIn(kDataFolder, u"Updater\\Temporary Files");

    // The product runs before the body of a test or derived fixture begins. Whatever must exist at
    // its start needs Stop() first or Restart() afterwards.
    UpdateTest() { Start(); }

    // Subscribes in the running product, so a test that restarts it and still needs events calls
    // this again.
    void Listen() {
        Subscribe<::updater::IUpdateProcessEvents>(), Subscribe<::updater::IUpdateEvents>();
        Subscribe<::updater::IUpdateCheckInfoEvents>(), Subscribe<::updater::IUpdaterTaskStateEvent>();
    }
    template <class Event>
    void Subscribe() {
        tuva::Check(Get<tuva::ISubscriptionTo<Event>>()->Subscribe(listener.get()));
    }
    std::vector<std::string> Heard() { return std::exchange(listener->heard, {}); }

    // Fills the published folder but doesn't make the product use it; tests that need this call
    // UsePublishedFolder().
    static void Offer(std::u16string_view component, const UpdateFile& file, const std::string& content) {
        std::istringstream stream(content);
        Publish(component, file, stream);
    }
    // Afterwards, updates run only when the test starts them, even if it moves the clock.
    void TurnScheduleOff() {
        // ASSERT_EQ leaves just this helper, so the test itself goes on after a failure.
        ASSERT_EQ(host().framework->taskManager().SetProfileInfo("Updater", ost::cTaskSchedule(), nullptr, 0),
                  ost::sOk);
    }
    void ChangeTask(const std::function<void(ost::UpdaterTaskSettings&)>& change) {
        ost::UpdaterTaskSettings settings;
        ASSERT_EQ(host().framework->taskManager().GetProfileInfo("Updater", settings), ost::sOk);
        change(settings);
        ASSERT_EQ(host().framework->taskManager().SetProfileInfo("Updater", settings, nullptr, 0), ost::sOk);
    }

    // A value that the module stores.
    template <class T>
    product_platform::PersistentParam<T> Value(std::string_view section, std::string_view name) {
        // Bound to the storage of the running product, so ask for the value again after a restart
        // instead of keeping the object.
        return {*Get<product_platform::IBlPersistentStorage>(), {section, name}};
    }

    ost::cProfile Task() {
        ost::cProfile task;
        EXPECT_EQ(host().framework->taskManager().GetProfileInfo("Updater", task), ost::sOk);
        return task;
    }
    // Counts as a run started by the user, not by the schedule. The expected silence means that a
    // run which asks for a restart needs Run() instead.
    tuva::result_t Update() {
        EXPECT_EQ(Run("task Updater start"), "");
        return ost_tuva::OstrelErrorToTuvaResult(ost::error_t{Task().result});
    }

    std::string Read(std::u16string_view path) { return machine.files().Read(path); }
    // Reads the file as a program that the user has started.
    std::string ReadAsUser(std::u16string_view path) {
        tuva::string8_t content;
        // The result of the load is ignored, so a file that is missing or closed to this user
        // reads as an empty text.
        machine.accounts().RunAs(u"User", [&] { std::ignore = LoadFile(tuva::string16_t(path), content); });
        return std::string(content);
    }
    std::size_t CountFiles(std::u16string_view folder) {
        std::error_code missing;
        // With an error code, the iterator of a missing folder is at its end instead of throwing,
        // so the count is 0.
        return std::ranges::count_if(
            std::filesystem::recursive_directory_iterator(machine.files().NativePath(folder), missing),
            [](const auto& entry) { return entry.is_regular_file(); });
    }

    // --- Signatures by the program openssl, independent of publisher.cpp

    std::string Quoted(std::u16string_view path) {
        return " '" + machine.files().NativePath(path).string() + "'";
    }
    static void OpenSsl(const std::string& arguments) {
        ASSERT_EQ(std::system(("openssl " + arguments + " 2>/dev/null").c_str()), 0) << arguments;
    }
    // All certificates have the same serial number and, without `name`, the same name.
    void MakeSigner(const std::u16string& file, const std::string& name = "Norvane Test") {
        // With -nodes the key has no passphrase, so SignatureOf() can use it unattended. It finds
        // the key by the name of the certificate plus .key.
        OpenSsl("req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -set_serial 1 -subj '/CN=" +
                name + "' -keyout" + Quoted(file + u".key") + " -out" + Quoted(file));
    }
    std::string SignatureOf(std::string_view content, const std::u16string& signer) {
        machine.files().Write(u"C:\\content", content);
        // Without -binary, openssl would convert line ends before it signs. The signature doesn't
        // contain the content, and each call overwrites both files.
        OpenSsl("cms -sign -binary -outform DER -in" + Quoted(u"C:\\content") + " -signer" + Quoted(signer) +
                " -inkey" + Quoted(signer + u".key") + " -out" + Quoted(u"C:\\signature"));
        return Read(u"C:\\signature");
    }

    // Belongs to the fixture, so the recorded events outlive a restart of the product.
    const tuva::InterfacePtr<UpdateListener> listener = tuva::Make<UpdateListener>();
};

}  // namespace host::updater
