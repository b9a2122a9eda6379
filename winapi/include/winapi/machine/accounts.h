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

// Who is logged on in a session.
struct Session {
    std::u16string user;
    std::uint64_t logonTime = 0;
    bool connected = true;  // to a screen
};

// A card in a reader.
struct SmartCard {
    std::u16string reader;
    std::u16string container;
    std::u16string user;
    std::vector<DWORD> logonTypes = {2, 10};  // interactive, remote interactive
};

// The local users, and who of them is logged on. At the start "User", an administrator whose tokens come in
// a limited and a full one, is logged on in session 1. The machine keeps its users between runs; of
// passwords and PINs it has only salted hashes.
class Accounts {
public:
    explicit Accounts(Store& store);

    // Answers the SID.
    std::string AddUser(std::u16string_view name, bool administrator = false,
                        std::u16string_view password = {});
    // An account without one can't log on by LogonUserW.
    void SetPassword(std::u16string_view user, std::u16string_view password);
    bool HasPassword(std::u16string_view user, std::u16string_view password) const;
    void InsertCard(SmartCard card, std::u16string_view pin);
    // Nothing also for a wrong PIN.
    std::optional<SmartCard> UnlockCard(std::u16string_view reader, std::u16string_view container,
                                        std::u16string_view pin) const;
    // Of a user, a built-in group or the computer: "User", "BUILTIN\Users", "TESTPC\TESTPC".
    std::optional<Account> Find(std::u16string_view name) const;
    std::optional<Account> FindSid(std::string_view sid) const;

    // What the SIDs of all local users begin with.
    std::string DomainSid() const;
    void SetDomainSid(std::string_view sid);

    // Loads the user's registry keys, too.
    void LogOn(std::u16string_view user, DWORD session);
    void LogOff(DWORD session);
    void SetConnected(DWORD session, bool connected);
    std::map<DWORD, Session> Sessions() const;
    // The session at the machine's own screen; 0xFFFFFFFF while it changes.
    DWORD Console() const;
    void SetConsole(DWORD session);
    // Called with the session after a logon (code 5) and a logoff (code 6).
    void OnSessionChange(std::function<void(DWORD code, DWORD session)> handler);

    // The service process no longer holds the privilege, such as "SeDebugPrivilege".
    void TakeFromService(std::u16string_view privilege);

    // Runs `action` on the calling thread as that user: an administrator without his rights.
    void RunAs(std::u16string_view user, const std::function<void()>& action) const;

    // What a new process of the user has as its token; null without such a user. Only an administrator's
    // token can be the full one.
    std::shared_ptr<Token> MakeToken(std::u16string_view user, DWORD session, bool full = false) const;

private:
    struct User {
        std::u16string name;
        DWORD number;  // the last one of the SID
        bool administrator;
        std::string passwordHash = {};
    };
    struct Card : SmartCard {
        std::string pinHash;
    };
    void Keep(const User& user);  // under the lock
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
