// Settings of the profile "Product". Members named "value" and "text" are for other parts of the framework.
// The numbers in their names have no meaning.
#pragma once

#include "ostrel/records/config.h"

namespace ost {

struct AclRule : Record<AclRule, 0x224D00, 28> {
    String principal;  // a SID
    std::uint32_t allowedAreas = 0;
    std::uint32_t askPasswordAreas = 0;
    OST_RECORD(AclRule, principal, allowedAreas, askPasswordAreas)
};
struct PasswordAccount : Record<PasswordAccount, 0x225B00, 48> {
    String login;
    Secret<String> passwordHash, passwordSalt;
    std::uint32_t allowedAreas = 0;
    OST_RECORD(PasswordAccount, login, passwordHash, passwordSalt, allowedAreas)
};
struct PasswordProtectionSettings : Record<PasswordProtectionSettings, 0x224E00, 72> {
    std::uint32_t protectedAreas = 0x8080D10F;  // everyone may enter all others
    Secret<String> passwordHash, passwordSalt;
    String login;
    tuva::vector_t<AclRule> aclRules;
    tuva::vector_t<PasswordAccount> accounts;
    OST_RECORD(PasswordProtectionSettings, protectedAreas, passwordHash, passwordSalt, login, aclRules,
               accounts)
};

struct NotificationNode : Record<NotificationNode, 0x228600, 44> {
    std::uint32_t lowId = 0, highId = 0;
    std::uint32_t flagA = 1, flagB = 0, flagC = 1, flagD = 0;
    tuva::vector_t<NotificationNode> children;
    OST_RECORD(NotificationNode, lowId, highId, flagA, flagB, flagC, flagD, children)
};

struct ProxyBlock : Record<ProxyBlock, 0x5DC60100, 64> {
    std::uint32_t useProxy = 1, useSystemSettings = 1, bypassLocal = 1;
    String host;
    std::uint16_t port = 80;
    String userName;
    Secret<String> password;
    std::uint32_t useAuthentication = 0;
    OST_RECORD(ProxyBlock, useProxy, useSystemSettings, bypassLocal, host, port, userName, password,
               useAuthentication)
};

struct SwitchAndLimit : Record<SwitchAndLimit, 0x22B700, 16> {
    std::uint32_t enabled = 1, limit = 1;
    OST_RECORD(SwitchAndLimit, enabled, limit)
};
struct ReportLimits : Record<ReportLimits, 0x229200, 72, RecordRoot> {
    std::uint32_t enabled1 = 1, limit1 = 1024, enabled2 = 1, limit2 = 30;
    std::uint32_t enabled3 = 1, limit3 = 1024, enabled4 = 1, limit4 = 1095;
    OST_RECORD(ReportLimits, enabled1, limit1, enabled2, limit2, enabled3, limit3, enabled4, limit4)
};

struct SettingsFlags : Record<SettingsFlags, 0x225300, 24> {
    std::uint32_t flag0 = 0, flag1 = 0, flag2 = 0, flag3 = 0;
    OST_RECORD(SettingsFlags, flag0, flag1, flag2, flag3)
};
struct SettingsFlagEntry : Record<SettingsFlagEntry, 0x225200, 44> {
    std::uint32_t groupId = 0, itemId = 0, settingId = 0;
    SettingsFlags flags;
    OST_RECORD(SettingsFlagEntry, groupId, itemId, settingId, flags)
};
struct SettingsFlagItem : Record<SettingsFlagItem, 0x225100, 24> {
    std::uint32_t itemId = 0;
    tuva::vector_t<SettingsFlagEntry> entries;
    OST_RECORD(SettingsFlagItem, itemId, entries)
};
struct SettingsFlagGroup : Record<SettingsFlagGroup, 0x225000, 24> {
    std::uint32_t groupId = 0;
    tuva::vector_t<SettingsFlagItem> items;
    OST_RECORD(SettingsFlagGroup, groupId, items)
};
struct SettingsFlagTable : Record<SettingsFlagTable, 0x224F00, 48> {
    static const SettingsFlagTable& Default();

    SettingsFlagTable() { flags.flag0 = flags.flag1 = flags.flag2 = 1; }

    tuva::vector_t<SettingsFlagGroup> groups;
    SettingsFlags flags;
    std::uint32_t reserved = 0;
    OST_RECORD(SettingsFlagTable, groups, flags, reserved)
};

struct cBLSettingsBase : Record<cBLSettingsBase, 0x220400, 564, TaskSettings> {
    std::uint32_t autoStart = 1;
    std::uint32_t selfProtection = 1;
    std::uint32_t selfProtectionOff = 0;  // the opposite of selfProtection
    std::uint32_t value60 = 0, value64 = 0;
    std::uint32_t m_bEnableDumpWriting = 1;
    std::uint32_t value72 = 100, value76 = 1, value80 = 30, value84 = 0, value88 = 1024, value92 = 0,
                  value96 = 7, value100 = 1, value104 = 1, value108 = 1, value112 = 0, value116 = 1;
    std::uint32_t productFlag = 0;
    std::uint32_t value124 = 1;
    SwitchAndLimit value128;
    std::uint32_t InitMode = 0;  // bits for the kind of first run (bl/core/init_mode.h), 0 afterwards
    std::uint32_t value148 = 0;
    PasswordProtectionSettings passwordProtection;
    std::uint32_t value224 = 1, value228 = 1, value232 = 1, value236 = 1;
    String text240;
    NotificationNode notificationTree;
    std::uint32_t notificationsSwitch = 1;
    ProxyBlock proxy;
    String text364;
    std::uint32_t value376 = 1;
    ReportLimits reportLimits;
    std::uint32_t value452 = 3, value456 = 0, value460 = 4096, value464 = 0, value468 = 0, value472 = 0;
    String text476;
    std::uint32_t value488 = 0xFFFFFFFF, value492 = 300, value496 = 28800, value500 = 0, value504 = 604800,
                  value508 = 1, value512 = 0, value516 = 1, value520 = 100;
    std::uint32_t ipmUiStatFlushing = 1800;  // seconds
    std::uint32_t sendUpdaterErrorCodes = 1;
    std::uint32_t value532 = 0, value536 = 1, value540 = 1, value544 = 1, value548 = 1;
    std::uint32_t useLightDnd = 1;  // do not disturb during important activities
    std::uint32_t useFullDnd = 1;   // do not disturb while a program is in full screen
    std::uint32_t value560 = 0;
    OST_RECORD(cBLSettingsBase, autoStart, selfProtection, selfProtectionOff, value60, value64,
               m_bEnableDumpWriting, value72, value76, value80, value84, value88, value92, value96, value100,
               value104, value108, value112, value116, productFlag, value124, value128, InitMode, value148,
               passwordProtection, value224, value228, value232, value236, text240, notificationTree,
               notificationsSwitch, proxy, text364, value376, reportLimits, value452, value456, value460,
               value464, value468, value472, text476, value488, value492, value496, value500, value504,
               value508, value512, value516, value520, ipmUiStatFlushing, sendUpdaterErrorCodes, value532,
               value536, value540, value544, value548, useLightDnd, useFullDnd, value560)
};

struct cBLSettings : Record<cBLSettings, 0x220100, 636, cBLSettingsBase> {
    std::uint32_t limitTrafficOnMeteredConnections = 1;
    std::uint32_t value568 = 1, value572 = 1, value576 = 1, value580 = 1;
    SettingsFlagTable flagTable = SettingsFlagTable::Default();
    std::uint32_t value632 = 0;
    OST_RECORD(cBLSettings, limitTrafficOnMeteredConnections, value568, value572, value576, value580,
               flagTable, value632)
};

}  // namespace ost
