// Profiles, clients and questions of the task manager. Its tasks are in tasks.cpp.
#include "task_manager.h"

#include "host/framework/store.h"
#include "ostrel/records/bl_settings.h"

namespace host {

using namespace ost;
using ost::error_t;

namespace {

constexpr char kProduct[] = "Product";

// Receives the module's messages about its settings.
class Listener final : public ObjectBase {
public:
    Listener(Object& object, std::function<void()> settingsChanged)
        : ObjectBase(object), settingsChanged_(std::move(settingsChanged)) {}
    error_t OnMessage(const Message& message) override {
        if (message.id == kSettingsChanged) settingsChanged_();
        return sOk;
    }

private:
    const std::function<void()> settingsChanged_;
};

// Checks whether the client shows its windows in this session.
bool IsInSession(Object& client, GuiId gui) {
    std::uint64_t session;
    return gui >= kChooseGui || (GetProperty(client, PropertyId::SessionId, session) == sOk &&
                                 static_cast<std::uint32_t>(session) == static_cast<std::uint32_t>(gui));
}

bool IsUi(Object& client) {
    std::uint64_t type;
    return GetProperty(client, PropertyId::ClientType, type) == sOk && type == 0;
}

}  // namespace

TaskManager::TaskManager(Objects& objects, OstrelRoot& root, tuva::string16_t store)
    : PermanentNode(objects, root.levels()),
      store_(std::move(store)),
      serviceStart_(LocalNow()),
      schedules_([this] { StoreWithin(0); }) {
    if (!store_.empty()) {
        bool whole = false;
        const tuva::result_t loaded =
            LoadStore(store_, [&](std::string_view content) { return whole = Load(content); });
        if (Failed(loaded)) throw tuva::ResultCodeException(loaded, store_ + u" can't be read");
        passwordCopy_.Open(store_ + u".password", profiles_, whole);
    }

    PlainObject* const listener = objects.Add(root.levels(), [this](Object& object) {
        return std::make_unique<Listener>(object, [this] { StoreProductSettings(); });
    });
    std::ignore = listener->CompleteCreation();
    listener_.reset(listener);
    std::ignore = Subscribe(MessageClass::Settings, false, *listener);
    alarm_.Start([this] { return Tick(); });
}

TaskManager::~TaskManager() {
    StopProduct();
    listener_.reset();
    alarm_.Stop();
    JoinFinished();
}

void TaskManager::AddRunner(std::string type, std::shared_ptr<TaskRunner> runner) {
    std::scoped_lock lock(mutex_);
    runners_.insert_or_assign(std::move(type), std::move(runner));
}

void TaskManager::AddProfile(std::string_view parent, cProfileEx profile) {
    std::scoped_lock lock(mutex_);
    profiles_.Find(parent)->children.push_back(std::move(profile));
}

void TaskManager::SetProductLogic(std::shared_ptr<IProductLogic> logic) {
    IProductLogic* const product = logic.get();
    std::promise<void> released;
    logicReleased_ = released.get_future();
    auto release = [logic = std::move(logic), released = std::move(released)](IProductLogic*) mutable {
        logic.reset();
        released.set_value();
    };
    std::scoped_lock lock(mutex_);
    logic_ = {product, std::move(release)};
}

void TaskManager::ReleaseProductLogic() {
    std::shared_ptr<IProductLogic> logic;
    {
        std::scoped_lock lock(mutex_);
        logic_.swap(logic);
    }
    logic.reset();
    logicReleased_.wait();
}

std::shared_ptr<IProductLogic> TaskManager::logic() {
    std::scoped_lock lock(mutex_);
    return logic_;
}

void TaskManager::DropMessageClass(MessageClass messageClass) {
    // Keep schedules due until the next start, because no one receives them now.
    if (messageClass == MessageClass::Schedules) moduleSchedules_ = false;
    std::scoped_lock lock(mutex_);
    dropped_.insert(messageClass);
}

error_t TaskManager::SendMessage(MessageClass messageClass, MessageId id, Object* context, MessageData data) {
    {
        std::scoped_lock lock(mutex_);
        if (dropped_.contains(messageClass)) return sOk;
    }
    return PermanentNode::SendMessage(messageClass, id, context, data);
}

void TaskManager::SendProfile(MessageId id, cProfile profile) {
    profile.cfg.runAs.password.clear();  // clients would receive it unprotected
    std::ignore = SendMessage(MessageClass::Profiles, id, nullptr, &profile);
}

// --- The store ----------------------------------------------------------------------------------------

bool TaskManager::Load(std::string_view content) {
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(content.data()), content.size());
    RegistryKey root;
    tuva::Check(Succeeded(OpenRegistry(bytes, root)));
    stored_.assign(bytes.begin(), bytes.end());
    const RegistryKey *const product = root.Find(u"Product"), *const schedules = root.Find(u"schedules");
    const bool profilesWhole = product && profiles_.Load(*product);
    return schedules && schedules_.Load(*schedules) && profilesWhole;
}

error_t TaskManager::Store(Profiles& profiles) {
    if (store_.empty()) return sOk;
    RegistryKey root;
    WriteProfile(profiles.product(), root);
    schedules_.Save(root.Create(u"schedules"));
    Blob bytes;
    if (const error_t error = SaveRegistry(root, bytes); Failed(error)) return error;
    if (std::ranges::equal(bytes, stored_)) return sOk;
    const tuva::result_t saved =
        SaveStore(store_, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    if (Succeeded(saved)) {
        stored_.swap(bytes);
        passwordCopy_.Follow(profiles);
    }
    return ost_tuva::TuvaResultToOstrelError(saved);
}

Profiles TaskManager::CopyProfiles() {
    std::scoped_lock lock(mutex_);
    return profiles_;
}

error_t TaskManager::Commit(const std::function<error_t(Profiles&)>& change, bool storeNow) {
    std::scoped_lock saving(saving_);
    Profiles changed = CopyProfiles();
    error_t error = change(changed);
    if (Succeeded(error) && storeNow) error = Store(changed);
    if (Failed(error)) return error;
    std::scoped_lock lock(mutex_);
    return change(profiles_);
}

error_t TaskManager::FlushSettings() {
    std::scoped_lock saving(saving_);
    Profiles profiles = CopyProfiles();
    return Store(profiles);
}

// --- Profiles -----------------------------------------------------------------------------------------

error_t TaskManager::GetProfileInfo(std::string_view name, Serializable& record) {
    std::scoped_lock lock(mutex_);
    const cProfileEx* const profile = profiles_.Find(name);
    if (!profile) return eNotFound;
    if (auto* const schedule = Cast<ScheduleSettings>(&record))
        return schedules_.Get(MessageClass::Profiles, ScheduleId(ToUtf8(profile->name)), schedule);
    return ReadPart(*profile, record);
}

error_t TaskManager::SetProfileInfo(std::string_view name, const Serializable& record, Object* client,
                                    std::uint32_t delay) {
    std::string ownName;
    std::int32_t level;
    std::optional<cProfile> switched;
    {
        std::scoped_lock lock(mutex_);
        const cProfileEx* const profile = profiles_.Find(name);
        if (!profile) return eNotFound;
        ownName = ToUtf8(profile->name);
        level = static_cast<std::int32_t>(profile->cfg.level);
        const cProfile stored = *profile;
        cProfile changed = stored;
        if (const error_t error = ChangePart(changed, record); Failed(error)) return error;
        if (Compare(changed, stored) == sOk) return sOk;
        if (client && changed.cfg.enabled != stored.cfg.enabled) switched = changed;
    }
    // Not under the lock: the module may ask for the old settings while it customizes the new ones.
    const SerializablePtr wanted(record.Clone());
    Customize(ownName, *wanted, level);
    std::optional<cCfg> amended;
    if (switched && Succeeded(ChangePart(*switched, *wanted))) amended = CustomizeSwitch(*switched);

    cProfile before, after;
    const auto change = [&](Profiles& profiles) {
        cProfileEx* const profile = profiles.Find(name);
        if (!profile) return eNotFound;
        before = *profile;
        error_t error = ChangePart(*profile, *wanted);
        if (Succeeded(error) && amended) error = ChangePart(*profile, *amended);
        after = *profile;
        return error;
    };
    if (const error_t error = Commit(change, delay == kStoreNow); Failed(error)) return error;
    ProfileChanged(before, after);
    if (delay != kStoreNow && delay != kStoreLater) StoreWithin(delay);
    return sOk;
}

void TaskManager::Customize(const std::string& name, Serializable& record, std::int32_t level) {
    cCfg* config = Cast<cCfg>(&record);
    if (auto* const profile = Cast<cProfile>(&record)) {
        CustomizeOne(name, record, level, CustomizeReason::Profile);
        config = &profile->cfg;
    }
    if (config) {
        if (config->settings && (config->overrideMask & kSettingsMember))
            CustomizeOne(name, *config->settings, level, CustomizeReason::SettingsChange);
        return;
    }
    const bool isSchedule = record.isBasedOn(cTaskSchedule::kTypeId);
    CustomizeOne(name, record, level,
                 isSchedule ? CustomizeReason::Schedule : CustomizeReason::SettingsChange);
}

void TaskManager::CustomizeOne(const std::string& name, Serializable& settings, std::int32_t level,
                               CustomizeReason reason) {
    const auto product = logic();
    if (!product) return;
    // If customizing fails, the settings are used as they are.
    const error_t error = product->CustomizeSettings(name, settings, level, reason, nullptr);
    if (Failed(error)) {
        TUVA_TRACE(tuva::ModuleTracer(), 300)
            << "Settings of " << name << " are not customised, error " << tuva::trace::hex << Code(error);
    }
}

std::optional<cCfg> TaskManager::CustomizeSwitch(const cProfile& switched) {
    cCfg config = switched.cfg;
    CustomizeOne(ToUtf8(switched.name), config, static_cast<std::int32_t>(config.level),
                 CustomizeReason::SettingsChange);
    if (ost::Compare(config, switched.cfg) == sOk) return std::nullopt;
    config.overrideMask = kAllConfigMembers | kSwitchAndLevel;
    return config;
}

// Applies a profile's change to everything that depends on it.
void TaskManager::ProfileChanged(const cProfile& before, const cProfile& after) {
    const std::string name = ToUtf8(after.name);
    const SerializablePtr &oldSettings = before.cfg.settings, &settings = after.cfg.settings;
    const bool settingsChanged = settings && (!oldSettings || Failed(ost::Compare(*oldSettings, *settings)));
    if (const auto product = settingsChanged && name == kProduct ? logic() : nullptr)
        if (Succeeded(product->SetSettings(*settings)) && TakeProductSettings()) StoreWithin(0);
    const bool switched = before.cfg.enabled != after.cfg.enabled;
    if (switched || Failed(ost::Compare(before.cfg.schedule, after.cfg.schedule))) Arm(name);
    if (switched && after.persistent && delayedTasksStarted_)
        std::ignore = after.cfg.enabled ? Start(name, false, nullptr) : Stop(name, 0);
    SendProfile(settingsChanged ? kProfileSettingsChanged : kProfileModified, after);
}

// The module also changes its settings by itself, and may return old ones while it receives new ones.
bool TaskManager::TakeProductSettings() {
    std::uint64_t question;
    {
        std::scoped_lock lock(mutex_);
        question = ++settingsAsked_;
    }
    const auto product = logic();
    cBLSettings settings;
    if (!product || Failed(product->GetSettings(settings))) return false;
    std::scoped_lock lock(mutex_);
    if (question < settingsTaken_) return false;  // a newer answer was faster
    settingsTaken_ = question;
    Serializable& known = *profiles_.product().cfg.settings;
    return ost::Compare(known, settings) != sOk && Succeeded(known.Assign(settings, false));
}

void TaskManager::StoreProductSettings() {
    std::ignore = TakeProductSettings();
    if (Failed(FlushSettings())) StoreWithin(kPauseAfterFailure);
}

error_t TaskManager::EnableProfile(std::string_view name, bool enabled, bool recursive, Object* client) {
    std::map<String, cCfg> amended;
    const auto customize = [&](cProfileEx& profile) {
        if (std::exchange(profile.cfg.enabled, enabled) == enabled) return;
        if (auto config = CustomizeSwitch(profile)) amended.emplace(profile.name, std::move(*config));
    };
    if (cProfileEx tree; client && Succeeded(GetProfileInfo(name, tree)))
        recursive ? Profiles::Visit(tree, customize) : customize(tree);

    std::vector<std::pair<cProfile, cProfile>> changes;
    const auto enable = [&](cProfileEx& profile) {
        const cProfile before = profile;
        profile.cfg.enabled = enabled;
        const auto config = amended.find(profile.name);
        const bool isAmended = config != amended.end() && Succeeded(ChangePart(profile, config->second));
        if (isAmended || before.cfg.enabled != profile.cfg.enabled) changes.emplace_back(before, profile);
    };
    const error_t error = Commit([&](Profiles& profiles) {
        cProfileEx* const profile = profiles.Find(name);
        if (!profile) return eNotFound;
        changes.clear();
        recursive ? Profiles::Visit(*profile, enable) : enable(*profile);
        return sOk;
    });
    if (Failed(error)) return error;
    for (const auto& [before, after] : changes) ProfileChanged(before, after);
    return sOk;
}

error_t TaskManager::QueryProfileFlag(std::string_view name, bool& enabled) {
    std::scoped_lock lock(mutex_);
    const cProfileEx* const profile = profiles_.Find(name);
    if (!profile) return eNotFound;
    enabled = profile->cfg.enabled;
    return sOk;
}

error_t TaskManager::DeleteProfile(std::string_view name, Object*) {
    std::vector<std::string> names;
    {
        std::scoped_lock lock(mutex_);
        cProfileEx* const profile = profiles_.Find(name);
        if (!profile) return eNotFound;
        if (profile == &profiles_.product()) return eProhibited;
        Profiles::Visit(*profile, [&](cProfileEx& each) { names.push_back(ToUtf8(each.name)); });
    }
    std::vector<std::string> interrupted;
    for (const std::string& each : names)
        if (Stop(each, winapi::INFINITE) == sOk) interrupted.push_back(each);
    std::optional<cProfileEx> removed;
    const error_t error =
        Commit([&](Profiles& profiles) { return (removed = profiles.Remove(name)) ? sOk : eNotFound; });
    if (Failed(error)) {
        for (const std::string& each : interrupted) std::ignore = Start(each, false, nullptr);
        return error;
    }
    for (const std::string& each : names)
        std::ignore = schedules_.Delete(MessageClass::Profiles, ScheduleId(each));
    SendProfile(kProfileDeleted, *removed);
    return sOk;
}

error_t TaskManager::CloneProfile(std::string_view parentName, cProfile& profile, std::uint32_t, Object*) {
    cProfileEx clone;
    const error_t error = Commit([&](Profiles& profiles) {
        cProfileEx* const parent = profiles.Find(parentName);
        if (!parent) return eNotFound;
        String name = profile.name;
        for (int number = 1; name.empty() || profiles.Find(ToUtf8(name)); ++number) {
            if (!profile.name.empty()) return eAlreadyExists;
            name = parent->name;
            name += "$" + std::to_string(number);
        }
        clone = {};
        std::ignore = clone.Assign(static_cast<const cProfile&>(*parent), false);
        clone.name = name;
        clone.taskId = -1;
        clone.state = TaskState::NeverRun;
        clone.result = clone.lastRunTime = 0;
        parent->children.push_back(clone);
        return sOk;
    });
    if (Failed(error)) return error;
    profile = clone;
    SendProfile(kProfileCreated, profile);
    return sOk;
}

error_t TaskManager::ExchangeProfileObject(std::string_view name, std::int32_t, bool, Serializable& record) {
    cProfileEx fresh;
    {
        std::scoped_lock lock(mutex_);
        const cProfileEx* const profile = profiles_.Find(name);
        if (!profile) return eNotFound;
        fresh.type = profile->type;
        fresh.name = profile->name;
    }
    fresh.cfg = DefaultConfig(fresh.type);
    return ReadPart(fresh, record);
}

// --- Clients, questions, and other calls --------------------------------------------------------------

error_t TaskManager::RegisterClient(Object& client) {
    {
        std::scoped_lock lock(mutex_);
        if (!clients_.insert(&client).second) return eAlreadyExists;
    }
    if (IsUi(client)) std::ignore = SendMessage(MessageClass::Core, kGuiConnected, nullptr, &client);
    return sOk;
}

error_t TaskManager::UnregisterClient(Object& client) {
    {
        std::scoped_lock lock(mutex_);
        if (!clients_.erase(&client)) return eNotFound;
    }
    if (IsUi(client)) std::ignore = SendMessage(MessageClass::Core, kGuiDisconnected, nullptr, &client);
    return sOk;
}

error_t TaskManager::AskAction(std::uint32_t, ActionId id, Serializable* record) {
    GuiId gui = kChooseGui;
    std::uint32_t waitForGui = 0;
    error_t answer = eNotHandled;
    if (const auto product = logic()) answer = product->AskAction(nullptr, id, record, &gui, &waitForGui);
    if (answer != eNotHandled) return answer;
    Message question{.messageClass = MessageClass::Questions,
                     .id = MessageId{static_cast<std::uint32_t>(id)},
                     .object = this};
    if (record) question.data = record;
    const error_t decision =
        objects_.Send(levels(), question, [&](Object& client) { return IsInSession(client, gui); });
    return decision == sDecided ? sDecided : eNotHandled;
}

error_t TaskManager::Initialize(std::uint32_t) {
    Later(0, [this] { std::ignore = StartProduct(); });
    return sOk;
}

error_t TaskManager::StartDelayedServices() {
    const auto product = logic();
    tuva::InterfacePtr<tuva::IObject> service;  // released at once, because all tasks run as the service
    const error_t error =
        product ? product->QueryService(0, 0, "CryptoHelperService", service.PutVoid()) : eNotHandled;
    return error == eNotHandled ? sOk : error;
}

ITaskScheduler* TaskManager::GetService(std::string_view name) {
    return name == "scheduler" ? &schedules_ : nullptr;
}

}  // namespace host
