/*
 * Keeps the password protection in a store of its own and puts it back when damaged profiles have
 * lost it. Open reads the copy, restores it if necessary and ends with Follow, which saves only if
 * the serialized protection differs from stored_. Both sides of that comparison come from Bytes.
 */
#include "password_copy.h"

#include "host/framework/store.h"
#include "ostrel/records/bl_settings.h"
#include "winapi/machine/notices.h"

namespace host {
namespace {

using Protection = ost::PasswordProtectionSettings;

Protection* ProtectionOf(Profiles& profiles) {
    auto* const settings = profiles.product().cfg.settings.As<ost::cBLSettings>();
    return settings ? &settings->passwordProtection : nullptr;
}

ost::Blob Bytes(const Protection& protection) {
    ost::RegistryKey key;
    WriteRecord(protection, key);
    ost::Blob bytes;
    tuva::Check(Succeeded(SaveRegistry(key, bytes)));
    return bytes;
}

}  // namespace

void PasswordCopy::Open(const tuva::string16_t& path, Profiles& profiles, bool whole) {
    Protection copy;
    const tuva::result_t loaded = LoadStore(path, [&](std::string_view content) {
        const ost::Blob bytes(content.begin(), content.end());
        ost::RegistryKey key;
        Protection read;
        tuva::Check(Succeeded(OpenRegistry(bytes, key)) && Succeeded(ReadRecord(read, key)));
        copy = std::move(read);
        return true;
    });
    if (Failed(loaded)) throw tuva::ResultCodeException(loaded, path + u" can't be read");
    path_ = path;
    // Must happen before `copy` is moved from below.
    stored_ = Bytes(copy);

    Protection* const protection = ProtectionOf(profiles);
    // A password in the profiles wins over the copy. In whole profiles an empty hash is taken as
    // intended, and Follow then carries it into the copy.
    if (!whole && protection && protection->passwordHash.empty() && !copy.passwordHash.empty()) {
        *protection = std::move(copy);
        winapi::Notice("The product stays protected by its password.", winapi::NoticeKind::News);
    }
    Follow(profiles);
}

void PasswordCopy::Follow(Profiles& profiles) {
    const Protection* const protection = ProtectionOf(profiles);
    if (!protection) return;
    std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] {
        ost::Blob bytes = Bytes(*protection);
        if (bytes == stored_) return;
        tuva::Check(SaveStore(path_, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
        // Reached only after a successful save. Otherwise stored_ keeps the old bytes, which still
        // differ at the next call.
        stored_.swap(bytes);
    });
}

}  // namespace host
