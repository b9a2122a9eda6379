/*
 * Implements console commands for password protection, generated passwords, Windows accounts and
 * programs that act as clients of the product. A command checks its words with `Require`, calls
 * the product or the simulated machine, and reports with `Say`. Typed passwords pass through
 * `WideSecret`, and `ReadLogin` protects them before they go to the product. `CallAsProgram` lets
 * code run as if a given program had made the calls, which `RunClient` uses to open the product's
 * tasks.
 */
#include "commands.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include "bl/product/password_generator.h"
#include "bl/security/authentication.h"
#include "host/console/console.h"
#include "host/process/access_point.h"
#include "host/process/installation.h"
#include "host/process/of_product.h"
#include "host/process/require.h"
#include "host/process/settings.h"
#include "host/process/words.h"
#include "host/security/client.h"
#include "host/ui/task_list.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "tuva/base64.h"
#include "tuva/hex.h"
#include "tuva/paths.h"
#include "tuva/scope_end.h"
#include "tuva/text.h"
#include "tuva/windows/token.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"
#include "winapi/machine/processes.h"
#include "winapi/sessions.h"

namespace host::security {
namespace {

using namespace huxwend_common::authentication;

tuva::sensitive_string16_t WideSecret(std::string_view typed) {
    tuva::string16_t text = Wide(typed);
    // Wipes the ordinary string when the function ends, which is after the returned copy has been
    // made.
    const tuva::WipeAtEnd wipe(text);
    return tuva::sensitive_string16_t(text);
}

tuva::string8_t MakeSalt() {
    std::uint8_t random[16];
    Require(RAND_bytes(random, sizeof(random)) == 1, "random numbers can't be generated");
    // 16 random bytes become 32 hexadecimal digits.
    return tuva::ToLowerHexString(random);
}

// Uses the format that `GetHashFormat` returns to the module.
tuva::string8_t Hash(std::string_view password, std::string_view salt) {
    // The iteration count, the digest and the output size all shape the result: after a change to
    // one of them, hashes already stored no longer match their passwords. The salt goes in as its
    // hexadecimal text, not as the bytes it stands for.
    constexpr int kIterations = 1500;
    std::uint8_t derived[32];
    Require(
        PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
                          reinterpret_cast<const unsigned char*>(salt.data()), static_cast<int>(salt.size()),
                          kIterations, EVP_sha256(), sizeof(derived), derived) == 1,
        "the password can't be hashed");
    return tuva::text::EncodeBase64(derived);
}

// Keeps the rules and the extra accounts.
void StorePassword(Console& console, std::string_view login, std::string_view salt, std::string_view hash) {
    console.ui.Call([&](ost::IOstrelTmFacade& tasks) {
        ost::Blob blob;
        ost::PutToBlob(ost::cProfile(), blob);
        Require(tasks.GetProfileInfo("Product", blob));
        ost::SerializablePtr record;
        ost::GetFromBlob(blob, record);
        auto* const profile = record.As<ost::cProfile>();
        // Either cast can come back null, and the single check below covers both.
        auto* const settings = profile ? profile->cfg.settings.As<ost::cBLSettings>() : nullptr;
        Require(settings != nullptr, "the product's settings can't be read");

        // Refers into the record just read. The three assignments change only these fields, and
        // the whole profile is then written back, so everything else returns as it was.
        ost::PasswordProtectionSettings& protection = settings->passwordProtection;
        protection.login.assign(Wide(login));
        protection.passwordSalt.assign(Wide(salt));
        protection.passwordHash.assign(Wide(hash));
        ost::PutToBlob(*profile, blob);
        Require(tasks.SetProfileInfo("Product", blob, ost::ITaskManager::kStoreNow));
    });
}

void CreateTokenOfUi(Console& console, IAuthenticationManager& manager,
                     IAuthenticationManager::Token& token) {
    console.ui.Call([&](auto&) {
        // A null binding stands for the RPC call being served on this thread, so the caller can be
        // identified only inside `ui.Call`. From its process come the token and then the identity
        // under which the manager makes its own token.
        winapi::ULONG process = 0;
        Require(winapi::I_RpcBindingInqLocalClientPID(nullptr, &process) == 0, "the caller is unknown");
        tuva::windows::AccessToken user;
        Require(OpenProcessTokenById(process, user), "the caller is unknown");
        const tuva::windows::ImpersonationScope asUser(user);
        Require(manager.CreateCurrentUserToken(token));
    });
}

// Returns the program's full path. Programs in the product's folder must exist, others needn't.
tuva::string16_t FindProgram(std::string_view typed) {
    using namespace tuva::filesystem;
    tuva::string16_t path = Wide(typed);
    // A relative name is taken from the product's folder: "a.exe" means the program there, and so
    // has to exist.
    if (!IsAbsolute(path)) PrependFolder(path, kProductFolder);
    NormalizePath(path);
    Require(!MatchPathWithMask(path, kProductFolder, kDirectoryMask | kInSubdirectories) ||
                winapi::Machine::Current().files().Exists(path),
            "the product has no such program");
    return path;
}

}  // namespace

void SetPassword(Console& console, Arguments arguments) {
    const std::string &login = arguments[1], &password = arguments[2];
    Require(!login.empty() && !password.empty(), "login and password can't be empty");
    WideSecret(password);  // throws for invalid text, which could never be entered again
    // Made anew each time, so setting the same password twice stores two different hashes.
    const tuva::string8_t salt = MakeSalt();
    StorePassword(console, login, salt, Hash(password, salt));
    console.Say("Password protection is on.");
}

void RemovePassword(Console& console, Arguments) {
    // Empty login, salt and hash are what switches the protection off; nothing else in the profile
    // changes.
    StorePassword(console, "", "", "");
    console.Say("Password protection is off.");
}

void CheckPassword(Console& console, Arguments arguments) {
    const auto manager = tuva::Get<IAuthenticationManager>(*console.host.locator);
    IAuthenticationManager::Token token;
    // Without a login the check is made for the user of the interface process, otherwise for the
    // typed account.
    if (arguments.size() == 1) {
        CreateTokenOfUi(console, *manager, token);
    } else {
        const auto [login, password] = ReadLogin(console.host, arguments.subspan(1));
        Require(manager->CreateToken(login, password, token));
    }
    const tuva::result_t result = tuva::Get<IPermissionChecker>(*console.host.locator)
                                      ->CheckPermissionAndReport(token.get(), Reason::ChangeSettings);
    Require(result);
    // `Require` has already stopped on errors, so two kinds of success remain: `sOk` for a granted
    // permission, and another code when there is no protection to pass.
    console.Say(result == tuva::sOk ? "Access granted." : "Password protection is off.");
}

void MakePassword(Console& console, Arguments arguments) {
    constexpr std::string_view kNames[] = {"lower", "upper", "digits", "signs"};  // in the order of the bits
    // Without named kinds all are used. Otherwise each name sets the bit of its position: "lower
    // digits" gives 1 | 4 = 5, and "signs" alone gives 8.
    std::uint32_t classes = arguments.size() == 2 ? pwdlib::kAllClasses : 0;
    for (const std::string& name : arguments.subspan(2))
        classes |= 1u << (std::ranges::find(kNames, name) - std::begin(kNames));
    tuva::sensitive_string16_t password;
    const tuva::result_t result = OfProduct<product_platform::IPasswordGenerator>(console.host)
                                      ->GeneratePassword(OptionNumber(arguments[1]), classes, password);
    // This error gets a text that explains the limits; other errors go to the plain check after
    // it.
    Require(result != tuva::eInvalidArgument,
            "expected a length of up to 1024 characters, with room for one character of each kind");
    Require(result);
    tuva::string8_t text = tuva::text::Utf16ToUtf8(password.view());
    // The UTF-8 copy is an ordinary string, so it is wiped once it has been printed.
    const tuva::WipeAtEnd wipe(text);
    console.Say(text);
}

void CheckAdministrator(Console& console, Arguments arguments) {
    const auto [login, password] = ReadLogin(console.host, arguments.subspan(1));
    const tuva::result_t result =
        tuva::Get<IAdminCredentialsChecker>(*console.host.locator)->CheckAdminCredentials(login, password);
    Require(result);
    // Wrong credentials are an answer and not a failure: they arrive as a success code other than
    // `sOk`.
    console.Say(result == tuva::sOk ? "Yes, these are an administrator's credentials."
                                    : "No, these aren't an administrator's credentials.");
}

void AddUser(Console& console, Arguments arguments) {
    winapi::Accounts& accounts = winapi::Machine::Current().accounts();
    const tuva::string16_t name = Wide(arguments[0]);
    Require(!name.empty() && !arguments[1].empty(), "name and password can't be empty");
    // Windows uses both characters to join a name to a domain, as in DOMAIN\name and name@domain,
    // so a name with one of them would be ambiguous.
    Require(name.find_first_of(u"\\@") == name.npos, "a name can't have \\ or @ in it");
    Require(!accounts.Find(name), "this name already exists");
    // A third word, whatever it says here, makes the account an administrator.
    const bool administrator = arguments.size() == 3;
    accounts.AddUser(name, administrator, WideSecret(arguments[1]).view());
    console.Say("Windows has a new account: " + std::string(administrator ? "administrator " : "user ") +
                arguments[0] + ".");
}

void RunClient(Console& console, Arguments arguments) {
    RequireRunning(console.host);
    std::optional<tuva::PasswordAnswer> login;
    // Read before the program's call begins, so the password is protected under the host's own
    // identity. Without a login, `OpenTasks` gets a null pointer.
    if (arguments.size() == 3) login = ReadLogin(console.host, arguments.subspan(1));
    CallAsProgram(arguments[0], [&] {
        tuva::InterfacePtr<ost::IOstrelTmFacade> tasks;
        const tuva::result_t opened = AccessPoint(console.host).OpenTasks(login ? &*login : nullptr, tasks);
        Require(opened != tuva::eAlreadyExists, "the user interface is already running");
        Require(opened);
        // If the program is the user interface, the product would otherwise take its end for a crash, and
        // restart it.
        const tuva::AtScopeEnd end([&] { std::ignore = tasks->UnregisterClient(); });
        SayTasks(console, *tasks);
    });
}

}  // namespace host::security

namespace host {

tuva::PasswordAnswer ReadLogin(Host& host, Arguments words) {
    return {Wide(words[0]),
            Protect(*tuva::Get<tuva::IDataProtector>(*host.locator), security::WideSecret(words[1]).view())};
}

void CallAsProgram(std::string_view program, const std::function<void()>& calls) {
    winapi::Machine& machine = winapi::Machine::Current();
    // The process exists only in the simulated machine, in the session of the console's user, and
    // is ended when `calls` returns or throws.
    const winapi::DWORD process = machine.processes().Add(
        {.path = std::u16string(security::FindProgram(program)), .session = machine.accounts().Console()});
    const tuva::AtScopeEnd end([&] { machine.processes().End(process); });
    // Makes this process the caller that the product sees. It is declared after `end`, so the call
    // is over before the process ends.
    const winapi::ScopedRpcCall call(process);
    calls();
}

}  // namespace host
