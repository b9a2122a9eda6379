// Questions to the product logic and the user.
#pragma once

#include "ostrel/record.h"
#include "ostrel/string.h"
#include "tuva/vector.h"

namespace ost {

struct RequestHeader : Record<RequestHeader, 0x161600, 56> {
    std::int64_t callerProcessId = -1;
    std::int32_t reserved1 = -1, reserved2 = -1, reserved3 = -1;
    String taskType;
    String senderName;
    std::uint32_t reserved4 = 0;
    OST_RECORD(RequestHeader, callerProcessId, reserved1, reserved2, reserved3, taskType, senderName,
               reserved4)
};

struct ItemRequest : Record<ItemRequest, 0x130200, 0, RequestHeader> {
    String item;
    OST_RECORD(ItemRequest, item)
};

struct ItemPairRequest : Record<ItemPairRequest, 0x130A00, 0, RequestHeader> {
    String first, second;
    std::uint32_t flag = 0;
    OST_RECORD(ItemPairRequest, first, second, flag)
};

struct UserQuestion : Record<UserQuestion, 0x130300, 80, RequestHeader> {
    std::uint32_t kind = 8;    // 1 for updates over a paid connection
    std::uint32_t answer = 0;  // 1 for yes
    std::uint32_t reserved5 = 0, reserved6 = 0, reserved7 = 0, reserved8 = 0;
    OST_RECORD(UserQuestion, kind, answer, reserved5, reserved6, reserved7, reserved8)
};

struct cAskAction : Record<cAskAction, 0xF0800> {
    std::uint32_t defaultAction = 0;
    OST_RECORD(cAskAction, defaultAction)
};

struct cCancelableAskAction : Record<cCancelableAskAction, 0x9A2900> {
    SerializablePtr nestedAskAction;
    OST_RECORD(cCancelableAskAction, nestedAskAction)
};

struct cZephSegmentQuestion : Record<cZephSegmentQuestion, 0x130C00, 0, cAskAction> {
    OST_RECORD(cZephSegmentQuestion)
};

// An application in a task's sleeping-mode request, which asks whether the application is running.
struct SleepingModeApplication : Record<SleepingModeApplication, HashName("SleepingModeApplication")> {
    std::uint32_t enabled = 0;  // 0 skips this application
    String pattern;             // for the image path
    std::uint32_t running = 0;  // set by the answer
    OST_RECORD(SleepingModeApplication, enabled, pattern, running)
};
struct cSleepingModeInfo : Record<cSleepingModeInfo, 0x160D04> {
    tuva::vector_t<SleepingModeApplication> applications;
    OST_RECORD(cSleepingModeInfo, applications)
};

}  // namespace ost
