// Services and commands for the product's password protection.
#include "host/process/package.h"

#include "bl/crypto/password_hash.h"
#include "bl/security/authentication.h"
#include "commands.h"
#include "guards.h"
#include "host/console/console.h"
#include "host/process/installation.h"
#include "host/process/words.h"
#include "password_library.h"
#include "policy.h"
#include "prompt_program.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/modules.h"

namespace host::security {
namespace {

using huxwend_common::authentication::IAuthenticationManager;
using tuva::IAuthenticationEventSink;
using tuva::result_t;

// Turns typed logins into tokens and states the hash format for passwords. The authentication
// manager is looked up on each call and not in the constructor, so this object can exist before
// that service does.
class Credentials final
    : public tuva::Implements<tuva::IPasswordHashFormatProvider, tuva::IPasswordTokenFactory,
                              tuva::IExternalTokenValidator> {
public:
    explicit Credentials(Host& host) : tracer_(host.tracer), locator_(host.locator) {}

    result_t GetHashFormat(std::uint32_t& format) override {
        format = static_cast<std::uint32_t>(huxwend_common::PasswordHashFormat::Pbkdf2HmacSha256);
        return tuva::sOk;
    }

    result_t CreatePasswordToken(const tuva::any_struct_t& answer,
                                 tuva::InterfacePtr<Token>& token) override {
        // An answer of another type, such as SmartCardAnswer, gives null here and is rejected
        // before the authentication manager is involved.
        const auto* const typed = answer.As<tuva::PasswordAnswer>();
        if (!typed) return tuva::eInvalidArgument;
        // The lookup and the call may throw. Guarded turns that into a result code, so that no
        // exception leaves this interface method.
        return tuva::Guarded(tracer_.get(), [&] {
            return tuva::Get<IAuthenticationManager>(*locator_)->CreateToken(typed->login, typed->password,
                                                                             token);
        });
    }

    // The module itself can check all tokens of this host.
    result_t IsTokenSupported(Token*, bool& supported) override { return supported = false, tuva::sOk; }
    // Says "not supported" rather than "invalid", in line with the answer of IsTokenSupported.
    result_t IsTokenValid(Token*, Reason) override { return tuva::eNotSupported; }

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
};

// Reports granted and denied access in the trace and on the console.
class AccessLog final : public tuva::Implements<IAuthenticationEventSink> {
public:
    explicit AccessLog(Host& host) : tracer_(host.tracer) {}

    // Call this before the product starts.
    void TellTo(std::shared_ptr<Voice> voice) { voice_ = std::move(voice); }

    // Example: a failed request of anna with Reason::Exit becomes: Access: "anna" may not exit the
    // product.
    result_t OnAuthorization(Reason reason, bool succeeded, std::u16string_view login) override {
        return Note(login, succeeded ? "may" : "may not", reason);
    }
    result_t OnTokenAccess(Reason reason, std::u16string_view login) override {
        return Note(login, "needs no password to", reason);
    }

private:
    // Both event methods end here. The verdict must read well between the login and the words from
    // Describe, which begin with a verb.
    result_t Note(std::u16string_view login, const char* verdict, Reason reason) {
        return tuva::Guarded(tracer_.get(), [&] {
            const std::string line =
                "Access: \"" + Narrow(login) + "\" " + verdict + " " + Describe(reason) + ".";
            TUVA_TRACE(tracer_.get(), 700) << "host\t" << line;
            // Without a console there is no voice, and the line goes only to the trace.
            if (voice_) voice_->Tell(line);
        });
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    // Null until TellTo runs. Note reads it without a lock, so it must not change once events can
    // arrive.
    std::shared_ptr<Voice> voice_;
};

// Policy already fetches PromptHosts in its constructor, so that object needs no Serve call of its
// own. It is used inside the host and by the session events.
void Serve(Host& host) {
    host.Serve<Policy>();
    host.Serve<Credentials>();
    host.Serve<PasswordLibrary>();
    host.Serve<AccessLog>();
    host.Serve<SettingsByType>();
    host.Serve<ProcessGuard>();
    host.Serve<SecureDesktopSupport>();
    // Without this subscription, OnSessionChange would not run, and prompt processes and approvals
    // would outlast the logoff of their user.
    tuva::Check(host.sessions->Subscribe(&host.Get<PromptHosts>()));
}

void OpenConsole(Console& console) {
    console.host.Get<AccessLog>().TellTo(console.voice);
    // The lambda holds the console by reference, so the console must outlive the prompt processes
    // that start through it. The returned number is the exit code of the process.
    console.ui.SetPromptHost(
        [&console](const winapi::Program& program) { return RunPromptHost(console, program); });
}

// The two commands that change the protection carry kMayPrompt, because they may themselves have
// to wait for an answer. The empty braces in "off" fill the place of the help text, so that the
// flag lands in its own field.
constexpr Command kCommands[] = {
    {"password", "set LOGIN TEXT", "Protect the product with a password", SetPassword,
     "From then on, a prompt asks for the password before the product exits or most settings change.\n"
     "Answer it with \"answer LOGIN TEXT\" or \"refuse\". A correct answer is valid for five minutes.\n"
     "The product stores only a salted hash.",
     kMayPrompt},
    {"password", "off", "Remove the password", RemovePassword, {}, kMayPrompt},
    {"password", "check [LOGIN TEXT]", "Check whether a user may change settings", CheckPassword,
     "Without a login, this checks the user of the user interface.\n"
     "A wrong password delays the answer by five seconds."},
    {"password", "make LENGTH [lower|upper|digits|signs...]", "Generate a password", MakePassword,
     "The password contains all kinds of characters, or only those that you name. It isn't stored."},
    {"password", "admin LOGIN TEXT", "Check the credentials of a Windows administrator", CheckAdministrator},
    {"user", "NAME PASSWORD [admin]", "Add a Windows account", AddUser},
    {"client", "PROGRAM [LOGIN PASSWORD]", "List the tasks, as another program would", RunClient,
     "Example: \"client qmx.com\". The program has the rights of the login or, without one, of its user.\n"
     "Only the product's own programs can connect. While the product has no password, only qmxui.exe can."},
};

}  // namespace

// The order at shutdown matters: beforeStop refuses open prompts and ends their processes, so that
// the threads for which settle waits can finish.
extern const Package kPackage{
    .records = tuva::kRecords<tuva::PasswordAnswer, tuva::SmartCardAnswer>,
    .install = [] { InstallFile(kProductFolder, u"qmx.com", winapi::MakeImageFile({})); },
    .serve = Serve,
    .beforeStop = [](Host& host) { host.Get<PromptHosts>().Stop(); },
    .settle =
        [](Host&, Deadline deadline) {
            // RunPromptHost gives its thread this name, by which the clock finds it. Both places
            // must use the same constant, or this would not wait for prompt threads that still
            // run.
            return winapi::Machine::Current().clock().AwaitIdle(kPromptHostThread, deadline);
        },
    .subject = "Password protection",
    .commands = kCommands,
    .openConsole = OpenConsole,
};

}  // namespace host::security
