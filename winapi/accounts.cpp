/*
 * Keeps the users, sessions and smart cards of the machine, and makes access tokens for its users.
 * Users are loaded from the store at construction and written back on each change, while sessions
 * and cards stay in memory. Names and SIDs are resolved by searching a list that is built anew
 * from fixed accounts and the current users. One mutex guards the state. Since the searches lock
 * it themselves, methods call them before taking the lock, and handlers and hive functions run
 * outside it.
 */
#include "winapi/machine/accounts.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>
#include <charconv>
#include <stdexcept>

#include "kernel.h"

namespace winapi {
namespace {

// The last part of the SIDs of the two built-in users. MakeToken chooses groups and elevation by
// these numbers, not by names.
constexpr DWORD kAdministratorNumber = 500, kGuestNumber = 501;
constexpr char kGuests[] = "S-1-5-32-546", kAuthenticatedUsers[] = "S-1-5-11";

// "user:1002:name" contains 'A' for an administrator or 'U', then the password hash.
constexpr std::string_view kStored = "user:";
// Stored hashes begin with the salt, and Matches cuts it off by this size. Another size would make
// existing hashes useless.
constexpr std::size_t kSaltSize = 16;

// Returns the salt followed by the derived key.
std::string HashWith(std::string_view salt, std::u16string_view secret) {
    // The count isn't stored with the hash, so changing it would invalidate the stored passwords.
    constexpr int kIterations = 1000;
    unsigned char derived[32];
    // The length is in bytes, and each UTF-16 unit has two.
    if (!PKCS5_PBKDF2_HMAC(reinterpret_cast<const char*>(secret.data()), static_cast<int>(2 * secret.size()),
                           reinterpret_cast<const unsigned char*>(salt.data()), static_cast<int>(salt.size()),
                           kIterations, EVP_sha256(), sizeof(derived), derived))
        throw std::runtime_error("the password can't be hashed");
    return std::string(salt).append(std::begin(derived), std::end(derived));
}

// An empty secret gives an empty hash, which matches nothing.
std::string Hash(std::u16string_view secret) {
    if (secret.empty()) return {};
    unsigned char salt[kSaltSize];
    // Each call draws a new salt, so equal passwords get different hashes and have to be compared
    // through Matches.
    if (RAND_bytes(salt, sizeof(salt)) != 1) throw std::runtime_error("there are no random numbers");
    return HashWith(std::string(std::begin(salt), std::end(salt)), secret);
}

bool Matches(std::string_view hash, std::u16string_view secret) {
    // Derives the key again with the stored salt and compares the whole string, 16 bytes of salt
    // and 32 of key.
    return !secret.empty() && !hash.empty() && HashWith(hash.substr(0, kSaltSize), secret) == hash;
}

}  // namespace

Accounts::Accounts(Store& store) : store_(store) {
    store.ForEach(kStored, [&](std::string_view key, std::string_view value) {
        const std::string_view rest = key.substr(key.find(':') + 1);
        User user{ToUtf16(rest.substr(rest.find(':') + 1)), 0, value.starts_with('A')};
        // Parsing stops at the colon: "1002:name" gives 1002. Records without a number or a value
        // are skipped.
        if (std::from_chars(rest.begin(), rest.end(), user.number).ec != std::errc() || value.empty()) return;
        user.passwordHash = value.substr(1);
        // A stored record replaces a user already in the list under the same number, so saved
        // changes take precedence.
        std::erase_if(users_, [&](const User& builtIn) { return builtIn.number == user.number; });
        users_.push_back(std::move(user));
    });
    // AddUser relies on this order to find the highest number at the end.
    std::ranges::sort(users_, {}, &User::number);
}

// Expects the caller to hold the mutex. The key consists of number and name, so a new password
// overwrites the old record.
void Accounts::Keep(const User& user) {
    store_.Put(std::string(kStored) + std::to_string(user.number) + ":" + ToUtf8(user.name),
               (user.administrator ? "A" : "U") + user.passwordHash);
}

// The order matters to Find, which returns the first match. If a user has the computer's name, the
// bare name gives the computer.
std::vector<Account> Accounts::All() const {
    using Kind = Account::Kind;
    const std::u16string computer = Parts().facts->computerName;
    std::scoped_lock lock(mutex_);
    std::vector<Account> all{
        {computer, computer, domainSid_, Kind::Domain},
        {u"", u"Everyone", kEveryone, Kind::WellKnownGroup},
        {u"NT AUTHORITY", u"SYSTEM", kLocalSystem, Kind::WellKnownGroup},
        {u"NT AUTHORITY", u"LOCAL SERVICE", "S-1-5-19", Kind::WellKnownGroup},
        {u"NT AUTHORITY", u"NETWORK SERVICE", "S-1-5-20", Kind::WellKnownGroup},
        {u"BUILTIN", u"Administrators", kAdministrators, Kind::Alias},
        {u"BUILTIN", u"Users", kUsers, Kind::Alias},
        {u"BUILTIN", u"Guests", kGuests, Kind::Alias},
    };
    for (const User& user : users_)
        all.push_back({computer, user.name, domainSid_ + "-" + std::to_string(user.number), Kind::User});
    return all;
}

std::optional<Account> Accounts::Find(std::u16string_view name) const {
    const auto border = name.find(u'\\');
    const std::u16string_view last = name.substr(border + 1);  // whole name if there is no backslash
    for (const Account& account : All()) {
        if (!EqualNoCase(account.name, last)) continue;
        if (border == std::u16string_view::npos) return account;
        // NAME\NAME means the user of that name, not the computer.
        if (account.kind != Account::Kind::Domain && EqualNoCase(account.domain, name.substr(0, border)))
            return account;
    }
    return std::nullopt;
}

std::optional<Account> Accounts::FindUser(std::u16string_view name) const {
    for (const Account& account : All())
        if (account.kind == Account::Kind::User && EqualNoCase(account.name, name)) return account;
    return std::nullopt;
}

std::optional<Account> Accounts::FindSid(std::string_view sid) const {
    for (const Account& account : All())
        if (account.sid == sid) return account;
    return std::nullopt;
}

std::string Accounts::AddUser(std::u16string_view name, bool administrator, std::u16string_view password) {
    std::scoped_lock lock(mutex_);
    // The last user has the highest number, so the new one is unused: after 1002 comes 1003. With
    // an empty password, the user exists but no password matches.
    const User user{std::u16string(name), users_.back().number + 1, administrator, Hash(password)};
    Keep(user);
    users_.push_back(user);
    return domainSid_ + "-" + std::to_string(user.number);
}

void Accounts::SetPassword(std::u16string_view name, std::u16string_view password) {
    // Throws if the user is unknown. The account carries the name as stored, so the exact
    // comparison below finds it even if the caller's spelling differs in case.
    const Account account = FindUser(name).value();
    std::scoped_lock lock(mutex_);
    User& user = *std::ranges::find(users_, account.name, &User::name);
    // Changes a copy and stores it first. If hashing or storing throws, the old password remains
    // valid in memory.
    User changed = user;
    changed.passwordHash = Hash(password);
    Keep(changed);
    user = std::move(changed);
}

bool Accounts::HasPassword(std::u16string_view name, std::u16string_view password) const {
    std::scoped_lock lock(mutex_);
    return std::ranges::any_of(users_, [&](const User& user) {
        return EqualNoCase(user.name, name) && Matches(user.passwordHash, password);
    });
}

void Accounts::InsertCard(SmartCard card, std::u16string_view pin) {
    std::scoped_lock lock(mutex_);
    cards_.push_back({std::move(card), Hash(pin)});
}

std::optional<SmartCard> Accounts::UnlockCard(std::u16string_view reader, std::u16string_view container,
                                              std::u16string_view pin) const {
    std::scoped_lock lock(mutex_);
    // The result is copied as a plain SmartCard, which leaves the PIN hash behind.
    for (const Card& card : cards_)
        if (card.reader == reader && card.container == container && Matches(card.pinHash, pin)) return card;
    return std::nullopt;
}

std::string Accounts::DomainSid() const {
    std::scoped_lock lock(mutex_);
    return domainSid_;
}

void Accounts::SetDomainSid(std::string_view sid) {
    const auto sessions = Sessions();
    // User SIDs start with the domain SID, so the hives must be unloaded under the old SIDs before
    // the change and loaded under the new ones after it.
    for (const auto& [id, session] : sessions) UnloadHive(FindUser(session.user)->sid);
    {
        std::scoped_lock lock(mutex_);
        domainSid_ = sid;
    }
    for (const auto& [id, session] : sessions) LoadHive(FindUser(session.user)->sid);
}

// Returns a copy, so callers can loop over it without the lock.
std::map<DWORD, Session> Accounts::Sessions() const {
    std::scoped_lock lock(mutex_);
    return sessions_;
}

void Accounts::SetConnected(DWORD session, bool connected) {
    std::scoped_lock lock(mutex_);
    // Throws if nobody is logged on to the session.
    sessions_.at(session).connected = connected;
}

DWORD Accounts::Console() const {
    std::scoped_lock lock(mutex_);
    return console_;
}

void Accounts::SetConsole(DWORD session) {
    std::scoped_lock lock(mutex_);
    console_ = session;
}

void Accounts::OnSessionChange(std::function<void(DWORD, DWORD)> handler) {
    std::scoped_lock lock(mutex_);
    onSessionChange_ = std::move(handler);
}

void Accounts::LogOn(std::u16string_view user, DWORD session) {
    constexpr DWORD kLoggedOn = 5;
    // Ends the session's previous logon, including its event. Nothing happens if the session is
    // free.
    LogOff(session);
    LoadHive(FindUser(user).value().sid);
    std::function<void(DWORD, DWORD)> handler;
    {
        std::scoped_lock lock(mutex_);
        sessions_[session] = {std::u16string(user), Parts().clock.Now()};
        handler = onSessionChange_;
    }
    // Called on a copy and without the lock, so the handler may use this object or replace the
    // handler.
    if (handler) handler(kLoggedOn, session);
}

void Accounts::LogOff(DWORD session) {
    constexpr DWORD kLoggedOff = 6;
    std::u16string user;
    std::function<void(DWORD, DWORD)> handler;
    {
        std::scoped_lock lock(mutex_);
        // Taking the entry out under the lock lets only one of two simultaneous calls go on to
        // unload the hive.
        const auto entry = sessions_.extract(session);
        if (!entry) return;
        user = entry.mapped().user;
        handler = onSessionChange_;
    }
    UnloadHive(FindUser(user).value().sid);
    if (handler) handler(kLoggedOff, session);
}

std::shared_ptr<Token> Accounts::MakeToken(std::u16string_view name, DWORD session, bool full) const {
    const auto account = FindUser(name);
    if (!account) return nullptr;
    std::scoped_lock lock(mutex_);
    const auto user = std::ranges::find(users_, account->name, &User::name);

    auto token = std::make_shared<Token>();
    token->user = account->sid;
    token->session = session;
    token->groups = {{kEveryone}, {kAuthenticatedUsers}, {user->number == kGuestNumber ? kGuests : kUsers}};
    token->privileges = {Privilege::ChangeNotify};
    if (!user->administrator) return token;

    // Of all administrators, only the built-in one has a single token.
    const bool split = user->number != kAdministratorNumber;
    // Built-in administrators and ordinary users keep the default elevation, and for them `full`
    // has no effect.
    if (split) token->elevation = full ? Elevation::Full : Elevation::Limited;
    if (split && !full) {
        // The group still counts for deny entries, but no longer grants anything.
        token->groups.push_back({kAdministrators, SE_GROUP_USE_FOR_DENY_ONLY});
    } else {
        token->groups.push_back({kAdministrators, Group().attributes | SE_GROUP_OWNER});
        // These privileges are held but not enabled. A program has to enable them before IsEnabled
        // reports them.
        token->privileges = {Privilege::ChangeNotify, Privilege::Debug, Privilege::IncreaseQuota,
                             Privilege::ProfileSingleProcess};
    }
    return token;
}

void Accounts::RunAs(std::u16string_view user, const std::function<void()>& action) const {
    // Restores the previous token even if the action throws, which also makes nested calls work.
    struct Scope {
        std::shared_ptr<Token> before = CurrentThread().impersonation;
        ~Scope() { CurrentThread().impersonation = before; }
    } scope;
    // Stays 0 if the user isn't logged on. With several sessions, the highest number wins, because
    // the map is sorted.
    DWORD session = 0;
    for (const auto& [id, who] : Sessions())
        if (EqualNoCase(who.user, user)) session = id;
    auto token = MakeToken(user, session);
    token->primary = false;
    CurrentThread().impersonation = std::move(token);
    action();
}

void Accounts::TakeFromService(std::u16string_view privilege) {
    // Changes the token that the service already runs with. Afterwards, enabling the privilege
    // fails as not held. An unknown name throws.
    Parts().processes.store().service->token->privileges.Remove(FindPrivilege(privilege).value());
}

}  // namespace winapi
