/*
 * Decides from the stored settings whether the password protects an operation, and names
 * operations for people. A table maps reasons to areas and words. GetRequestOptions compares the
 * area of a reason with the mask in the product's settings, and GetAskPasswordMode returns the
 * area itself. IsApprovedWithoutPrompt reads no settings: it relies on the passwordRequired flag
 * that its caller passes in.
 */
#include "policy.h"

#include <algorithm>

#include "bl/security/authentication.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/services.h"

namespace host::security {
namespace {

using tuva::result_t;

// No area may consist of only the highest bit. If only Windows accounts count, the module clears this bit,
// and an empty area would let everyone in.
enum Area : std::uint32_t {
    kSettings = 0x1,
    kPassword = 0x2,
    kProtection = 0x4,
    kExit = 0x8,
    kUninstall = 0x100,
    kDiagnostics = 0x1000,
    kTasks = 0x4000,
    kReports = 0x8000,
    kErrorReports = 0x800000,
    // The areas above add up to 0x80D10F; the highest bit comes on top. A new area belongs in here
    // too, or reasons without an entry in the table would miss it.
    kAllAreas = 0x8080D10F,
};

// The words have to fit after "To" in a prompt and after "may" in the access log. Find takes the
// first match, so a second entry for the same reason would have no effect.
constexpr struct Operation {
    Reason reason;
    Area area;
    const char* words;
} kOperations[] = {
    {Reason::ChangeSettings, kSettings, "change settings"},
    {Reason::ResetSettings, kSettings, "reset settings"},
    {Reason::ImportSettings, kSettings, "import settings"},
    {Reason::ExportSettings, kSettings, "export settings"},
    {Reason::ReadProfile, kSettings, "read settings"},
    {Reason::ChangePasswordProtection, kPassword, "change the password protection"},
    {Reason::DisableProtectionProfile, kProtection, "turn protection off"},
    {Reason::DisableControlProfile, kProtection, "turn a control off"},
    {Reason::DisableProtectionAndControls, kProtection, "turn protection and controls off"},
    {Reason::StopProfile, kProtection, "stop a task"},
    {Reason::ChangeProfileState, kProtection, "start or stop a task"},
    {Reason::Exit, kExit, "exit the product"},
    {Reason::Uninstall, kUninstall, "remove the product"},
    {Reason::UnsafeAction, kDiagnostics, "perform an unsafe action"},
    {Reason::SendItemPairRequest, kTasks, "send a request"},
    {Reason::CloneTask, kTasks, "copy a task"},
    {Reason::DeleteTask, kTasks, "delete a task"},
    {Reason::CleanReports, kReports, "clear the reports"},
    {Reason::SendErrorReport, kErrorReports, "send an error report"},
};

const Operation* Find(Reason reason) {
    const Operation* const found = std::ranges::find(kOperations, reason, &Operation::reason);
    // The end of the array must not be read, so callers get null for an unlisted reason.
    return found == std::end(kOperations) ? nullptr : found;
}

// An unlisted reason counts as part of all areas, so it needs the password as soon as one area is
// protected. With only kExit protected, the mask 0x8 still meets kAllAreas.
Area AreaOf(Reason reason) {
    const Operation* const operation = Find(reason);
    return operation ? operation->area : kAllAreas;
}

}  // namespace

std::string Describe(Reason reason) {
    const Operation* const operation = Find(reason);
    // The number keeps unlisted reasons apart in prompts and logs.
    return operation ? operation->words : "perform operation " + std::to_string(static_cast<int>(reason));
}

bool Policy::IsProtected(Reason reason) const {
    using huxwend_common::authentication::IPasswordProtectionManager;
    // There are three outcomes: a failure throws in Check, so it isn't mistaken for "off"; sOk
    // means enabled; another success code means disabled.
    const result_t enabled = tuva::Get<IPasswordProtectionManager>(*locator_)->IsPasswordProtectionEnabled();
    tuva::Check(enabled);
    if (enabled != tuva::sOk) return false;
    // Read anew for each request, so a change of the protected areas takes effect with the next
    // one.
    ost::cBLSettings settings;
    tuva::Check(ost_tuva::OstrelErrorToTuvaResult(
        ost::GetTaskManager(*locator_).GetProfileInfo("Product", settings)));
    // Example: with the mask 0x9, ChangeSettings (0x1) is protected and DeleteTask (0x4000) isn't.
    return (settings.passwordProtection.protectedAreas & AreaOf(reason)) != 0;
}

result_t Policy::GetRequestOptions(Reason reason, Mode, bool& passwordRequired, bool& promptOption) {
    return tuva::Guarded(tracer_.get(), [&] {
        passwordRequired = IsProtected(reason);
        promptOption = false;
    });
}

result_t Policy::IsApprovedWithoutPrompt(Reason reason, Mode mode, bool passwordRequired, bool& approved) {
    // An administrator's password and the removal of the product need a prompt even if the
    // product's own password isn't required.
    approved = !passwordRequired && mode != Mode::AdminPassword && reason != Reason::Uninstall;
    return tuva::sOk;
}

result_t Policy::GetAskPasswordMode(Reason reason, std::uint32_t& askedArea) {
    askedArea = AreaOf(reason);
    return tuva::sOk;
}

}  // namespace host::security
