#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "winapi/machine.h"
#include "winapi/machine/security.h"
#include "winapi/types.h"

namespace winapi {

class Store;
struct Token;

struct Account {
    enum class Kind { User = 1, Domain = 3, Alias = 4, WellKnownGroup = 5 };

    std::u16string domain;
    std::u16string name;
    std::string sid;
    Kind kind;
};

struct Session {
    std::u16string user;
    std::uint64_t logonTime = 0;
    bool connected = true;  // to a screen
};

struct SmartCard {
    std::u16string reader;
    std::u16string container;
    std::u16string user;
    std::vector<DWORD> logonTypes = {2, 10};  // interactive, remote interactive
};

// Local users and logon sessions. Initially "User", an administrator with a limited and a full token, is
// logged on in session 1. Users are kept between runs. Passwords and PINs are kept only as salted hashes.
class Accounts {
public:
    explicit Accounts(Store& store);

    // Returns the SID.
    std::string AddUser(std::u16string_view name, bool administrator = false,
                        std::u16string_view password = {});
    // LogonUserW rejects accounts without a password.
    void SetPassword(std::u16string_view user, std::u16string_view password);
    bool HasPassword(std::u16string_view user, std::u16string_view password) const;
    void InsertCard(SmartCard card, std::u16string_view pin);
    // Returns `std::nullopt` also for a wrong PIN.
    std::optional<SmartCard> UnlockCard(std::u16string_view reader, std::u16string_view container,
                                        std::u16string_view pin) const;
    // Finds a user, a built-in group or the computer: "User", "BUILTIN\Users", "TESTPC".
    std::optional<Account> Find(std::u16string_view name) const;
    std::optional<Account> FindSid(std::string_view sid) const;

    // Returns the SID that those of all local users begin with.
    std::string DomainSid() const;
    void SetDomainSid(std::string_view sid);

    // Also loads the user's registry keys.
    void LogOn(std::u16string_view user, DWORD session);
    void LogOff(DWORD session);
    void SetConnected(DWORD session, bool connected);
    std::map<DWORD, Session> Sessions() const;
    // Returns the session at the machine's own screen, or 0xFFFFFFFF while it changes.
    DWORD Console() const;
    void SetConsole(DWORD session);
    // Calls `handler` after each logon (code 5) and logoff (code 6).
    void OnSessionChange(std::function<void(DWORD code, DWORD session)> handler);

    // Removes a privilege, such as "SeDebugPrivilege", from the service process.
    void TakeFromService(std::u16string_view privilege);

    // Runs `action` on the calling thread as the user, with the limited token if the user has two.
    void RunAs(std::u16string_view user, const std::function<void()>& action) const;

    // Returns the token for a new process of the user, or null if there is no such user. `full` matters only
    // for administrators.
    std::shared_ptr<Token> MakeToken(std::u16string_view user, DWORD session, bool full = false) const;

private:
    struct User {
        std::u16string name;
        DWORD number;  // last part of the SID
        bool administrator;
        std::string passwordHash = {};
    };
    struct Card : SmartCard {
        std::string pinHash;
    };
    void Keep(const User& user);  // call with `mutex_` held
    std::vector<Account> All() const;
    std::optional<Account> FindUser(std::u16string_view name) const;

    Store& store_;
    mutable std::mutex mutex_;
    std::string domainSid_ = "S-1-5-21-3141592653-2718281828-1414213562";
    std::vector<User> users_{{u"Administrator", 500, true}, {u"Guest", 501, false}, {u"User", 1001, true}};
    std::vector<Card> cards_;
    std::map<DWORD, Session> sessions_;
    DWORD console_ = 1;
    std::function<void(DWORD, DWORD)> onSessionChange_;
};

}  // namespace winapi
