#include <algorithm>

#include "bl/crypto/operation.h"
#include "change_reasons.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/services.h"

namespace huxwend_common::secure_desktop {
namespace {

using namespace ost;

constexpr std::string_view kProduct = "Product";

bool IsParentalControlProfile(std::string_view name) {
    return name == "ParCtl";
}

bool IsTask(const cProfile& profile) {
    return profile.temporary == 0 && profile.name != u"Product" && profile.name != u"Protection";
}

bool IsTemporaryTask(const cProfile& profile) {
    constexpr std::int32_t kTemporary = 5;
    return IsTask(profile) && profile.kind == kTemporary && profile.persistent == 0;
}

Reason ReasonForProfileDisable(std::string_view name) {
    if (name == "ProtectionAndControls") return Reason::DisableProtectionAndControls;
    if (name.empty()) return Reason::DisableControlProfile;
    return IsProtectionProfile(name) ? Reason::DisableProtectionProfile : Reason::ChangeSettings;
}

const PasswordProtectionSettings& PasswordProtectionOf(const cProfile& profile, const char* which) {
    if (const auto* const settings = profile.cfg.settings.As<cBLSettings>())
        return settings->passwordProtection;
    throw tuva::CheckResultFailedException(tuva::eInvalidType)
        << "uncorrect type bl settings for " << which << " profile";
}

// Collects the reasons for one record. Clients choose the name and kind in the record, and how they spell the
// profile's name, so the reasons depend on the stored profile.
class Judge {
public:
    Judge(tuva::IServiceLocator& locator, tuva::ITracer* tracer)
        : locator_(locator),
          operation_(tracer, "secure_desktop::SecurityController::SecurityControllerByProfile",
                     "GetActualReasons") {}

    void ByRecord(std::string_view name, const Serializable* record) {
        if (const auto* const profiles = Cast<cProfileEx>(record)) return ByProfiles(name, *profiles);
        if (const auto* const profile = Cast<cProfile>(record)) return ByProfile(name, *profile);
        if (const auto* const configs = Cast<cCfgEx>(record)) return ByConfigs(name, *configs);
        if (const auto* const config = Cast<cCfg>(record)) return ByConfig(name, *config);
        if (Cast<cBLSettings>(record)) return ByProductSettings(name);
        if (record)
            operation_.Trace("iid not mapped, using without settings: iid:",
                             tuva::trace::WriteHex32{static_cast<std::uint32_t>(record->GetTypeId())});
        WithoutSettings(name);
    }

    Reasons reasons;

private:
    void ByProfiles(std::string_view name, const cProfileEx& wanted) {
        operation_.Trace("by cProfileEx settings");
        ByProfile(name, wanted);
        for (const cProfileEx& child : wanted.children) ByProfiles(ToUtf8(child.name), child);
    }

    void ByProfile(std::string_view name, const cProfile& wanted) {
        if (name.empty()) return;
        operation_.Trace("by cProfile settings");
        if (!IsControlled(name)) return;
        cProfile stored;
        const tuva::result_t read = Read(name, stored);
        if (IsTemporaryTask(wanted) &&
            (read == tuva::eNotFound || (Succeeded(read) && IsTemporaryTask(stored))))
            return Note("checking profile skipped: with task temporary;", name);
        tuva::Check(read);
        AddChange(name);
        AddDisabling(name, stored, wanted.cfg);
        if (!stored.name.Equals(kProduct)) return;
        const auto& protection = PasswordProtectionOf(wanted, "new");
        if (Failed(Compare(protection, PasswordProtectionOf(stored, "old"))))
            Add(Reason::ChangePasswordProtection, "request to change password protection:", name);
    }

    void ByConfigs(std::string_view name, const cCfgEx& wanted) {
        operation_.Trace("by cCfgEx settings");
        ByConfig(name, wanted);
        for (const cCfgEx& child : wanted.children) ByConfigs(ToUtf8(child.name), child);
    }

    void ByConfig(std::string_view name, const cCfg& wanted) {
        if (name.empty()) return;
        operation_.Trace("by Cfg settings");
        if (cProfile stored; AddChangeOfStored(name, stored)) AddDisabling(name, stored, wanted);
    }

    void ByProductSettings(std::string_view name) {
        operation_.Trace("by cBLSettings settings");
        if (name == kProduct) return AddChange(name);
        Note("using without settings;", name);
        WithoutSettings(name);
    }

    void WithoutSettings(std::string_view name) {
        operation_.Trace("without settings");
        cProfile stored;
        AddChangeOfStored(name, stored);
    }

    // Returns false if the profile needs no approval.
    bool AddChangeOfStored(std::string_view name, cProfile& stored) {
        if (!IsControlled(name)) return false;
        tuva::Check(Read(name, stored));
        if (IsTemporaryTask(stored))
            return Note("checking profile skipped: with task temporary;", name), false;
        AddChange(name);
        return true;
    }

    bool IsControlled(std::string_view name) const {
        if (!IsParentalControlProfile(name)) return true;
        Note("checking profile skipped: with profile not controlled;", name);
        return false;
    }

    tuva::result_t Read(std::string_view name, cProfile& stored) const {
        return ost_tuva::OstrelErrorToTuvaResult(GetTaskManager(locator_).GetProfileInfo(name, stored));
    }

    void AddChange(std::string_view name) {
        Add(Reason::ChangeSettings, "request to change settings:", name);
    }

    void AddDisabling(std::string_view name, const cProfile& stored, const cCfg& wanted) {
        if (stored.cfg.enabled && !wanted.enabled)
            Add(ReasonForProfileDisable(ToUtf8(stored.name)), "request to disable profile:", name);
    }

    void Add(Reason reason, const char* what, std::string_view name) {
        reasons.push_back(reason);
        Note(what, name);
    }

    void Note(const char* what, std::string_view name) const {
        operation_.Trace(what, " profile name = '", name, "'");
    }

    tuva::IServiceLocator& locator_;
    const Operation operation_;
};

}  // namespace

bool IsProtectionProfile(std::string_view name) {
    constexpr std::string_view kProfiles[] = {"Protection",
                                              "File_Monitoring",
                                              "Mail_Monitoring",
                                              "Web_Monitoring",
                                              "httpscan",
                                              "ids",
                                              "ParCtl",
                                              "AntiBannerTask",
                                              "Firewall",
                                              "KeyboardAuthorization",
                                              "ExploitPrevention",
                                              "BehaviorDetection",
                                              "RemediationEngine",
                                              "HipsTask",
                                              "AMSI"};
    return std::ranges::count(kProfiles, name) != 0;
}

SecurityControllerByProfile::SecurityControllerByProfile(tuva::IServiceLocator& locator)
    : locator_(&locator), tracer_(tuva::Get<tuva::ITracer>(locator)) {}

Reasons SecurityControllerByProfile::GetActualReasons(std::string_view name,
                                                      const Serializable* record) const {
    Judge judge(*locator_, tracer_.get());
    judge.ByRecord(name, record);
    return std::move(judge.reasons);
}

void SecurityControllerByProfile::GetActualReasonsOfProfiles(std::span<const ProfileChange> profiles,
                                                             Reasons& reasons) const {
    for (const auto& [name, blob] : profiles) {
        SerializablePtr record;
        tuva::Check(ost_tuva::OstrelErrorToTuvaResult(Deserialize(record, blob)));
        std::ranges::copy(GetActualReasons(name, record.get()), std::back_inserter(reasons));
    }
}

}  // namespace huxwend_common::secure_desktop
