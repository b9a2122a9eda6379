/*
 * Acts as a prompt process: it registers with the product as a session, keeps the connection alive
 * with pings, and shows the product's requests on the console. Run holds the process open, while
 * the request methods pass their text and a check to Ask. Ask waits for the user's words and lets
 * the check decide through Call, which opens the product's services in the name of the process.
 * Run, Ask and CancelSecureDesktop tell each other about the end through the event, the stop
 * source and the cancel flag.
 */
#include "prompt_program.h"

#include "host/console/console.h"
#include "host/process/access_point.h"
#include "host/process/words.h"
#include "host/security/client.h"
#include "policy.h"
#include "prompt_hosts.h"
#include "tuva/scope_end.h"
#include "winapi/machine/processes.h"

namespace host::security {
namespace {

using namespace huxwend_common::secure_desktop;
using tuva::result_t;
using Services = AccessPoint::PromptServices;

// Five minutes in ticks. The help text of "password set" names the same time.
constexpr std::int64_t kLifeOfYes = 5 * 60 * kTicksPerSecond;
constexpr std::string_view kCredentials = "LOGIN PASSWORD";

// Example: Reason::Exit gives "To exit the product", and with the information "now" it gives "To
// exit the product (now)". Null and empty information both leave out the parentheses.
std::string Purpose(Reason reason, const char16_t* additionalInfo) {
    const std::string more = additionalInfo ? Narrow(additionalInfo) : "";
    return "To " + Describe(reason) + (more.empty() ? "" : " (" + more + ")");
}

// Checks what the user has typed, because the product trusts the verdict. The product may keep this object
// after its process and the console have ended.
class PromptHost final : public tuva::Implements<ISecureDesktopSession> {
public:
    PromptHost(Console& console, const winapi::Program& program)
        : host_(console.host), prompts_(console.prompts), process_(program.id), session_(program.session) {}

    std::uint32_t Run() {
        tuva::InterfacePtr<ISecureDesktopSessionKeepAlive> keepAlive;
        // Created before the first return, so it also runs when the event can't be created. The
        // stop request closes a prompt that is still open, and Forget keeps the host from holding
        // on to an ended process.
        const tuva::AtScopeEnd end([this] {  // however the process ends
            withdrawn_.request_stop();
            InService([this] { host_.Get<PromptHosts>().Forget(process_); });
        });
        if (Failed(wakeUp_.Create(false))) return 1;
        result_t result =
            Call([&](const Services& product) { return product.registry->RegisterSession(this, keepAlive); });
        // Wait returns sFalse after 60 seconds without a signal, which is the time for a ping. A
        // cancellation sets the event and ends the loop, as does a ping that doesn't return sOk.
        // Each Call also reports to HeardOf, well within the 90 seconds that EndSilent allows.
        while (result == tuva::sOk && wakeUp_.Wait(kPingInterval) == tuva::sFalse)
            result = Call([&](const Services&) { return keepAlive->Ping(); });
        // Only a cancellation is a regular end. A rejected registration or a failed ping gives 1.
        return cancelled_ ? 0 : 1;
    }

    result_t RequestSecureDesktop(Reason reason, bool, bool, const char16_t* additionalInfo,
                                  std::int32_t& verdict, std::int64_t& timeToLive) override {
        timeToLive = kLifeOfYes;
        // A confirmation takes no words, so there is nothing to check once the user has answered.
        return Ask(Purpose(reason, additionalInfo) + ", confirm it", {}, verdict,
                   [](const Services&, Arguments) { return tuva::sOk; });
    }

    result_t RequestSecureDesktopWithPassword(Reason reason, bool, bool, const char16_t* additionalInfo,
                                              std::u16string_view, tuva::any_struct_t& credentials,
                                              std::int32_t& verdict, std::int64_t& timeToLive) override {
        timeToLive = kLifeOfYes;
        return Ask(Purpose(reason, additionalInfo) + ", enter the password", kCredentials, verdict,
                   [&](const Services& product, Arguments words) {
                       // The words become a token, and the product then checks whether this token
                       // permits the reason. If a step throws, Call returns a failure and the
                       // verdict stays 0.
                       const tuva::PasswordAnswer typed = ReadLogin(host_, words);
                       huxwend_common::authentication::IAuthenticationManager::Token token;
                       tuva::Check(product.tokens->CreateToken(typed.login, typed.password, token));
                       credentials = tuva::any_struct_t(typed);
                       return product.permissions->CheckPermissionAndReport(token.get(), reason);
                   });
    }

    result_t RequestSecureDesktopWithAdminPassword(std::int32_t& verdict, bool) override {
        return Ask("Enter the password of a Windows administrator", kCredentials, verdict,
                   [&](const Services& product, Arguments words) {
                       const tuva::PasswordAnswer typed = ReadLogin(host_, words);
                       // Here Windows credentials count, so no token of the product is created.
                       return product.administrators->CheckAdminCredentials(typed.login, typed.password);
                   });
    }

    result_t CancelSecureDesktop() override {
        // Set this before the stop request. Ask wakes up from that request and reads the flag to
        // tell a cancellation from the death of the process.
        cancelled_ = true;
        withdrawn_.request_stop();
        return wakeUp_.Set();
    }

private:
    result_t Call(const std::function<result_t(const Services&)>& call) const {
        // Stays a failure unless the call inside the service replaces it.
        result_t result = tuva::eUnexpected;
        InService([&] {
            const winapi::ScopedRpcCall from(process_);
            result = tuva::Guarded(host_.tracer.get(), [&] {
                Services product;
                tuva::Check(AccessPoint(host_).OpenPromptServices(product));
                // Only after the services have opened, so a caller that was turned away doesn't
                // count as a sign of life.
                host_.Get<PromptHosts>().HeardOf(process_);
                return call(product);
            });
        });
        return result;
    }

    // `check` returns 0 to approve.
    result_t Ask(std::string text, std::string_view words, std::int32_t& verdict,
                 const std::function<result_t(const Services&, Arguments)>& check) {
        // Refuse first: the verdict becomes 1 only if the check succeeds.
        verdict = 0;
        return tuva::Guarded(host_.tracer.get(), [&] {
            // After the end of the process no prompt appears at all. Otherwise Ask returns the
            // typed words, or nothing if the user refuses or the prompt is withdrawn.
            const auto typed = withdrawn_.stop_requested()
                                   ? std::nullopt
                                   : prompts_->Ask({session_, std::move(text), words, withdrawn_.get_token(),
                                                    [&host = host_] { host.Get<PromptHosts>().Stop(); }});
            // Only sOk approves. Other success codes, such as sFalse, give 0.
            if (typed)
                verdict = Call([&](const Services& product) { return check(product, *typed); }) == tuva::sOk;
            // A refusal and a cancellation are valid answers with the verdict 0. If the process
            // ended under an open prompt, there is no answer, so the product gets an error.
            const bool died = !typed && withdrawn_.stop_requested() && !cancelled_;
            return died ? tuva::eUnexpected : tuva::sOk;
        });
    }

    Host& host_;
    // Shared, because this object may outlive the console from which it comes.
    const std::shared_ptr<Prompts> prompts_;
    const std::uint32_t process_, session_;
    tuva::windows::Event wakeUp_;
    std::stop_source withdrawn_;
    std::atomic<bool> cancelled_ = false;
};

}  // namespace

std::uint32_t RunPromptHost(Console& console, const winapi::Program& program) {
    // Name the thread before anything else, because the package waits for threads of this name
    // when it settles.
    winapi::SetThreadDescription(winapi::GetCurrentThread(), kPromptHostThread);
    // Counted references keep the object alive if the product still holds it after Run has
    // returned.
    return tuva::Make<PromptHost>(console, program)->Run();
}

}  // namespace host::security
