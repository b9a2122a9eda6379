// Runs commands of the command line and other programs. The calling threads impersonate the callers.
#include "bl/shell/shell_service_facade.h"

#include "bl/bridge/profile_import.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_hotfix.h"
#include "bl/http/http_client_factory.h"
#include "bl/migration/settings_control.h"
#include "bl/notifications/task_saving.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/portal/tolk.h"
#include "bl/security/outside_calls.h"
#include "bl/updater/update_categories.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "ostrel/records/request.h"
#include "ostrel/services.h"
#include "tuva/expect.h"
#include "tuva/host/bases_info.h"
#include "tuva/host/self_defence.h"
#include "tuva/host/service_settings.h"
#include "tuva/host/settings_control.h"
#include "tuva/host/trace_control.h"
#include "tuva/host/web_forms.h"
#include "tuva/limited_body.h"
#include "tuva/text.h"
#include "tuva/windows/token.h"
#include "winapi/processes.h"

namespace bl::shell {
namespace {

using namespace product_platform;
using antimalware::AVBasesInfo;
using huxwend_common::secure_desktop::ISecureDesktopController;
using ost_tuva::OstrelErrorToTuvaResult;
using tuva::InterfacePtr;
using tuva::result_t;

constexpr char kProduct[] = "Product";
constexpr std::uint32_t kPollMs = 1000;

// The number selects the action that the task manager asks about, and it must match the record
// sent with it: kItemPairRequest goes with ItemPairRequest, and the other three go with
// ItemRequest.
enum Question : std::uint32_t {
    kEmptyRequest = 0x130200,
    kGuiRequest = 0x130300,
    kItemRequest = 0x130312,
    kItemPairRequest = 0x130A00,
};

// Serves both the password-protected interface and its extension from one object. Stop and Import
// check the token and then call the same code as StopProfile and ImportSettings, and Exit shares
// Leave with ExitProduct. Most of the work goes through AsService, which drops the caller's
// identity and then calls the task manager, a host service or another logic.
class ShellServiceFacade final
    : public Logic<ShellServiceFacade, Requires<IPHandler, pp::IUiSessionsProvider>,
                   MayUse<ITolkConnect, IUpdateFilters, IProductHotfix>,
                   Uses<antimalware::IAVBasesInfoProvider>,
                   Publishes<IShellServiceFacade, IShellServiceFacadeExt>> {
public:
    static constexpr tuva::ClassId kClassId{0x8E9A921E};
    static constexpr char kName[] = "ShellServiceFacadeBase";
    using Logic::Logic;
    using Token = IShellServiceFacade::Token;

    // Ends the waits of WaitForBasesLoaded and WaitForUiConnected, so that threads polling there
    // return instead of holding up the shutdown.
    void Shutdown() override { callers_.End(); }

    // --- Password

    result_t IsPasswordProtected() override {
        using huxwend_common::authentication::IPasswordProtectionManager;
        InterfacePtr<IPasswordProtectionManager> protection;
        // Looked up without throwing, because a product that lacks the manager is a normal case
        // and counts as unprotected.
        const result_t found = tuva::GetInterfaceNoThrow(locator(), protection);
        if (found == tuva::eInterfaceNotSupported) {
            TUVA_TRACE(tracer(), 700) << "Password protection is not available";
            return PasswordProtectionDisabled;
        }
        if (Failed(found)) return tuva::TraceFailure(tracer(), found, "rc");
        const result_t enabled = protection->IsPasswordProtectionEnabled();
        // sOk means protected. Other success codes, such as sFalse, go on to be reported as
        // PasswordProtectionDisabled.
        if (enabled == tuva::sOk || Failed(enabled)) return enabled;  // a failure doesn't mean "disabled"
        TUVA_TRACE(tracer(), 700) << "Password protection disabled";
        return PasswordProtectionDisabled;
    }

    result_t CheckPassword(Token* token, Reason reason) override {
        // Uses Guarded and not AsService, so the check runs while the thread still impersonates
        // the caller.
        return Guarded([&] { return Get<IPHandler>().CheckPassword(token, reason); });
    }

    result_t Stop(std::string_view profile, Token* token) override {
        TUVA_TRACE(tracer(), 700) << "Stop " << profile << " command";
        // The check is an argument, so it is finished before IfAllowed starts, and the lambda runs
        // only if the check gave sOk.
        return IfAllowed(CheckPassword(token, Reason::StopProfile), [&] { return StopProfile(profile); });
    }
    result_t Import(std::u16string_view path, Token* token) override {
        TUVA_TRACE(tracer(), 700) << "Import " << path << " command";
        return IfAllowed(TraceCheck(CheckPassword(token, Reason::ImportSettings)),
                         [&] { return ImportSettings(path); });
    }
    result_t Exit(Token* token) override {
        TUVA_TRACE(tracer(), 700) << "Exit command";
        // Calls Leave and not ExitProduct, which would trace the command a second time.
        return IfAllowed(TraceCheck(CheckPassword(token, Reason::Exit)), [&] { return Leave(); });
    }
    result_t GenerateFastFail(Token* token) override {
        TUVA_TRACE(tracer(), 700) << "Generate fastfail";
        constexpr winapi::DWORD kExitCode = 10;
        // Needs exactly sOk, as the process ends here. For any other result, whether a refusal or
        // a failure, the caller gets eAccessDenied and not the original code.
        if (CheckPassword(token, Reason::UnsafeAction) == tuva::sOk) winapi::FailFast(kExitCode);
        return tuva::TraceFailure(tracer(), tuva::eAccessDenied,
                                  "CheckPassword(authToken, auth_request_reason::UnsafeAction)");
    }

    result_t RequestUninstallApproval() override {
        using namespace huxwend_common;
        return Guarded([&] {
            std::int32_t verdict = 0;
            tuva::Check(tuva::Get<ISecureDesktopController>(locator())->RequestSecureDesktop(
                secure_desktop_request_reason::Uninstall, secure_desktop_request_mode::Default, nullptr,
                verdict));
            // Anything but 1 is a refusal, including the initial 0. A request that fails leaves
            // through Check with its own error instead.
            return verdict == 1 ? tuva::sOk : tuva::eAccessDenied;
        });
    }

    // --- Tasks, settings, and exit

    result_t StopProfile(std::string_view profile) override {
        // An empty name is turned down before the task manager is asked.
        if (!TUVA_EXPECT(tracer(), !profile.empty())) return tuva::eInvalidArgument;
        return AsService([&] {
            ost::cProfileBase description;
            // An error in reading the profile ends the method before any state is changed. The
            // record is also needed to choose the way of stopping below.
            Check(tasks().GetProfileInfo(profile, description));
            // The description is read under the given name, but "Firewall" is stopped as
            // "FirewallGroup". Other names are used as they are.
            const std::string_view target = profile == "Firewall" ? "FirewallGroup" : profile;
            // A persistent profile is switched off through EnableProfile, while others just get a
            // request to stop.
            return OstrelErrorToTuvaResult(
                description.persistent
                    ? tasks().EnableProfile(target, false, false, nullptr)
                    : tasks().SetProfileState(target, ost::TaskRequest::Stop, nullptr, 0, 0));
        });
    }

    result_t ImportSettings(std::u16string_view path) override {
        // Guarded alone keeps the caller's identity during the import, unlike the methods that use
        // AsService. The same holds for ImportProfilesFromRegistry.
        return Guarded([&] { return tuva::Get<tuva::ISettingsControl>(locator())->Import(path); });
    }
    result_t ImportProfilesFromRegistry(std::u16string_view path) override {
        return Guarded([&] { bridge::ImportProfileFromRegistry(ost::GetTaskManager(locator()), path); });
    }

    result_t ExitProduct() override {
        TUVA_TRACE(tracer(), 700) << "Exit command";
        return Leave();
    }

    result_t SetProductSettingsFlag(bool value) override {
        return AsService([&] {
            return ChangeProductSettings([value](ost::cBLSettings& settings) {
                // exchange returns the old value, so the settings are stored only if the flag
                // differs: with 1 stored and `value` true, 1 != 1 is false and nothing is written.
                return std::exchange(settings.productFlag, value) != std::uint32_t{value};
            });
        });
    }

    result_t EnableSelfProtection(bool enable, bool& changed) override {
        TUVA_TRACE(tracer(), 700) << "EnableSelfProtection";
        // Set before anything can fail or return early, so the caller never reads an old value.
        changed = false;
        return AsService([&] {
            bool stored = false;
            tuva::Check(ChangeProductSettings([&](ost::cBLSettings& settings) {
                const std::uint32_t on = enable, off = !enable;
                // The state is kept in two opposite fields, and both are compared. If they hold 1
                // and 1 and protection is turned on, `off` is 0, so the pair is stored again as 1
                // and 0.
                stored = settings.selfProtection != on || settings.selfProtectionOff != off;
                settings.selfProtection = on;
                settings.selfProtectionOff = off;
                return stored;
            }));
            // With nothing to store, the protection control isn't called and `changed` stays
            // false.
            if (!stored) return tuva::sFalse;
            // Comes after the store has been checked, since the control is told to follow the
            // settings. It also fills in `changed`.
            tuva::Check(tuva::Get<tuva::ISelfDefenceControl>(locator())->FollowSettings(false, changed));
            return tuva::sOk;
        });
    }

    result_t CallServiceManagerOperation3(std::u16string_view service,
                                          tuva::any_struct_t& settings) override {
        // The lambda returns nothing: a failure leaves it as an exception from Check.
        return AsService([&] { tuva::Check(services()->GetServiceSettings(service, settings)); });
    }
    result_t CallServiceManagerOperation4(std::u16string_view service,
                                          const tuva::any_struct_t& settings) override {
        return AsService([&] { tuva::Check(services()->SetServiceSettings(service, settings)); });
    }

    // --- Questions to the user interface

    result_t SendItemRequest(std::u16string_view item) override { return Ask(kItemRequest, item); }
    result_t SendItemPairRequest(std::u16string_view first, std::u16string_view second, bool flag,
                                 Token* token) override {
        // Protection is looked up first, because the token matters only if there is protection.
        // Disabled protection is turned into sOk, and a failure to find out keeps its code and
        // blocks the request below.
        result_t allowed = IsPasswordProtected();
        if (allowed == tuva::sOk) {
            allowed = CheckPassword(token, Reason::SendItemPairRequest);
            TUVA_TRACE(tracer(), 700) << "Password protected rc:" << allowed;
        } else if (allowed == PasswordProtectionDisabled) {
            allowed = tuva::sOk;
        }
        return IfAllowed(TraceCheck(allowed), [&] {
            return AsService([&] {
                ost::ItemPairRequest request;
                request.first = first;
                request.second = second;
                request.flag = flag;
                return SendRequest(kItemPairRequest, request);
            });
        });
    }
    // Has no item; the text "gui" goes into the sender's name.
    result_t SendGuiRequest() override { return Ask(kGuiRequest, u"", u"gui"); }
    // Sends the same question as SendGuiRequest, but with an item and no sender. The reserved
    // argument is ignored.
    result_t SendSafeBankingRequest(std::uint32_t) override { return Ask(kGuiRequest, u"SafeBanking"); }
    result_t SendEmptyRequest() override { return Ask(kEmptyRequest, u""); }

    // --- The portal

    result_t ConnectToTolk(std::string_view login, std::string_view password) override {
        // Traces just the operation's name. Keep the login and the password out of this line.
        TUVA_TRACE(tracer(), 700) << "ConnectToTolk";
        return CallOptional<ITolkConnect>(
            [&](auto& portal) { return portal.ConnectToTolk(login, password); });
    }
    result_t DisconnectFromTolk() override {
        TUVA_TRACE(tracer(), 700) << "DisconnectFromTolk";
        return CallOptional<ITolkConnect>([](auto& portal) { return portal.DisconnectFromTolk(); });
    }

    // --- Product information

    result_t GetLastSuccessfulUpdate(std::uint64_t& ticks) override {
        return AsService([&] {
            // If no time has been stored, the default supplies the ticks, and the method still
            // succeeds.
            const PersistentParam<tuva::DateTime> time(*this, {"", "LastSuccessfulUpdate"},
                                                       tuva::DateTime::Invalid());
            ticks = time.Get().ticks();
        });
    }
    result_t GetServiceFilters(tuva::string16_t& filters) override {
        return CallOptional<IUpdateFilters>(
            [&](auto& provider) { return TUVA_TRY(tracer(), provider.GetServiceFilters(filters)); });
    }
    result_t GetProductHotfix(tuva::string16_t& name) override {
        return CallOptional<IProductHotfix>([&](auto& hotfix) { return hotfix.GetLastHotfixName(name); });
    }

    // --- Waiting

    result_t WaitForBasesLoaded() override {
        TUVA_TRACE(tracer(), 700) << "WaitForBasesLoaded begin";
        return AsService([&] {
            // Checks before the first wait, so loaded bases are reported without delay. There is
            // no time limit: the loop ends when the bases are loaded, when the query fails, or
            // when the wait is cancelled.
            do {
                AVBasesInfo info;
                tuva::Check(Get<antimalware::IAVBasesInfoProvider>().GetBasesInfo(info));
                // A failure inside `info` isn't an error here but a reason to ask again. Just a
                // failure of the call itself ends the loop.
                if (Succeeded(info.result) && info.state == AVBasesInfo::State::Loaded) {
                    TUVA_TRACE(tracer(), 700) << "WaitForBasesLoaded completed";
                    return tuva::sOk;
                }
            } while (callers_.Wait(kPollMs));
            TUVA_TRACE(tracer(), 700) << "WaitForBasesLoaded cancelled";
            return tuva::eNotReady;
        });
    }

    result_t WaitForUiConnected(std::uint32_t seconds) override {
        TUVA_TRACE(tracer(), 700) << "WaitForUiConnected begin";
        return AsService([&] {
            // Counts polls, with a wait of one second after each. For 3, it looks at about 0, 1
            // and 2 seconds and gives up at about 3. For 0, it returns the timeout without
            // looking.
            for (; seconds > 0; --seconds) {
                tuva::vector_t<UiSessionInfo> sessions;
                tuva::Check(Get<pp::IUiSessionsProvider>().GetUiSessions(sessions));
                if (!sessions.empty()) {
                    TUVA_TRACE(tracer(), 700) << "WaitForUiConnected completed";
                    return tuva::sOk;
                }
                // False means that the wait was cancelled, which is reported with a different code
                // than the timeout.
                if (!callers_.Wait(kPollMs)) {
                    TUVA_TRACE(tracer(), 700) << "WaitForUiConnected cancelled";
                    return tuva::eOperationCancelled;
                }
            }
            return tuva::eOperationTimeout;
        });
    }

    // --- Traces

    result_t CallTracesControlOperation3(std::uint32_t channel, std::uint32_t level) override {
        return CallHost(&tuva::ITraceControl::EnableChannel, channel, level);
    }
    result_t CallTracesControlOperation4(std::uint32_t channel) override {
        return CallHost(&tuva::ITraceControl::DisableChannel, channel);
    }
    result_t CallTracesControlOperation5(std::uint32_t channel, std::uint32_t& level,
                                         bool& enabled) override {
        return CallHost(&tuva::ITraceControl::GetChannelState, channel, level, enabled);
    }
    result_t CallDriversTraceControl(std::uint32_t level) override {
        return CallHost(&tuva::IDriversTraceControl::SetDriversTraceLevel, level);
    }
    result_t CallRotateTraceControl(std::uint32_t first, std::uint32_t second) override {
        return CallHost(&tuva::IRotateTraceControl::SetRotation, first, second);
    }

    // --- Web pages

    result_t CheckWebFormPresence(std::string_view url, result_t& result) override;

private:
    tuva::IServiceLocator& locator() const { return *context().locator; }
    ost::ITaskManager& tasks() const { return *context().container->GetTaskManager(); }
    InterfacePtr<tuva::IServiceManager> services() const {
        return tuva::Get<tuva::IServiceManager>(locator());
    }

    // Lets errors of the task manager be checked like other results. The default argument is
    // evaluated where Check is called, so `where` names that place and not this line.
    static void Check(ost::error_t error, std::source_location where = std::source_location::current()) {
        tuva::Check(OstrelErrorToTuvaResult(error), where);
    }

    // Runs `action` as the service, because callers can't write to the product's storages or create its
    // logics.
    template <class Action>
    result_t AsService(Action action) const {
        // The scope is inside the guarded action, so it ends before an exception reaches Guarded.
        // A failure to drop the caller's identity is caught in the same way, and the action then
        // doesn't run.
        return Guarded([&] {
            const tuva::windows::RevertToSelfScope asService;
            return action();
        });
    }

    template <class Action>
    result_t IfAllowed(result_t checked, Action action) {
        if (checked == tuva::sOk) return action();
        // sFalse is a success code, so returning it would look as if the action had been done.
        // Other codes, such as PasswordProtectionDisabled, reach the caller unchanged.
        return checked == tuva::sFalse ? tuva::eAccessDenied : checked;
    }
    // Returns its argument unchanged, so it can be wrapped around a check that is passed to
    // IfAllowed.
    result_t TraceCheck(result_t checked) const {
        if (checked != tuva::sOk) {
            TUVA_TRACE(tracer(), 500) << "CheckPassword returned rc: " << checked;
        }
        return checked;
    }

    result_t Leave() {
        return AsService([&] {
            // The request is a local variable, so the pointer is good only during the call to
            // Exit.
            const ExitRequest request{ExitReason::TellUiFirst};
            return tuva::Get<IExit>(locator())->Exit(&request);
        });
    }

    // Stores the settings if `change` returns true.
    template <class Change>
    result_t ChangeProductSettings(Change change) {
        ost::cBLSettings settings;
        ost::error_t error = tasks().GetProfileInfo(kProduct, settings);
        // `change` runs only after a successful read, so it doesn't see a record that wasn't
        // filled. If it returns false, nothing is stored and the result is that of the read.
        if (Succeeded(error) && change(settings))
            error = tasks().SetProfileInfo(kProduct, settings, nullptr, ost::ITaskManager::kStoreNow);
        return OstrelErrorToTuvaResult(error);
    }

    // Builds the record for the questions that carry at most one item. An empty sender is the
    // default.
    result_t Ask(Question question, std::u16string_view item, std::u16string_view sender = {}) {
        return AsService([&] {
            ost::ItemRequest request;
            request.item = item;
            request.senderName = sender;
            return SendRequest(question, request);
        });
    }
    result_t SendRequest(Question question, ost::RequestHeader& request) {
        std::uint32_t processId = 0;
        // The process id is extra information: if it can't be found, the request is sent anyway
        // with the field as the record initialized it. It's set here so that both kinds of records
        // get it.
        if (Succeeded(GetCallerProcessId(processId))) request.callerProcessId = processId;
        return OstrelErrorToTuvaResult(tasks().AskAction(0, ost::ActionId{question}, &request));
    }

    template <class I, class Call>
    result_t CallOptional(Call call) {
        return AsService([&] {
            // The logics called this way may be absent. Find then gives null, and the caller gets
            // eNotSupported.
            I* const service = Find<I>();
            return service ? call(*service) : tuva::eNotSupported;
        });
    }
    // The interface is deduced from the method pointer: &tuva::ITraceControl::EnableChannel makes
    // I ITraceControl, which is then looked up in the locator. The arguments are taken by
    // reference so that outputs such as `level` and `enabled` reach the caller's variables;
    // literals can't be passed for this reason.
    template <class I, class... Parameters, class... Arguments>
    result_t CallHost(result_t (I::*operation)(Parameters...), Arguments&... arguments) const {
        // The pointer returned by Get is a temporary that lasts to the end of the full expression,
        // so it still holds the service during the call.
        return AsService([&] { return (tuva::Get<I>(locator()).get()->*operation)(arguments...); });
    }

    tuva::string8_t Download(std::string_view url) const;
    result_t FindLoginForm(std::string_view body, std::string_view url) const;

    CallerDelay callers_{*this};
};

// --- Web pages ----------------------------------------------------------------------------------------

// Removes the login, for traces.
std::string WithoutLogin(std::string_view url) {
    const std::size_t scheme = url.find("://");
    // Skips the three characters of "://". Without a scheme, the host part starts at 0.
    const std::size_t begin = scheme == url.npos ? 0 : scheme + 3;
    // The search stops at the first "/", "?" or "#" after the scheme, so an "@" in the path isn't
    // taken for the end of a login. Within that part the last "@" counts, so a login that contains
    // one is removed whole.
    const std::size_t login = url.substr(0, url.find_first_of("/?#", begin)).rfind('@');
    std::string shown(url);
    if (login != url.npos && login >= begin) shown.erase(begin, login + 1 - begin);
    return shown;
}

// Gives two answers: the returned value tells whether the page was fetched and its body found, and
// `result` tells what the analysis gave. If the method ends before the analysis, `result` is
// untouched.
result_t ShellServiceFacade::CheckWebFormPresence(std::string_view url, result_t& result) {
    return AsService([&] {
        const std::string shown = WithoutLogin(url);
        TUVA_TRACE(tracer(), 700) << "Download webpage for url: " << shown;
        // Uses the full address, since the server may need the login. The shortened one is for
        // traces.
        const tuva::string8_t page = Download(url);

        constexpr std::string_view kEnd = "</body>";
        // The opening tag is searched without its ">", because it may have attributes. The last
        // closing tag is taken, so an earlier "</body>" within the page, for instance in a script,
        // doesn't cut it short.
        const std::size_t begin = page.find("<body"), end = page.rfind(kEnd);
        if (begin == page.npos) {
            TUVA_TRACE(tracer(), 300) << "Failed to find opending <body> tag for webpage with url: " << shown;
            return tuva::eUnspecifiedError;
        }
        // Also covers a closing tag that stands before the opening one, for which the length below
        // would wrap around.
        if (end == page.npos || end < begin) {
            TUVA_TRACE(tracer(), 300) << "Failed to find closing </body> tag for webpage with url: " << shown;
            return tuva::eUnspecifiedError;
        }
        TUVA_TRACE(tracer(), 700) << "Going to scan url: " << shown << " for web form presence";
        // The part includes both tags: with `begin` 100 and `end` 500, its length is 500 + 7 - 100
        // = 407. It's a view into `page`, which must live until the analysis returns.
        result = FindLoginForm(std::string_view(page).substr(begin, end + kEnd.size() - begin), shown);
        return tuva::sOk;
    });
}

tuva::string8_t ShellServiceFacade::Download(std::string_view url) const {
    using namespace network_services;
    // 16 << 20 is 16,777,216, the limit given to the body that receives the page.
    constexpr std::size_t kLargestPage = 16 << 20;
    constexpr std::uint32_t kTimeoutMs = 60'000;
    tuva::string16_t address;
    tuva::Check(tuva::text::Utf8ToUtf16(url, address));
    const auto page = tuva::Make<tuva::LimitedBody>(kLargestPage);
    HttpResponse response;
    // The page's text arrives in `page`. `response` is passed because the call takes it, and isn't
    // read afterwards.
    tuva::Check(HttpClientFactory::CreateHttpClient(locator(), kDefaultHttpClient)
                    ->Download(address, {.timeoutMs = kTimeoutMs}, nullptr, nullptr, page.get(), response));
    // A member reached through a pointer isn't moved automatically on return, so without std::move
    // the whole page would be copied.
    return std::move(page->text);
}

// Returns sOk if there are login selectors, eNotFound if there are none, and eUnspecifiedError for
// failures, whose real codes go just to the trace. `url` is used only in traces.
result_t ShellServiceFacade::FindLoginForm(std::string_view body, std::string_view url) const {
    InterfacePtr<tuva::IWebPageAnalysis> analysis;
    result_t rc = tuva::Get<tuva::IWebPageFormAnalyzer>(locator())->Analyze(body, analysis);
    if (Failed(rc)) {
        TUVA_TRACE(tracer(), 300) << "Failed to analyze webpage for url: " << url << ", rc: " << rc;
        return tuva::eUnspecifiedError;
    }
    tuva::vector_t<tuva::string8_t> selectors;
    rc = analysis->GetLoginSelectors(selectors);
    // eNotFound is an answer and not a failure, so it's passed on without a trace. The selectors
    // themselves aren't needed.
    if (rc == tuva::sOk || rc == tuva::eNotFound) return rc;
    TUVA_TRACE(tracer(), 300) << "Failed to get login selectors for url: " << url << ", rc: " << rc;
    return tuva::eUnspecifiedError;
}

}  // namespace

// `extern` gives the constant external linkage, which the package's list needs to refer to it.
extern const LogicRegistryRecord kShellServiceFacade = LogicRegistryRecord::Of<ShellServiceFacade>();

}  // namespace bl::shell
