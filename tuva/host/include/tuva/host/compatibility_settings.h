// The host's settings by record type, and the profiles of the older framework that use them.
#pragma once

#include "tuva/structure.h"

namespace tuva {

struct SettingsUsageEntry {
    string8_t profileName;
};
struct SettingsUsageRecord {
    SerId id{};
    vector_t<SettingsUsageEntry> entries;
};

struct ICompatibilitySettingsStore : IObject {
    static constexpr InterfaceId kIid{0x77ED233D};
    static constexpr std::uint32_t kStoredSettings = 5;  // the only scope that the product asks for

    virtual result_t GetSettingsUsage(vector_t<SettingsUsageRecord>& records, std::uint32_t scope) = 0;
    // Returns 0x8000004C if no record has this type.
    virtual result_t GetSettings(SerId id, any_struct_t& settings, std::uint32_t scope) = 0;
};

// A setting that a policy can lock. Comparisons use only the value.
template <class T>
struct LockableValue {
    T VXOSTSS_Val{};
    bool VXOSTSS_Mnd = false;
    bool VXOSTSS_ValLck = false;
    bool operator==(const LockableValue& other) const { return VXOSTSS_Val == other.VXOSTSS_Val; }
    TUVA_RECORD(LockableValue, 0x4C0CAB00 + detail::TypeCode<T>(), VXOSTSS_Val, VXOSTSS_Mnd, VXOSTSS_ValLck)
};

// --- Records with only the fields that the product reads. In names, 15 and 18 count the protected areas.

struct AccountRule15 {
    vector_t<std::uint8_t> principal;
    std::array<bool, 15> areas{};
    bool operator==(const AccountRule15&) const = default;
    TUVA_RECORD(AccountRule15, 0x4C0CAC15, principal, areas)
};
struct AccountRule18 {
    vector_t<std::uint8_t> principal;
    std::array<bool, 18> areas{}, furtherAreas{};
    bool operator==(const AccountRule18&) const = default;
    TUVA_RECORD(AccountRule18, 0x4C0CAC18, principal, areas, furtherAreas)
};

template <std::size_t kAreas>
struct NamedAccount {
    string16_t login, passwordHash, passwordSalt;
    std::array<bool, kAreas> areas{};
    bool operator==(const NamedAccount&) const = default;
    TUVA_RECORD(NamedAccount, 0x4C0CAD00 + kAreas, login, passwordHash, passwordSalt, areas)
};

template <std::size_t kAreas, class AccountRule>
struct LockablePasswordProtection {
    LockableValue<string16_t> login, passwordHash, passwordSalt;
    std::array<LockableValue<bool>, kAreas> areas{};
    vector_t<AccountRule> accountRules;
    vector_t<NamedAccount<kAreas>> namedAccounts;
    std::uint32_t mode = 0;
    bool operator==(const LockablePasswordProtection&) const = default;
    TUVA_RECORD(LockablePasswordProtection, 0x4C0CAE00 + kAreas, login, passwordHash, passwordSalt, areas,
                accountRules, namedAccounts, mode)
};
using PasswordProtectionSettings15 = LockablePasswordProtection<15, AccountRule15>;
using PasswordProtectionSettings18 = LockablePasswordProtection<18, AccountRule18>;

struct GeneralSettings15 {
    PasswordProtectionSettings15 passwordProtection;
    TUVA_RECORD(GeneralSettings15, 0x1D3E35BD, passwordProtection)
};
struct GeneralSettings18 {
    PasswordProtectionSettings18 passwordProtection;
    TUVA_RECORD(GeneralSettings18, 0xCBF6705B, passwordProtection)
};

struct SingleSwitchSettings1 {
    std::uint32_t on = 0;
    TUVA_RECORD(SingleSwitchSettings1, 0xFF7A5642, on)
};
struct SingleSwitchSettings2 {
    std::uint32_t on = 0;
    TUVA_RECORD(SingleSwitchSettings2, 0x40B61F3B, on)
};

struct DoubleSwitchSettings1 {
    bool firstOn = false, secondOn = false;
    TUVA_RECORD(DoubleSwitchSettings1, 0xCF9370D5, firstOn, secondOn)
};
struct DoubleSwitchSettings2 {
    bool firstOn = false, secondOn = false;
    TUVA_RECORD(DoubleSwitchSettings2, 0xE6F57504, firstOn, secondOn)
};

}  // namespace tuva
