// Checks tokens of other programs against the password protection.
#include "bl/core/logic.h"
#include "bl/migration/settings_control.h"
#include "bl/security/guess_brake.h"

namespace bl::migration {
namespace {

using namespace huxwend_common::authentication;
using namespace product_platform;

class PHandler final : public Logic<PHandler, Publishes<IPHandler>, WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId{0x23A2B984};
    static constexpr char kName[] = "PHandler";
    using Logic::Logic;

    tuva::result_t CheckPassword(IAuthenticationToken* token, Reason reason) override {
        if (!token) return tuva::eInvalidArgument;
        return Guarded([&] {
            tuva::IServiceLocator& locator = *context().locator;
            const auto checker = tuva::Get<IPermissionChecker>(locator);
            const tuva::result_t verdict = security::CheckSlowly(
                locator, IsTyped(token) ? security::Guess::OfProgram : security::Guess::None,
                [&] { return checker->CheckPermission(token, reason); }, tuva::eAccessDenied);
            if (verdict == tuva::sFalse) return PasswordProtectionDisabled;
            if (verdict == tuva::eAccessDenied) return tuva::sFalse;
            tuva::Check(verdict);
            return tuva::sOk;
        });
    }
};

}  // namespace

extern const LogicRegistryRecord kPHandler = LogicRegistryRecord::Of<PHandler>();

}  // namespace bl::migration
