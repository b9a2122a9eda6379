// Profiles, which form the task manager's tree of tasks and services.
#pragma once

#include "ostrel/records/config.h"
#include "ostrel/task_state.h"

namespace ost {

class Object;

struct cProfileBase : Record<cProfileBase, 0x160C00, 92> {
    // Resets only the strings and the state.
    void Reset() override;

    std::int32_t taskId = -1;  // ID of the running task
    String type;               // "updater"
    String name;               // "Updater"
    String reserved36;
    std::int32_t kind = -1;
    std::uint32_t persistent = 0;  // meant to run while it is enabled
    std::uint32_t temporary = 0;
    std::uint32_t reserved60 = 0;
    std::uint32_t result = 0;  // of the last run
    TaskState state = TaskState::NeverRun;
    std::uint32_t reserved72 = 0, reserved76 = 0, reserved80 = 0, reserved84 = 0, reserved88 = 0;
    OST_RECORD(cProfileBase, taskId, type, name, reserved36, kind, persistent, temporary, reserved60, result,
               state, reserved72, reserved76, reserved80, reserved84, reserved88)
};

inline constexpr std::uint32_t kProfileMembers = 0x300;
inline constexpr std::uint32_t kWholeProfile = kProfileMembers | kAllConfigMembers;

struct cProfile : Record<cProfile, 0x160D00, 664, cProfileBase> {
    explicit cProfile(std::uint32_t flags = kWholeProfile)
        : profileMask(flags & kProfileMembers), cfg(flags) {}
    void Reset() override;

    std::uint32_t profileMask;
    cCfg cfg;
    SerializablePtr reserved608;
    String reserved612;
    std::uint32_t reserved624 = 0, reserved628 = 0, reserved632 = 1, reserved636 = 0, reserved640 = 0,
                  reserved644 = 0;
    std::uint32_t lastRunTime = 0;  // seconds since 1970
    String reserved652;
    OST_RECORD(cProfile, profileMask, cfg, reserved608, reserved612, reserved624, reserved628, reserved632,
               reserved636, reserved640, reserved644, lastRunTime, reserved652)
};

// A named string in a profile, such as "components".
struct cProfileEntry : Record<cProfileEntry, 0x160600, 60> {
    String name, value, reserved1;
    std::int32_t reserved2 = -1;
    tuva::vector_t<std::uint32_t> reserved3;
    OST_RECORD(cProfileEntry, name, value, reserved1, reserved2, reserved3)
};

struct cProfileEx : Record<cProfileEx, 0x160E00, 696, cProfile> {
    using Record::Record;

    tuva::vector_t<cProfileEx> children;
    tuva::vector_t<cProfileEntry> entries;
    OST_RECORD(cProfileEx, children, entries)
};

// Information for deciding whether a task may start.
struct cTaskStartInfo : Record<cTaskStartInfo, 0x160D02> {
    std::uint32_t scheduled = 0;
    Object* initiator = nullptr;  // the client that requested the start; valid only in this process
    OST_RECORD(cTaskStartInfo, scheduled)
};

}  // namespace ost
