#include "bl/product/task_profiles.h"

#include "bl/core/package.h"
#include "ostrel/records/profile.h"
#include "ostrel/services.h"

namespace bl::product {
namespace {

using namespace tuva;
using ost::cProfileEx;
using ost_tuva::OstrelErrorToTuvaResult;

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

class TaskProfile final : public Implements<ITaskProfile> {
public:
    TaskProfile(ost::ITaskManager& taskManager, std::string_view name)
        : taskManager_(taskManager), name_(name) {}

    result_t GetText(std::string_view name, string16_t& text) override {
        cProfileEx profile;
        const result_t result = Read(profile);
        if (Failed(result)) return result;
        for (const ost::cProfileEntry& entry : profile.entries)
            if (entry.name.Equals(name)) return text.assign(entry.value), sOk;
        return eNotFound;
    }
    result_t IsEnabled(bool& enabled) override {
        return OstrelErrorToTuvaResult(taskManager_.QueryProfileFlag(name_, enabled));
    }
    result_t GetSessionState(TaskSessionState& state) override {
        ost::cProfileBase task;
        const result_t result = Read(task);
        if (Succeeded(result)) state = SessionStateOf(task.state);
        return result;
    }
    result_t RequestState(ost::TaskRequest request) override {
        return OstrelErrorToTuvaResult(taskManager_.SetProfileState(name_, request, nullptr, 0, 0));
    }
    result_t Modify(IProfileSwitch* callback) override {
        bool enabled = false;
        result_t result = IsEnabled(enabled);
        const bool before = enabled;
        if (Succeeded(result)) result = callback->OnModify(enabled);
        if (Failed(result) || enabled == before) return result;
        return OstrelErrorToTuvaResult(taskManager_.EnableProfile(name_, enabled, false, nullptr));
    }
    result_t GetConfig(ost::Blob& config) override {
        ost::cCfg stored;
        const result_t result = Read(stored);
        return Failed(result) ? result : OstrelErrorToTuvaResult(ost::Serialize(stored, config));
    }
    result_t SetConfig(const ost::Blob& config) override {
        ost::SerializablePtr wanted(std::make_unique<ost::cCfg>());
        const result_t result = OstrelErrorToTuvaResult(ost::Deserialize(wanted, config));
        if (Failed(result)) return result;
        return OstrelErrorToTuvaResult(
            taskManager_.SetProfileInfo(name_, *wanted, nullptr, ost::ITaskManager::kStoreNow));
    }

private:
    result_t Read(ost::Serializable& record) {
        return OstrelErrorToTuvaResult(taskManager_.GetProfileInfo(name_, record));
    }

    ost::ITaskManager& taskManager_;
    const std::string name_;
};

void CollectNames(const cProfileEx& profile, vector_t<string8_t>& names) {
    names.emplace_back(std::string_view(ost::ToUtf8(profile.name)));
    for (const cProfileEx& child : profile.children) CollectNames(child, names);
}

class TuvaTmProvider final : public Implements<ITaskManager2> {
public:
    static constexpr ClassId kClassId{ITaskManager2::kServiceKey};

    explicit TuvaTmProvider(IServiceLocator& locator) {
        Check(Get<ost::IOstrelTaskManagerProvider>(locator)->GetTaskManager(taskManager_));
    }

    result_t GetProfileNames(vector_t<string8_t>& names) override {
        cProfileEx product;
        const result_t result = OstrelErrorToTuvaResult(taskManager_->GetProfileInfo("Product", product));
        if (Succeeded(result)) CollectNames(product, names);
        return result;
    }
    result_t GetTaskProfile(std::string_view name, InterfacePtr<ITaskProfile>& profile) override {
        bool enabled;
        const result_t result = OstrelErrorToTuvaResult(taskManager_->QueryProfileFlag(name, enabled));
        if (Succeeded(result)) profile = Make<TaskProfile>(*taskManager_, name);
        return result;
    }

private:
    ost::ITaskManager* taskManager_ = nullptr;
};

}  // namespace

extern const product_platform::ServiceObject kTuvaTmProvider =
    product_platform::ServiceObject::Of<TuvaTmProvider>();

result_t ModifyProfileSettings(IServiceLocator& locator, std::string_view name,
                               const SettingsModifier& modify) {
    InterfacePtr<ITaskProfile> profile;
    Check(Get<ITaskManager2>(locator, ITaskManager2::kServiceKey)->GetTaskProfile(name, profile));
    ost::Blob bytes;
    Check(profile->GetConfig(bytes));

    ost::SerializablePtr config(std::make_unique<ost::cCfg>());
    const result_t read = OstrelErrorToTuvaResult(ost::Deserialize(config, bytes));
    if (Failed(read)) {
        TUVA_TRACE(ModuleTracer(), 300) << "Can't deserialize the configuration of " << name << ": " << read;
        return read;
    }
    const result_t modified = modify(config.As<ost::cCfg>()->settings);
    if (Failed(modified)) return modified;
    const result_t written = OstrelErrorToTuvaResult(ost::Serialize(*config, bytes));
    if (Failed(written)) {
        TUVA_TRACE(ModuleTracer(), 300) << "Can't serialize the configuration of " << name << ": " << written;
        return written;
    }
    return profile->SetConfig(bytes);
}

}  // namespace bl::product
