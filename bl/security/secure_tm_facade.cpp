#include "bl/security/secure_tm_facade.h"

#include "bl/core/package.h"
#include "bl/security/security_controller.h"
#include "caller.h"
#include "ostrel/tm_facade_proxy.h"

namespace secure_Ostrel_tm_facade {
namespace {

using namespace ost;
using huxwend_common::secure_desktop::ISecurityController;
using tuva::InterfacePtr;
using tuva::result_t;

// Forwards calls, some only after a check. The inner facade itself asks for approval of the exit.
class SecureOstrelTmFacade final : public tuva::Implements<TmFacadeProxy> {
public:
    SecureOstrelTmFacade(tuva::IServiceLocator& locator, std::uint32_t clientProcessId,
                         ITmFacadeAuthorizer& authorizer)
        : tracer_(tuva::Get<tuva::ITracer>(locator)),
          controller_(tuva::Get<ISecurityController>(locator)),
          authorizer_(&authorizer) {
        InterfacePtr<IOstrelTmClientFacadeFactory> factory;
        tuva::Check(tuva::GetInterfaceNoThrow(locator, factory));
        tuva::Check(factory->CreateTmFacade(clientProcessId, {}, inner_));
        TUVA_TRACE(tracer(), 700) << "SecureOstrelTmFacade created";
    }
    ~SecureOstrelTmFacade() override { TUVA_TRACE(tracer(), 700) << "SecureOstrelTmFacade destroyed"; }

    result_t QueryInterface(tuva::InterfaceId iid, void** out) override {
        if (iid == IOstrelMessageReceiver::kIid) return *out = nullptr, tuva::eInterfaceNotSupported;
        return Implements::QueryInterface(iid, out);
    }

    // --- Checks

    result_t CanGetProfileInfo(std::string_view) override { return CheckAuth(RequestReason::ReadProfile); }
    result_t CanEnableProfile(std::string_view, bool, bool) override {
        return CheckAuth(RequestReason::ChangeProfileState);
    }
    result_t CanCloneProfile(std::string_view, std::uint32_t, const Blob&) override {
        return CheckAuth(RequestReason::CloneTask);
    }
    result_t CanSetProfileState(std::string_view profileName, TaskRequest stateRequest,
                                std::uint32_t) override {
        return CheckAuth(RequestReason::ChangeProfileState, profileName.starts_with("OvalScanTask") &&
                                                                stateRequest == TaskRequest::StartForUser);
    }
    result_t CanSetProfileInfo(std::string_view profileName, const Blob& info, std::uint32_t) override {
        std::optional<RequestReason> reason;
        const result_t judged = controller_->GetReasonForChangeSettings(profileName, info, reason);
        if (Failed(judged)) return judged;
        return reason ? TUVA_TRY(tracer(), CheckAuth(reason.value())) : tuva::sOk;
    }

    // --- Guarded operations

    result_t GetProfileInfo(std::string_view profileName, Blob& info) override {
        const result_t allowed = TUVA_TRY(tracer(), CanGetProfileInfo(profileName));
        return Failed(allowed) ? allowed : inner_->GetProfileInfo(profileName, info);
    }
    result_t SetProfileInfo(std::string_view profileName, const Blob& info, std::uint32_t delay) override {
        const result_t allowed = TUVA_TRY(tracer(), CanSetProfileInfo(profileName, info, delay));
        return Failed(allowed) ? allowed : inner_->SetProfileInfo(profileName, info, delay);
    }
    result_t EnableProfile(std::string_view profileName, bool enabled, bool recursive) override {
        const result_t allowed = TUVA_TRY(tracer(), CanEnableProfile(profileName, enabled, recursive));
        return Failed(allowed) ? allowed : inner_->EnableProfile(profileName, enabled, recursive);
    }
    result_t DeleteProfile(std::string_view profileName) override {
        const result_t allowed = TUVA_TRY(tracer(), CheckAuth(RequestReason::DeleteTask));
        return Failed(allowed) ? allowed : inner_->DeleteProfile(profileName);
    }
    result_t CloneProfile(std::string_view profileName, std::uint32_t flags, Blob& profileBlob) override {
        const result_t allowed = TUVA_TRY(tracer(), CanCloneProfile(profileName, flags, profileBlob));
        return Failed(allowed) ? allowed : inner_->CloneProfile(profileName, flags, profileBlob);
    }
    result_t SetProfileState(std::string_view profileName, TaskRequest stateRequest, std::uint32_t delay,
                             std::uint32_t wait) override {
        const result_t allowed = TUVA_TRY(tracer(), CanSetProfileState(profileName, stateRequest, delay));
        return Failed(allowed) ? allowed : inner_->SetProfileState(profileName, stateRequest, delay, wait);
    }

private:
    tuva::ITracer* tracer() const { return tracer_.get(); }

    result_t CheckAuth(RequestReason reason, bool requireAdministrator = false) const {
        return tuva::Guarded(tracer(), [&] {
            const result_t rc = authorizer_->Check(reason);
            if (Failed(TUVA_TRY(tracer(), rc))) return rc;
            if (rc != tuva::sOk) return Refuse(tuva::eProhibited, "Password protection should be enabled");
            if (!requireAdministrator || huxwend_common::secure_desktop::ActsForAdministrator())
                return tuva::sOk;
            return Refuse(
                tuva::eAccessDenied,
                "[secure_Ostrel_tm_facade::SecureOstrelTmFacade::CheckAuth] no administrator's rights");
        });
    }

    result_t Refuse(result_t result, const char* why,
                    std::source_location where = std::source_location::current()) const {
        TUVA_TRACE(tracer(), 300) << where.file_name() << ":" << where.line()
                                  << "(rc == tuva::sOk),(bool) failed: result = false " << why;
        return result;
    }

    const InterfacePtr<tuva::ITracer> tracer_;
    const InterfacePtr<ISecurityController> controller_;
    const InterfacePtr<ITmFacadeAuthorizer> authorizer_;
};

class SecureOstrelTmFacadeFactory final : public tuva::Implements<ISecureOstrelTmFacadeFactory> {
public:
    static constexpr tuva::ClassId kClassId{0xD899BE2B};

    explicit SecureOstrelTmFacadeFactory(tuva::IServiceLocator& locator)
        : locator_(&locator), tracer_(tuva::Get<tuva::ITracer>(locator)) {}

    result_t Create(std::uint32_t clientProcessId, ITmFacadeAuthorizer* authorizer,
                    InterfacePtr<IOstrelTmFacade>& facade) override {
        if (!authorizer) return tuva::eInvalidArgument;
        return tuva::Guarded(tracer_.get(), [&] {
            facade = tuva::Make<SecureOstrelTmFacade>(*locator_, clientProcessId, *authorizer);
        });
    }

private:
    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace
}  // namespace secure_Ostrel_tm_facade

namespace bl::security {
using product_platform::ServiceObject;
extern const ServiceObject kSecureTmFacadeFactory =
    ServiceObject::Of<secure_Ostrel_tm_facade::SecureOstrelTmFacadeFactory>();
}  // namespace bl::security
