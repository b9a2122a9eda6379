/*
 * Stops a console command unless the product approves it. Both checks call the product's security
 * interfaces through `CallAsUser`, as the user logged on at the console, and turn a refusal into
 * `eProhibited`.
 */
#include "host/security/approval.h"

#include "bl/security/security_controller.h"
#include "host/console/console.h"
#include "host/process/of_product.h"
#include "host/process/require.h"
#include "tuva/windows/sessions.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"

namespace host {

void RequireApprovedChange(Console& console, const tuva::any_struct_t& settings) {
    using namespace huxwend_common::secure_desktop;
    const auto controller = tuva::Get<ISecurityController>(*console.host.locator);
    bool approved = false;
    // A failed call and a refusal are separate outcomes: the inner `Require` handles the call's
    // result, while `approved` carries the decision.
    CallAsUser([&] { Require(controller->IsApprovedChangeSettings(SettingsReference(settings), approved)); });
    Require(approved ? tuva::sOk : tuva::eProhibited);
}

void RequireApproval(Console& console, huxwend_common::secure_desktop_request_reason reason) {
    using namespace huxwend_common;
    const auto controller = tuva::Get<secure_desktop::ISecureDesktopController>(*console.host.locator);
    // Only 1 means approval, so the initial 0 counts as a refusal.
    std::int32_t verdict = 0;
    CallAsUser([&] {
        Require(
            controller->RequestSecureDesktop(reason, secure_desktop_request_mode::Default, nullptr, verdict));
    });
    if (verdict != 1) RequireRunning(console.host);  // a stopped product refuses without asking the user
    Require(verdict == 1 ? tuva::sOk : tuva::eProhibited);
}

void CallAsUser(const std::function<void()>& calls) {
    tuva::windows::AccessToken user;
    Require(tuva::windows::GetSessionUserToken(winapi::Machine::Current().accounts().Console(), user),
            "no user is logged on");
    // Ends with this function, also when `calls` throws, so the thread doesn't keep the user's
    // identity.
    const tuva::windows::ImpersonationScope asUser(user);
    calls();
}

}  // namespace host
