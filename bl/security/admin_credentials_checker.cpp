// Checks whether a Windows login belongs to an administrator of this machine.
#include "access_rules.h"
#include "bl/core/package.h"
#include "bl/crypto/operation.h"
#include "bl/security/guess_brake.h"
#include "tuva/windows/token.h"

namespace bl::security {
namespace {

using namespace huxwend_common;
using tuva::result_t;

class AdminCredentialsCheckerImpl final : public tuva::Implements<authentication::IAdminCredentialsChecker> {
public:
    static constexpr tuva::ClassId kClassId{0xC7FAE98F};

    explicit AdminCredentialsCheckerImpl(tuva::IServiceLocator& locator)
        : tracer_(tuva::Get<tuva::ITracer>(locator)), locator_(&locator) {}

    result_t CheckAdminCredentials(std::u16string_view login,
                                   authentication::ProtectedBlock password) override {
        const auto check = [&, operation = __func__] {
            return Operate(tracer_.get(), "authentication::AdminCredentialsCheckerImpl", operation,
                           [&] { return IsAdministrator(login, password) ? tuva::sOk : tuva::sFalse; });
        };
        return CheckSlowly(*locator_, Guess::AtPrompt, check, tuva::sFalse);
    }

private:
    bool IsAdministrator(std::u16string_view login, authentication::ProtectedBlock password) const {
        const auto passwordToVerify = Unprotect(*tuva::Get<tuva::IDataProtector>(*locator_), password);
        const auto security = tuva::Get<tuva_facade::ISecurityFacade>(*locator_);
        tuva::InterfacePtr<tuva_facade::ISecurityContext> context;
        const result_t loggedOn = TraceUnlessOk(
            tracer_.get(),
            security->LogonDomainUser(ConvertLoginToDomainPrincipal(login), passwordToVerify, false, context),
            "security->LogonDomainUser( ConvertLoginToDomainPrincipal(tuva::string16_view(login)), "
            "passwordToVerify.Cref(), false, securityContext.Ref())");
        if (loggedOn != tuva::sOk) return false;

        const result_t privileged = tuva::windows::IsSystemServiceOrAdministrator(
            [&](const auto& principal) { return context->IsMemberOf(principal); });
        tuva::Check(privileged);
        return TraceUnlessOk(tracer_.get(), privileged, "rc") == tuva::sOk;
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
};

}  // namespace

using product_platform::ServiceObject;
extern const ServiceObject kAdminCredentialsChecker = ServiceObject::Of<AdminCredentialsCheckerImpl>();

}  // namespace bl::security
