// Configuration of a task. Members named "reserved" are only stored, for other parts of the framework. The
// numbers in their names have no meaning.
#pragma once

#include "ostrel/records/schedule.h"

namespace ost {

struct RecordRoot : Record<RecordRoot, 0x600, 40> {
    std::uint32_t reserved1 = 0, reserved2 = 0, reserved3 = 0, reserved4 = 0, reserved5 = 0, reserved6 = 0,
                  reserved7 = 0, reserved8 = 0;
    OST_RECORD(RecordRoot, reserved1, reserved2, reserved3, reserved4, reserved5, reserved6, reserved7,
               reserved8)
};

// Base of the settings in profiles.
struct TaskSettings : Record<TaskSettings, 0x200, 48, RecordRoot> {
    SerializablePtr extension;
    std::uint32_t formatVersion = 1;
    OST_RECORD(TaskSettings, extension, formatVersion)
};

// The account of a task. The password is stored encrypted.
struct cTaskRunAs : Record<cTaskRunAs, 0x161400, 68> {
    tuva::vector_t<std::uint8_t> reserved1, reserved2;
    std::uint32_t reserved3 = 0;
    String userName;
    Secret<String> password;
    OST_RECORD(cTaskRunAs, reserved1, reserved2, reserved3, userName, password)
};

struct cTaskOption : Record<cTaskOption, 0x161A00, 28> {
    std::uint32_t reserved1 = 0;
    String text;
    std::uint32_t reserved2 = 0;
    OST_RECORD(cTaskOption, reserved1, text, reserved2)
};
struct cTaskOptions : Record<cTaskOptions, 0x161700, 68, RecordRoot> {
    std::uint32_t reserved9 = 0, reserved10 = 0, reserved11 = 0, reserved12 = 0;
    tuva::vector_t<cTaskOption> options;
    OST_RECORD(cTaskOptions, reserved9, reserved10, reserved11, reserved12, options)
};

struct cTaskNote : Record<cTaskNote, 0x161800, 24> {
    std::uint32_t reserved = 0;
    String text;
    OST_RECORD(cTaskNote, reserved, text)
};
struct cTaskNotes : Record<cTaskNotes, 0x161900, 20> {
    tuva::vector_t<cTaskNote> notes;
    OST_RECORD(cTaskNotes, notes)
};

enum ConfigMember : std::uint32_t {
    kSettingsMember = 0x01,
    kScheduleMember = 0x02,
    kRunAsMember = 0x04,
    kOptionsMember = 0x10,
    kNotesMember = 0x80,
    kAllConfigMembers = 0x97,
    kSwitchAndLevel = 0x08,  // not needed when a whole profile is set
};

inline constexpr std::uint32_t kCustomLevel = 1;

struct cCfg : Record<cCfg, 0x160A00, 512, RecordRoot> {
    explicit cCfg(std::uint32_t mask = kAllConfigMembers | kSwitchAndLevel) : overrideMask(mask) {}

    std::uint32_t overrideMask;  // the members that are applied when the configuration is set
    std::uint32_t enabled = 0;
    std::uint32_t reserved48 = 0, reserved52 = 0;
    std::uint32_t level = kCustomLevel;
    SerializablePtr settings;
    cTaskSchedule schedule;
    cTaskRunAs runAs;
    cTaskOptions options;
    cTaskNotes notes;
    cTaskScheduleExtra scheduleExtra;
    OST_RECORD(cCfg, overrideMask, enabled, reserved48, reserved52, level, settings, schedule, runAs, options,
               notes, scheduleExtra)
};

struct cCfgEx : Record<cCfgEx, 0x160B00, 548, cCfg> {
    using Record::Record;

    String name;
    tuva::vector_t<cCfgEx> children;
    OST_RECORD(cCfgEx, name, children)
};

struct IdsSettings : Record<IdsSettings, 0xEE4F5000, 0, TaskSettings> {
    std::uint32_t enabled = 0;
    OST_RECORD(IdsSettings, enabled)
};

}  // namespace ost
