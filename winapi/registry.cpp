#include "winapi/registry.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kernel.h"
#include "winapi/open_files.h"
#include "winapi/security.h"

namespace winapi {
namespace {

using Names = NoCaseLess;

struct Watch {
    const Object* key;  // the watching handle; closing it signals the event
    std::function<void()> signal;
    DWORD filter;
    bool subtree;
};

struct Value {
    std::u16string name;  // as first spelled
    RegistryValue data;
};

struct Key : std::enable_shared_from_this<Key> {
    std::u16string name;
    std::weak_ptr<Key> parent;
    std::map<std::u16string, std::shared_ptr<Key>, Names> children;
    std::map<std::u16string, Value, Names> values;
    std::optional<Descriptor> security;
    std::uint64_t written = 0;
    bool deleted = false;
    std::vector<Watch> watches;

    std::u16string Path() const {
        const auto above = parent.lock();
        return above && !above->name.empty() ? above->Path() + u"\\" + name : name;
    }
};

struct KeyHandle final : Object {
    explicit KeyHandle(std::shared_ptr<Key> opened) : key(std::move(opened)) {}
    std::string Describe() const override { return "Key " + ToUtf8(key->Path()); }
    const std::shared_ptr<Key> key;
};

std::vector<std::u16string_view> Split(std::u16string_view path) {
    std::vector<std::u16string_view> parts;
    while (!path.empty()) {
        const auto end = std::min(path.find(u'\\'), path.size());
        if (end > 0) parts.push_back(path.substr(0, end));
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return parts;
}

}  // namespace

// Keys are stored as "key:PATH", and their values as "value:PATH\0NAME".
struct RegistryStore {
    RegistryStore(Store& disk, Clock& clock) : disk_(disk), clock_(clock) {
        disk_.ForEach("key:",
                      [&](std::string_view path, std::string_view) { Make(ToUtf16(path.substr(4))); });
        disk_.ForEach("value:", [&](std::string_view entry, std::string_view data) {
            const auto border = entry.find('\0');
            DWORD type;
            std::memcpy(&type, data.data(), sizeof(type));
            const std::u16string name = ToUtf16(entry.substr(border + 1));
            Make(ToUtf16(entry.substr(6, border - 6)))->values[name] = {name,
                                                                        {type, std::string(data.substr(4))}};
        });
        // HKU contains a user's keys only while they are needed.
        unloaded_ = std::exchange(Make(u"HKU")->children, {});
        loaded_ = true;
        Preset();
    }

    std::shared_ptr<Key> Find(std::shared_ptr<Key> key, std::u16string_view path) const {
        for (const auto part : Split(path)) {
            const auto child = key->children.find(std::u16string(part));
            if (child == key->children.end()) return nullptr;
            key = child->second;
        }
        return key;
    }

    // Doesn't store the keys: each run creates them again.
    std::shared_ptr<Key> Make(std::u16string_view path) { return Make(root_, path); }

    std::shared_ptr<Key> Make(std::shared_ptr<Key> key, std::u16string_view path) {
        for (const auto part : Split(path)) {
            auto& child = key->children[std::u16string(part)];
            if (!child) {
                child = std::make_shared<Key>();
                child->name = part;
                child->parent = key;
                if (loaded_) {
                    child->written = clock_.Now();
                    Changed(*key, REG_NOTIFY_CHANGE_NAME);
                }
            }
            key = child;
        }
        return key;
    }

    // `Create`, `Remove` and `SetValue` change the disk first. If one throws, nothing has changed.
    std::shared_ptr<Key> Create(std::u16string_view path) { return Create(root_, path); }

    std::shared_ptr<Key> Create(const std::shared_ptr<Key>& from, std::u16string_view path) {
        std::vector<std::string> missing;
        std::u16string spelled = from->Path();
        auto key = from;
        for (const auto part : Split(path)) {
            if (key) key = Find(key, part);
            spelled.append(spelled.empty() ? u"" : u"\\").append(key ? key->name : part);
            if (!key) missing.push_back("key:" + ToUtf8(spelled));
        }
        if (key) return key;
        disk_.PutEmpty(missing);
        return Make(from, path);
    }

    void Remove(const std::shared_ptr<Key>& key) {
        const std::string path = ToUtf8(key->Path());
        disk_.Remove("key:" + path, {"key:" + path + "\\", "value:" + path + "\\", "value:" + path + '\0'});
        MarkDeleted(*key);
        if (const auto parent = key->parent.lock()) {
            parent->children.erase(key->name);
            Changed(*parent, REG_NOTIFY_CHANGE_NAME);
        }
    }

    void SetValue(Key& key, std::u16string_view name, RegistryValue data) {
        const auto known = key.values.find(std::u16string(name));
        const std::u16string spelled(known == key.values.end() ? name : known->second.name);
        const std::string type(reinterpret_cast<const char*>(&data.type), sizeof(data.type));
        disk_.Put(ValueKey(key, spelled), type + data.bytes);
        key.values[spelled] = {spelled, std::move(data)};
        key.written = clock_.Now();
        Changed(key, REG_NOTIFY_CHANGE_LAST_SET);
    }

    // Signals the events whose watch covers this key and this kind of change.
    void Changed(Key& key, DWORD kind) {
        for (auto at = key.shared_from_this(); at; at = at->parent.lock())
            Fire(*at, [&](const Watch& watch) {
                return (watch.filter & kind) && (watch.subtree || at.get() == &key);
            });
    }

    template <class Which>
    void Fire(Key& key, Which which) {
        std::erase_if(key.watches, [&](const Watch& watch) {
            if (!which(watch)) return false;
            watch.signal();
            return true;
        });
    }

    std::optional<Descriptor> SecurityOf(const Key& key) const {
        const auto parent = key.parent.lock();
        if (!parent || (key.security && key.security->isProtected)) return key.security;
        return WithInherited(key.security, SecurityOf(*parent), true);
    }

    // `unloaded_` holds the keys of users whose hive isn't loaded.
    void LoadHive(std::u16string_view user) {
        if (users_[std::u16string(user)]++ > 0) return;
        for (const std::u16string& name : {std::u16string(user), std::u16string(user) + u"_Classes"}) {
            const auto users = Make(u"HKU");
            if (auto hive = unloaded_.extract(name)) users->children.insert(std::move(hive));
            Make(users, name);
        }
    }

    void UnloadHive(std::u16string_view user) {
        if (--users_[std::u16string(user)] > 0) return;
        for (const std::u16string& name : {std::u16string(user), std::u16string(user) + u"_Classes"})
            if (auto hive = Make(u"HKU")->children.extract(name)) unloaded_.insert(std::move(hive));
    }

    std::shared_ptr<Key> root() const { return root_; }
    std::recursive_mutex mutex;  // held while signaling events, which only locks the scheduler

private:
    static std::string ValueKey(const Key& key, std::u16string_view name) {
        return "value:" + ToUtf8(key.Path()) + '\0' + ToUtf8(name);
    }

    void MarkDeleted(Key& key) {
        key.deleted = true;
        Fire(key, [](const Watch&) { return true; });
        for (const auto& [name, child] : key.children) MarkDeleted(*child);
    }

    void Preset();

    Store& disk_;
    Clock& clock_;
    std::shared_ptr<Key> root_ = std::make_shared<Key>();
    std::map<std::u16string, std::shared_ptr<Key>, Names> unloaded_;
    std::map<std::u16string, int, Names> users_;
    bool loaded_ = false;
};

namespace {

RegistryStore& Reg() {
    return Parts().registry.store();
}

RegistryValue TextValue(std::u16string_view text) {
    RegistryValue value{REG_SZ, std::string((text.size() + 1) * sizeof(WCHAR), '\0')};
    std::memcpy(value.bytes.data(), text.data(), text.size() * sizeof(WCHAR));
    return value;
}

RegistryValue NumberValue(DWORD number) {
    return {REG_DWORD, std::string(reinterpret_cast<const char*>(&number), sizeof(number))};
}

// Replaces HKCU with the registry path of the process's user.
std::u16string FullPath(std::u16string_view path) {
    const auto user = [] { return ToUtf16(CurrentThread().process->token->user); };
    if (path.starts_with(u"HKCU")) return u"HKU\\" + user() + std::u16string(path.substr(4));
    return std::u16string(path);
}

std::u16string PredefinedPath(HKEY key) {
    switch (static_cast<std::uintptr_t>(key)) {
        case 0x80000000:
            return u"HKLM\\SOFTWARE\\Classes";
        case 0x80000001:
            return FullPath(u"HKCU");
        case 0x80000002:
            return u"HKLM";
        case 0x80000003:
            return u"HKU";
        case 0x80000005:
            return u"HKLM\\SYSTEM\\CurrentControlSet\\Hardware Profiles\\Current";
        default:
            return {};
    }
}

struct OpenKey {
    std::shared_ptr<Key> key;
    std::shared_ptr<Object> handle;
    LSTATUS error = 0;
};

OpenKey Use(HKEY handle, DWORD access) {
    if (const auto path = PredefinedPath(handle); !path.empty()) return {Reg().Make(path), nullptr};
    const auto opened = Parts().handles.Find<KeyHandle>(handle);
    if (!opened) return {.error = ERROR_INVALID_HANDLE};
    if (opened->key->deleted) return {.error = ERROR_KEY_DELETED};
    if ((opened.access & access) != access) return {.error = ERROR_ACCESS_DENIED};
    return {opened->key, opened.object};
}

LSTATUS Open(const std::shared_ptr<Key>& key, DWORD access, const char* function, HKEY* result) {
    access &= ~(KEY_WOW64_64KEY | KEY_WOW64_32KEY);
    const auto security = Reg().SecurityOf(*key);
    if (!AccessCheck(CurrentThread().EffectiveToken(), security ? &*security : nullptr, access, kKeyRights))
        return ERROR_ACCESS_DENIED;
    DWORD granted = MapGeneric(access, kKeyRights);
    if (access & MAXIMUM_ALLOWED) granted |= KEY_ALL_ACCESS;
    *result = Parts().handles.Add<HKEY>(std::make_shared<KeyHandle>(key), granted, function);
    return 0;
}

LSTATUS OpenBelow(HKEY parent, std::u16string_view name, DWORD access, const char* function, HKEY* result) {
    std::scoped_lock lock(Reg().mutex);
    const OpenKey from = Use(parent, 0);
    if (from.error) return from.error;
    const auto key = Reg().Find(from.key, name);
    return key ? Open(key, access, function, result) : static_cast<LSTATUS>(ERROR_FILE_NOT_FOUND);
}

template <class Char>
LSTATUS CopyName(std::basic_string_view<Char> text, Char* buffer, DWORD* size) {
    if (text.size() >= *size) return ERROR_MORE_DATA;
    std::copy(text.begin(), text.end(), buffer);
    buffer[text.size()] = 0;
    *size = static_cast<DWORD>(text.size());
    return 0;
}

// Copies the data, or only returns its size if there is no buffer.
LSTATUS CopyData(const RegistryValue& value, DWORD* type, void* data, DWORD* size) {
    if (type) *type = value.type;
    if (!size) return data ? ERROR_INVALID_PARAMETER : 0;
    const DWORD room = std::exchange(*size, static_cast<DWORD>(value.bytes.size()));
    if (!data) return 0;
    if (room < value.bytes.size()) return ERROR_MORE_DATA;
    std::memcpy(data, value.bytes.data(), value.bytes.size());
    return 0;
}

LSTATUS ChildName(HKEY parent, DWORD index, std::u16string& name, FILETIME* written) {
    std::scoped_lock lock(Reg().mutex);
    const OpenKey key = Use(parent, KEY_ENUMERATE_SUB_KEYS);
    if (key.error) return key.error;
    if (index >= key.key->children.size()) return ERROR_NO_MORE_ITEMS;
    const auto& child = std::next(key.key->children.begin(), index)->second;
    name = child->name;
    if (written) *written = ToFileTime(child->written);
    return 0;
}

}  // namespace

void RegistryStore::Preset() {
    LoadHive(ToUtf16(kLocalSystem));
    for (const auto path : {u"HKLM\\SOFTWARE\\Classes", u"HKLM\\SYSTEM\\CurrentControlSet\\Control",
                            u"HKLM\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Installer\\UpgradeCodes"})
        Make(path);
    constexpr BYTE kComesDown = 0x02;
    Make(u"HKLM\\SOFTWARE")->security =
        Descriptor{.dacl = {{{.flags = kComesDown, .mask = KEY_ALL_ACCESS, .sid = kLocalSystem},
                             {.flags = kComesDown, .mask = KEY_ALL_ACCESS, .sid = kAdministrators},
                             {.flags = kComesDown, .mask = KEY_READ, .sid = kUsers}}}};
    const auto preset = [&](std::u16string_view path, const char16_t* name, RegistryValue value) {
        Make(path)->values.try_emplace(name, Value{name, std::move(value)});
    };
    constexpr std::u16string_view kVersion = u"HKLM\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion";
    preset(kVersion, u"InstallationType", TextValue(u"Client"));
    preset(kVersion, u"UBR", NumberValue(3803));
    preset(kVersion, u"ProductName", TextValue(u"Windows 10 Pro"));
    preset(kVersion, u"EditionID", TextValue(u"Professional"));
    const std::u16string stores = u"HKLM\\SOFTWARE\\Microsoft\\SystemCertificates\\";
    preset(stores + u"MY", u"LocalizedName", TextValue(u"Personal"));
    preset(stores + u"Root", u"LocalizedName", TextValue(u"Trusted roots"));
    const std::u16string providers = u"HKLM\\SOFTWARE\\Microsoft\\Cryptography\\Defaults\\Provider Types\\";
    preset(providers + u"Type 001", u"Name", TextValue(u"Microsoft Strong Cryptographic Provider"));
    preset(providers + u"Type 024", u"Name",
           TextValue(u"Microsoft Enhanced RSA and AES Cryptographic Provider"));
}

void LoadHive(std::string_view sid) {
    std::scoped_lock lock(Reg().mutex);
    Reg().LoadHive(ToUtf16(sid));
}

void UnloadHive(std::string_view sid) {
    std::scoped_lock lock(Reg().mutex);
    Reg().UnloadHive(ToUtf16(sid));
}

std::shared_ptr<RegistryStore> MakeRegistryStore(Store& store, Clock& clock) {
    return std::make_shared<RegistryStore>(store, clock);
}

Registry::Registry(std::shared_ptr<RegistryStore> store) : store_(std::move(store)) {}

void Registry::Create(std::u16string_view path) {
    std::scoped_lock lock(store_->mutex);
    store_->Create(FullPath(path));
}

void Registry::Delete(std::u16string_view path) {
    std::scoped_lock lock(store_->mutex);
    if (const auto key = store_->Find(store_->root(), FullPath(path))) store_->Remove(key);
}

bool Registry::Exists(std::u16string_view path) const {
    std::scoped_lock lock(store_->mutex);
    return store_->Find(store_->root(), FullPath(path)) != nullptr;
}

std::vector<std::u16string> Registry::Children(std::u16string_view path) const {
    std::scoped_lock lock(store_->mutex);
    std::vector<std::u16string> names;
    if (const auto key = store_->Find(store_->root(), FullPath(path)))
        for (const auto& [name, child] : key->children) names.push_back(child->name);
    return names;
}

void Registry::Set(std::u16string_view path, std::u16string_view name, const RegistryValue& value) {
    std::scoped_lock lock(store_->mutex);
    store_->SetValue(*store_->Create(FullPath(path)), name, value);
}

void Registry::SetText(std::u16string_view path, std::u16string_view name, std::u16string_view text) {
    Set(path, name, TextValue(text));
}

void Registry::SetNumber(std::u16string_view path, std::u16string_view name, DWORD number) {
    Set(path, name, NumberValue(number));
}

std::optional<RegistryValue> Registry::Get(std::u16string_view path, std::u16string_view name) const {
    std::scoped_lock lock(store_->mutex);
    const auto key = store_->Find(store_->root(), FullPath(path));
    if (!key) return std::nullopt;
    const auto value = key->values.find(std::u16string(name));
    return value == key->values.end() ? std::nullopt : std::optional(value->second.data);
}

std::optional<std::u16string> Registry::GetText(std::u16string_view path, std::u16string_view name) const {
    const auto value = Get(path, name);
    if (!value || (value->type != REG_SZ && value->type != REG_EXPAND_SZ)) return std::nullopt;
    std::u16string text(value->bytes.size() / sizeof(WCHAR), u'\0');
    std::memcpy(text.data(), value->bytes.data(), text.size() * sizeof(WCHAR));
    if (!text.empty() && text.back() == 0) text.pop_back();
    return text;
}

std::optional<DWORD> Registry::GetNumber(std::u16string_view path, std::u16string_view name) const {
    const auto value = Get(path, name);
    DWORD number;
    if (!value || value->type != REG_DWORD || value->bytes.size() != sizeof(number)) return std::nullopt;
    std::memcpy(&number, value->bytes.data(), sizeof(number));
    return number;
}

std::vector<std::u16string> Registry::ValueNames(std::u16string_view path) const {
    std::scoped_lock lock(store_->mutex);
    std::vector<std::u16string> names;
    if (const auto key = store_->Find(store_->root(), FullPath(path)))
        for (const auto& [folded, value] : key->values) names.push_back(value.name);
    return names;
}

LSTATUS RegOpenKeyExW(HKEY key, const WCHAR* subKey, DWORD, DWORD access, HKEY* result) {
    if (const DWORD error = Enter(__func__, View(subKey))) return error;
    return OpenBelow(key, View(subKey), access, __func__, result);
}

LSTATUS RegCreateKeyExW(HKEY parent, const WCHAR* subKey, DWORD, const WCHAR*, DWORD, DWORD access,
                        const SECURITY_ATTRIBUTES* attributes, HKEY* result, DWORD* disposition) {
    if (const DWORD error = Enter(__func__, View(subKey))) return error;
    std::scoped_lock lock(Reg().mutex);
    const OpenKey from = Use(parent, 0);
    if (from.error) return from.error;
    auto key = Reg().Find(from.key, View(subKey));
    const bool created = !key;
    if (created) {
        const auto security = Reg().SecurityOf(*from.key);
        if (!AccessCheck(CurrentThread().EffectiveToken(), security ? &*security : nullptr,
                         KEY_CREATE_SUB_KEY, kKeyRights))
            return ERROR_ACCESS_DENIED;
        if (const DWORD error = DiskError([&] { key = Reg().Create(from.key, View(subKey)); })) return error;
        key->security = ReadDescriptor(attributes);
    }
    if (disposition) *disposition = created ? REG_CREATED_NEW_KEY : REG_OPENED_EXISTING_KEY;
    return Open(key, access, __func__, result);
}

DWORD SetKeySecurity(HANDLE handle, DWORD parts, const ACL* dacl) {
    std::scoped_lock lock(Reg().mutex);
    const OpenKey key = Use(HKEY{static_cast<std::uintptr_t>(handle)}, WRITE_DAC);
    if (key.error) return key.error;
    Descriptor security = key.key->security.value_or(Descriptor{});
    security.isProtected = parts & PROTECTED_DACL_SECURITY_INFORMATION;
    security.dacl = dacl ? std::optional(ReadAcl(dacl)) : std::nullopt;
    key.key->security = std::move(security);
    Reg().Changed(*key.key, REG_NOTIFY_CHANGE_SECURITY);
    return 0;
}

LSTATUS RegCloseKey(HKEY key) {
    if (const DWORD error = EnterClosing(__func__)) return error;
    if (!PredefinedPath(key).empty()) return 0;
    const auto closed =
        std::dynamic_pointer_cast<KeyHandle>(Parts().handles.Close(static_cast<std::uintptr_t>(key)));
    if (!closed) return ERROR_INVALID_HANDLE;
    std::scoped_lock lock(Reg().mutex);
    Reg().Fire(*closed->key, [&](const Watch& watch) { return watch.key == closed.get(); });
    return 0;
}

LSTATUS RegDeleteKeyW(HKEY parent, const WCHAR* subKey) {
    if (const DWORD error = Enter(__func__, View(subKey))) return error;
    std::scoped_lock lock(Reg().mutex);
    const OpenKey from = Use(parent, 0);
    if (from.error) return from.error;
    const auto key = Reg().Find(from.key, View(subKey));
    if (!key) return ERROR_FILE_NOT_FOUND;
    const auto security = Reg().SecurityOf(*key);
    const bool allowed =
        AccessCheck(CurrentThread().EffectiveToken(), security ? &*security : nullptr, DELETE, kKeyRights);
    if (!key->children.empty() || !allowed) return ERROR_ACCESS_DENIED;
    return DiskError([&] { Reg().Remove(key); });
}

LSTATUS RegQueryValueExW(HKEY handle, const WCHAR* name, DWORD*, DWORD* type, void* data, DWORD* size) {
    if (const DWORD error = Enter(__func__, View(name))) return error;
    std::scoped_lock lock(Reg().mutex);
    const OpenKey key = Use(handle, KEY_QUERY_VALUE);
    if (key.error) return key.error;
    const auto value = key.key->values.find(std::u16string(View(name)));
    if (value == key.key->values.end()) return ERROR_FILE_NOT_FOUND;
    return CopyData(value->second.data, type, data, size);
}

LSTATUS RegSetValueExW(HKEY handle, const WCHAR* name, DWORD, DWORD type, const void* data, DWORD size) {
    if (const DWORD error = Enter(__func__, View(name))) return error;
    std::scoped_lock lock(Reg().mutex);
    const OpenKey key = Use(handle, KEY_SET_VALUE);
    if (key.error) return key.error;
    RegistryValue value{type, std::string(static_cast<const char*>(data), size)};
    return DiskError([&] { Reg().SetValue(*key.key, View(name), std::move(value)); });
}

LSTATUS RegEnumKeyExW(HKEY key, DWORD index, WCHAR* name, DWORD* size, DWORD*, WCHAR*, DWORD*,
                      FILETIME* written) {
    if (const DWORD error = Enter(__func__)) return error;
    std::u16string child;
    if (const LSTATUS error = ChildName(key, index, child, written)) return error;
    return CopyName<WCHAR>(child, name, size);
}

LSTATUS RegEnumValueW(HKEY handle, DWORD index, WCHAR* name, DWORD* nameSize, DWORD*, DWORD* type, void* data,
                      DWORD* size) {
    if (const DWORD error = Enter(__func__)) return error;
    std::scoped_lock lock(Reg().mutex);
    const OpenKey key = Use(handle, KEY_QUERY_VALUE);
    if (key.error) return key.error;
    if (index >= key.key->values.size()) return ERROR_NO_MORE_ITEMS;
    const Value& value = std::next(key.key->values.begin(), index)->second;
    if (const LSTATUS error = CopyName<WCHAR>(value.name, name, nameSize)) return error;
    return CopyData(value.data, type, data, size);
}

LSTATUS RegNotifyChangeKeyValue(HKEY handle, BOOL subtree, DWORD filter, HANDLE event, BOOL) {
    if (const DWORD error = Enter(__func__)) return error;
    std::scoped_lock lock(Reg().mutex);
    const OpenKey key = Use(handle, KEY_NOTIFY);
    if (key.error) return key.error;
    if (filter == 0) return ERROR_INVALID_PARAMETER;
    auto signal = SignalOf(event);
    if (!signal) return ERROR_INVALID_HANDLE;
    key.key->watches.push_back({key.handle.get(), std::move(signal), filter, subtree != FALSE});
    return 0;
}

namespace {

LSTATUS OpenHive(std::u16string_view path, DWORD access, const char* function, HKEY* result) {
    std::scoped_lock lock(Reg().mutex);
    const auto key = Reg().Find(Reg().root(), path);
    return key ? Open(key, access, function, result) : static_cast<LSTATUS>(ERROR_FILE_NOT_FOUND);
}

}  // namespace

LSTATUS RegOpenCurrentUser(DWORD access, HKEY* result) {
    if (const DWORD error = Enter(__func__)) return error;
    return OpenHive(u"HKU\\" + ToUtf16(CurrentThread().EffectiveToken().user), access, __func__, result);
}

LSTATUS RegOpenUserClassesRoot(HANDLE token, DWORD, DWORD access, HKEY* result) {
    if (const DWORD error = Enter(__func__)) return error;
    const auto user = UseToken(token, TOKEN_QUERY);
    if (!user) return GetLastError();
    return OpenHive(u"HKU\\" + ToUtf16(user->user) + u"_Classes", access, __func__, result);
}

}  // namespace winapi
