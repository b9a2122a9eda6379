// Finds the main reason for a change, and asks for approval. Keeps nothing between calls.
#include <algorithm>

#include "bl/core/package.h"
#include "bl/crypto/operation.h"
#include "change_reasons.h"
#include "ostrel/tm_facade.h"

namespace huxwend_common::secure_desktop {
namespace {

using tuva::result_t;
using Mode = secure_desktop_request_mode;

bool RequestSecureDesktop(tuva::IServiceLocator& locator, Reason reason, Mode mode) {
    tuva::InterfacePtr<ISecureDesktopController> controller;
    CheckOk(tuva::GetInterfaceNoThrow(locator, controller));
    std::int32_t verdict = 0;
    CheckOk(controller->RequestSecureDesktop(reason, mode, nullptr, verdict));
    return verdict != 0;
}

struct ReasonList {
    const Reasons& reasons;

    friend void operator<<(tuva::trace::TraceStream& out, const ReasonList& list) {
        out << "[ ";
        const char* separator = "";
        for (const Reason reason : list.reasons)
            out << std::exchange(separator, ",") << static_cast<std::int32_t>(reason);
        out << " ]";
    }
};

Reason Weightiest(const Reasons& reasons) {
    using enum Reason;
    const auto has = [&](Reason reason) { return std::ranges::count(reasons, reason) != 0; };
    if (has(ChangePasswordProtection)) return ChangePasswordProtection;
    if (has(DisableProtectionAndControls) || (has(DisableProtectionProfile) && has(DisableControlProfile)))
        return DisableProtectionAndControls;
    if (has(DisableProtectionProfile)) return DisableProtectionProfile;
    return has(DisableControlProfile) ? DisableControlProfile : ChangeSettings;
}

Reason GetAggregatedReason(const Reasons& reasons, tuva::ITracer* tracer) {
    const Operation operation(tracer, "secure_desktop::`anonymous-namespace'", __func__);
    operation.Trace("reasons = ", ReasonList{reasons});
    const Reason reason = Weightiest(reasons);
    operation.Trace("aggregated reason = ", reason);
    return reason;
}

Mode ModeOf(const AggregatedSettingsChange& changes) {
    return std::ranges::count(changes.further, changes.kForAdministrators, &tuva::any_struct_t::GetSerId)
               ? Mode::AdminPassword
               : Mode::Default;
}

class SecurityController final
    : public tuva::Implements<ISecurityController, ost::IOstrelTmFacadeSecurityController> {
public:
    static constexpr tuva::ClassId kClassId{0x81EFC0E8};

    explicit SecurityController(tuva::IServiceLocator& locator)
        : locator_(&locator),
          tracer_(tuva::Get<tuva::ITracer>(locator)),
          bySettings_(locator),
          byProfile_(locator) {}

    // --- For the host's clients

    result_t IsApprovedChangeSettings(SettingsReference settings, bool& approved) override {
        const Operation operation(tracer_.get(), kName, __func__);
        return operation.Run([&] {
            operation.Trace("by settings");
            approved = RequestSecureDesktop(*locator_, bySettings_.GetActualReason(settings), Mode::Default);
            operation.Trace("approved = ", approved);
        });
    }

    result_t IsApprovedChangeAggregatedSettings(const AggregatedSettingsChange& changes,
                                                bool& approved) override {
        const Operation operation(tracer_.get(), kName, __func__);
        return operation.Run([&] {
            operation.Trace("by aggregated settings");
            Reasons reasons;
            reasons.reserve(2 * changes.profiles.size() + changes.settings.size());
            byProfile_.GetActualReasonsOfProfiles(changes.profiles, reasons);
            for (const tuva::any_struct_t& settings : changes.settings)
                reasons.push_back(bySettings_.GetActualReason(SettingsReference(settings)));

            const bool nothing = reasons.empty() && changes.second.empty() && changes.third.empty() &&
                                 changes.fourth.empty() && changes.further.empty();
            operation.Trace(nothing ? "secure desktop skipped for this changes"
                                    : "request to change settings");
            approved = nothing || RequestSecureDesktop(*locator_, GetAggregatedReason(reasons, tracer_.get()),
                                                       ModeOf(changes));
            operation.Trace("approved = ", approved);
        });
    }

    result_t GetReasonForChangeSettings(std::string_view profileName, const ost::Blob& profile,
                                        std::optional<Reason>& reason) override {
        return Operate(tracer_.get(), kName, __func__, [&] {
            if (const auto found = FindReason(profileName, ost::BlobObjectHolder::In(profile).record().get()))
                reason = found;
        });
    }

    result_t IsApprovedOther(bool& approved) override { return approved = true, tuva::sOk; }

    // --- For facades of user interfaces

    result_t IsSetProfileInfoApproved(std::string_view profile, const ost::Serializable& info) override {
        const Operation operation(tracer_.get(), kName, __func__);
        return operation.Run([&] {
            operation.Trace("by profile");
            const auto reason = FindReason(profile, &info);
            if (!reason) operation.Trace(" not reasons for secure desktop, operation approved");
            const bool approved = !reason || RequestSecureDesktop(*locator_, *reason, Mode::Default);
            operation.Trace("approved = ", approved);
            return approved ? tuva::sOk : tuva::sFalse;
        });
    }

    result_t IsExitApproved() override {
        const Operation operation(tracer_.get(), kName, __func__);
        return operation.Run([&] {
            operation.Trace("");
            return RequestSecureDesktop(*locator_, Reason::Exit, Mode::Default) ? tuva::sOk : tuva::sFalse;
        });
    }

    result_t IsGetProfileInfoApproved(std::string_view, const ost::Serializable&) override {
        return tuva::sOk;
    }
    result_t IsCloneProfileApproved(std::string_view) override { return tuva::sOk; }
    result_t IsDeleteProfileApproved(std::string_view) override { return tuva::sOk; }
    result_t IsSetProfileStateApproved(std::string_view, ost::TaskRequest) override { return tuva::sOk; }

private:
    static constexpr char kName[] = "secure_desktop::SecurityController";

    std::optional<Reason> FindReason(std::string_view name, const ost::Serializable* record) const {
        const Operation operation(tracer_.get(), kName, "GetReasonForChangeSettings");
        operation.Trace("profile name = ", name);
        const Reasons reasons = byProfile_.GetActualReasons(name, record);
        if (!reasons.empty()) return GetAggregatedReason(reasons, tracer_.get());
        operation.Trace("empty reason");
        return std::nullopt;
    }

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const SecurityControllerBySettings bySettings_;
    const SecurityControllerByProfile byProfile_;
};

}  // namespace
}  // namespace huxwend_common::secure_desktop

namespace bl::security {
using product_platform::ServiceObject;
extern const ServiceObject kSecurityController =
    ServiceObject::Of<huxwend_common::secure_desktop::SecurityController>();
}  // namespace bl::security
