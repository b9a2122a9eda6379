#include "ostrel/record_table.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "ostrel/records/request.h"
#include "ostrel/records/updater.h"
#include "ostrel/registry.h"

namespace ost {
namespace {

constexpr auto kRecords =
    RecordsOf<RegistryValue, RegistryKey, NamedRecord, RecordRoot, TaskSettings, ScheduleSettings,
              ScheduleParameters, cTaskSchedule, cTaskScheduleExtra, cTaskRunAs, cTaskOption, cTaskOptions,
              cTaskNote, cTaskNotes, cCfg, cCfgEx, IdsSettings, cProfileBase, cProfile, cProfileEntry,
              cProfileEx, cTaskStartInfo, UpdaterSettings, UpdateSourceRecord, UpdaterTaskSettings,
              UpdaterTaskSettings2, RequestHeader, ItemRequest, ItemPairRequest, UserQuestion, cAskAction,
              cCancelableAskAction, cZephSegmentQuestion, SleepingModeApplication, cSleepingModeInfo, AclRule,
              PasswordAccount, PasswordProtectionSettings, NotificationNode, ProxyBlock, SwitchAndLimit,
              ReportLimits, SettingsFlags, SettingsFlagEntry, SettingsFlagItem, SettingsFlagGroup,
              SettingsFlagTable, cBLSettingsBase, cBLSettings>();

}  // namespace

constinit const RecordTable kSharedRecords = kRecords;

void cProfileBase::Reset() {
    type.clear();
    name.clear();
    reserved36.clear();
    state = TaskState::NeverRun;
}

void cProfile::Reset() {
    cProfileBase::Reset();
    cfg.Reset();
    reserved608.reset();
    temporary = reserved60 = 0;
    reserved624 = reserved628 = reserved640 = reserved644 = lastRunTime = 0;
    reserved632 = 1;
}

}  // namespace ost
