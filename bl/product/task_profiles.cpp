/*
 * Offers the Ostrel task manager's profiles through Tuva interfaces and translates the error
 * codes. A provider finds a profile by name and returns an object that reads and changes it.
 * Reads, state requests and ModifyConfiguration run on the caller's thread. ModifyAsync and
 * ApplySettings queue their work in a pool shared by the provider and its profiles, and return an
 * operation that tells when the work is done and how it ended.
 */
#include "bl/product/task_profiles.h"

#include <future>

#include "bl/core/package.h"
#include "bl/core/thread_pool.h"
#include "idle_objects.h"
#include "ostrel/records/profile.h"
#include "ostrel/services.h"

namespace bl::product {
namespace {

using namespace tuva;
using ost::cProfileEx;
using ost_tuva::OstrelErrorToTuvaResult;

// A task that is starting already counts as running. The second value, how the session ended, is
// given only for sessions that are over. Other states yield a value-initialized result.
TaskSessionState SessionStateOf(ost::TaskState state) {
    using State = TaskSessionState;
    switch (state) {
        case ost::TaskState::Starting:
        case ost::TaskState::Running:
            return {State::kRunning};
        case ost::TaskState::Completed:
            return {State::kOver, State::kFinished};
        case ost::TaskState::Failed:
            return {State::kOver, State::kMalfunction};
        case ost::TaskState::Stopped:
            return {State::kOver, State::kStopped};
        default:
            return {};
    }
}

class ProfileOperation final : public Implements<IProfileOperation> {
public:
    explicit ProfileOperation(std::shared_future<result_t> result) : result_(std::move(result)) {}

    // Success means only that the change has ended. Whether it worked is told by GetResult.
    result_t Wait() override { return result_.wait(), sOk; }
    // The zero timeout polls without blocking, so a pending change gives eNotReady.
    result_t GetResult() override {
        return result_.wait_for(std::chrono::seconds(0)) == std::future_status::ready ? result_.get()
                                                                                      : eNotReady;
    }

private:
    // Unlike a plain future, a shared one keeps its value after get(), so GetResult can be called
    // repeatedly.
    const std::shared_future<result_t> result_;
};

// Makes changes one at a time. The destructor waits for all of them.
class Changes {
public:
    explicit Changes(IServiceLocator& locator)
        : pool_(Make<product_platform::ThreadPoolImpl>(locator, 1, kIdleTimeout)) {}
    ~Changes() { std::ignore = pool_->WaitForAllTasks(); }

    result_t Push(std::function<result_t()> change, ITaskProfile::Operation& operation) {
        // A promise can't be copied. Holding it through a shared pointer keeps the task copyable
        // and the promise alive until the task has run.
        const auto result = std::make_shared<std::promise<result_t>>();
        const result_t pushed = pool_->AddTask([result, change = std::move(change)] {
            // The change's result travels only through the promise. The pool itself is told 0 in
            // any case.
            result->set_value(Guarded(ModuleTracer(), change));
            return 0;
        });
        // If the pool refuses the task, the caller's operation stays untouched.
        if (Succeeded(pushed)) operation = Make<ProfileOperation>(result->get_future());
        return pushed;
    }

private:
    static constexpr std::uint32_t kIdleTimeout = 200;
    const InterfacePtr<product_platform::ThreadPoolImpl> pool_;
};

// A profile's name with the calls that need it. Queued changes take a copy, so the name outlives
// the TaskProfile. The task manager is only referenced and must outlive each copy.
struct StoredProfile {
    result_t Read(ost::Serializable& record) const {
        return OstrelErrorToTuvaResult(taskManager.GetProfileInfo(name, record));
    }
    result_t Write(const ost::Serializable& record) const {
        return OstrelErrorToTuvaResult(
            taskManager.SetProfileInfo(name, record, nullptr, ost::ITaskManager::kStoreNow));
    }
    result_t IsEnabled(bool& enabled) const {
        return OstrelErrorToTuvaResult(taskManager.QueryProfileFlag(name, enabled));
    }

    // Lets the callback see the current flag and change it. If it turns true into false, the
    // profile is disabled. If it fails or leaves the flag alone, its own result is returned and
    // nothing is written.
    result_t Switch(IProfileSwitch& callback) const {
        bool before = false;
        Check(IsEnabled(before));
        bool enabled = before;
        const result_t result = callback.OnModify(enabled);
        if (Failed(result) || enabled == before) return result;
        return OstrelErrorToTuvaResult(taskManager.EnableProfile(name, enabled, false, nullptr));
    }
    // Writes only what the mask selects. The mask replaces one that the provider may have put into
    // the record.
    result_t Apply(std::uint32_t members, ITaskSettingsProvider& provider) const {
        ost::cCfg configuration;
        Check(provider.GetSettings(configuration));
        configuration.overrideMask = members;
        // The enabled flag and the level are fields beside the settings, and have bits of their
        // own to add.
        if (members & ost::kSettingsMember) configuration.overrideMask |= ost::kSwitchAndLevel;
        return Write(configuration);
    }

    ost::ITaskManager& taskManager;
    std::string name;
};

// Shares the queue with its provider, so the queue survives the provider while a profile is in
// use. Releasing the last owner runs the destructor of Changes, which can block until queued work
// is done.
class TaskProfile final : public Implements<ITaskProfile> {
public:
    TaskProfile(StoredProfile stored, std::shared_ptr<Changes> changes)
        : stored_(std::move(stored)), changes_(std::move(changes)) {}

    result_t GetTextValue(std::string_view name, string16_t& text) override {
        cProfileEx profile;
        const result_t result = stored_.Read(profile);
        if (Failed(result)) return result;
        // The first entry with the name wins. Without one, the caller's text is left as it was.
        for (const ost::cProfileEntry& entry : profile.entries)
            if (entry.name.Equals(name)) return text.assign(entry.value), sOk;
        return eNotFound;
    }
    result_t GetSettings(TaskProfileSettings& settings) override {
        ost::cCfg configuration;
        const result_t result = stored_.Read(configuration);
        if (Succeeded(result)) settings = {configuration.enabled != 0, configuration.level};
        return result;
    }
    result_t GetSessionStateInfo(TaskSessionState& state) override {
        ost::cProfileBase task;
        const result_t result = stored_.Read(task);
        if (Succeeded(result)) state = SessionStateOf(task.state);
        return result;
    }
    result_t RequestState(ost::TaskRequest request) override {
        return OstrelErrorToTuvaResult(
            stored_.taskManager.SetProfileState(stored_.name, request, nullptr, 0, 0));
    }

    result_t ModifyAsync(IProfileSwitch* callback, Operation& operation) override {
        if (!callback) return eInvalidArgument;
        // The task may run after this call has returned or the profile is gone, so it keeps its
        // own copy of the stored profile and its own pointer to the callback. It must not hold the
        // queue itself: a last release on the pool's thread would make that thread wait for its
        // own task.
        return changes_->Push(
            [stored = stored_, kept = InterfacePtr(callback)] { return stored.Switch(*kept); }, operation);
    }
    result_t ApplySettings(std::uint32_t options, ITaskSettingsProvider* provider,
                           Operation& operation) override {
        if (!provider) return eInvalidArgument;
        // The options become the member mask in StoredProfile::Apply.
        return changes_->Push([stored = stored_, options,
                               kept = InterfacePtr(provider)] { return stored.Apply(options, *kept); },
                              operation);
    }
    // Hands the configuration to the modifier as serialized bytes and stores what comes back. The
    // write is the last step, so a failure to read, modify or parse leaves the stored profile
    // unchanged.
    result_t ModifyConfiguration(const Modifier& modify) override {
        return Guarded(ModuleTracer(), [&] {
            ost::SerializablePtr configuration(std::make_unique<ost::cCfg>());
            Check(stored_.Read(*configuration));
            ost::Blob bytes;
            Check(OstrelErrorToTuvaResult(ost::Serialize(*configuration, bytes)));
            if (const result_t modified = modify(bytes); Failed(modified)) return modified;
            Check(OstrelErrorToTuvaResult(ost::Deserialize(configuration, bytes)));
            return stored_.Write(*configuration);
        });
    }

private:
    const StoredProfile stored_;
    const std::shared_ptr<Changes> changes_;
};

// Adds matching profiles in depth-first order, parents before children. An empty type matches
// everything. Children are searched even if their parent doesn't match.
void CollectTasks(const cProfileEx& profile, std::string_view type, vector_t<TaskDescriptor>& tasks) {
    if (type.empty() || profile.type.Equals(type))
        tasks.push_back({string8_t(ost::ToUtf8(profile.name)), string8_t(ost::ToUtf8(profile.type))});
    for (const cProfileEx& child : profile.children) CollectTasks(child, type, tasks);
}

class TuvaTmProvider final : public Implements<ITaskManager2, IIdle<0x93C8F9F5>> {
public:
    static constexpr ClassId kClassId{ITaskManager2::kServiceKey};

    explicit TuvaTmProvider(IServiceLocator& locator) : changes_(std::make_shared<Changes>(locator)) {
        taskManager_ = &ost::GetTaskManager(locator);
    }

    result_t GetTaskList(std::string_view type, vector_t<TaskDescriptor>& tasks) override {
        // Cleared before reading, so that a failure leaves an empty list and not an old one.
        tasks.clear();
        cProfileEx product;
        // The tasks hang below this root profile. The root is itself listed if the type is empty
        // or matches.
        const result_t result = StoredProfile{*taskManager_, "Product"}.Read(product);
        if (Succeeded(result)) CollectTasks(product, type, tasks);
        return result;
    }
    result_t GetProfileNames(vector_t<string8_t>& names) override {
        names.clear();
        vector_t<TaskDescriptor> tasks;
        const result_t result = GetTaskList({}, tasks);
        // After a failure the list is empty, so no names are added.
        for (TaskDescriptor& task : tasks) names.push_back(std::move(task.taskName));
        return result;
    }
    result_t GetTaskProfile(std::string_view name, InterfacePtr<ITaskProfile>& profile) override {
        StoredProfile stored{*taskManager_, std::string(name)};
        bool enabled;
        // Only tests whether the task manager answers for this name. The flag's value is not used.
        const result_t result = stored.IsEnabled(enabled);
        if (Succeeded(result)) profile = Make<TaskProfile>(std::move(stored), changes_);
        return result;
    }

private:
    const std::shared_ptr<Changes> changes_;
    ost::ITaskManager* taskManager_ = nullptr;
};

}  // namespace

extern const product_platform::ServiceObject kTuvaTmProvider =
    product_platform::ServiceObject::Of<TuvaTmProvider>();

// Wraps a modifier of typed settings into one that works on bytes. An error from it is returned
// before the bytes are rewritten, which makes ModifyConfiguration stop without storing.
result_t ModifyProfileSettings(IServiceLocator& locator, std::string_view name,
                               const SettingsModifier& modify) {
    InterfacePtr<ITaskProfile> profile;
    Check(Get<ITaskManager2>(locator, ITaskManager2::kServiceKey)->GetTaskProfile(name, profile));
    return profile->ModifyConfiguration([&](ost::Blob& bytes) {
        ost::SerializablePtr config(std::make_unique<ost::cCfg>());
        result_t result = TUVA_TRY(ModuleTracer(), OstrelErrorToTuvaResult(ost::Deserialize(config, bytes)));
        if (Succeeded(result)) result = modify(config.As<ost::cCfg>()->settings);
        if (Failed(result)) return result;
        return TUVA_TRY(ModuleTracer(), OstrelErrorToTuvaResult(ost::Serialize(*config, bytes)));
    });
}

}  // namespace bl::product
