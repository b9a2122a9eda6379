// What the host owes the product's password protection.
#include "host/process/package.h"

#include "bl/crypto/password_hash.h"
#include "bl/security/authentication.h"
#include "commands.h"
#include "host/console/console.h"
#include "policy.h"
#include "tuva/text.h"

namespace host::security {
namespace {

using huxwend_common::authentication::IAuthenticationManager;
using tuva::IAuthenticationEventSink;
using tuva::result_t;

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
        const auto* const typed = answer.As<tuva::PasswordAnswer>();
        if (!typed) return tuva::eInvalidArgument;
        return tuva::Guarded(tracer_.get(), [&] {
            return tuva::Get<IAuthenticationManager>(*locator_)->CreateToken(typed->login, typed->password,
                                                                             token);
        });
    }

    // This host makes no tokens of its own.
    result_t IsTokenSupported(Token*, bool& supported) override { return supported = false, tuva::sOk; }
    result_t IsTokenValid(Token*, Reason) override { return tuva::eNotSupported; }

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
};

// Traces who was let in or not, and tells the console.
class AccessLog final : public tuva::Implements<IAuthenticationEventSink> {
public:
    explicit AccessLog(Host& host) : tracer_(host.tracer) {}

    // Before the product starts.
    void TellTo(std::shared_ptr<Voice> voice) { voice_ = std::move(voice); }

    result_t OnAuthorization(Reason reason, bool succeeded, std::u16string_view login) override {
        return Note(login, succeeded ? "may" : "may not", reason);
    }
    result_t OnTokenAccess(Reason reason, std::u16string_view login) override {
        return Note(login, "needs no prompt to", reason);
    }

private:
    result_t Note(std::u16string_view login, const char* verdict, Reason reason) {
        return tuva::Guarded(tracer_.get(), [&] {
            const std::string line = "Access: \"" + std::string(tuva::text::Utf16ToUtf8(login)) + "\" " +
                                     verdict + " " + Describe(reason) + ".";
            TUVA_TRACE(tracer_.get(), 700) << "host\t" << line;
            if (voice_) voice_->Tell(line);
        });
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    std::shared_ptr<Voice> voice_;
};

void Serve(Host& host) {
    host.Serve<Policy>();
    host.Serve<Credentials>();
    host.Serve<AccessLog>();
}

constexpr Command kCommands[] = {
    {"password", "set LOGIN TEXT", "puts the product behind a password", SetPassword,
     "Only a salted hash is stored. It needs the user interface."},
    {"password", "off", "takes the password away", RemovePassword},
    {"password", "check [LOGIN TEXT]", "asks whether somebody may change settings", CheckPassword,
     "Without a login it asks for the user of the user interface."},
    {"password", "admin LOGIN TEXT", "asks whether that is an administrator of Windows", CheckAdministrator},
    {"user", "NAME PASSWORD [admin]", "adds an account to Windows", AddUser},
};

}  // namespace

extern const Package kPackage{
    .records = tuva::kRecords<tuva::PasswordAnswer>,
    .serve = Serve,
    .subject = "Password protection",
    .commands = kCommands,
    .openConsole = [](Console& console) { console.host.Get<AccessLog>().TellTo(console.voice); },
};

}  // namespace host::security
