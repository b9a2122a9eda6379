#include "ostrel/record_table.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/hips.h"
#include "ostrel/records/parental_control.h"
#include "ostrel/records/profile.h"
#include "ostrel/records/request.h"
#include "ostrel/records/scan.h"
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
              SettingsFlagTable, cBLSettingsBase, cBLSettings, HipsPathDetails, HipsFlaggedTextsDetails,
              HipsTextsDetails, HipsNumberDetails, HipsNumberDetails2, HipsNumberDetails3, HipsResource,
              HipsApplication, HipsRule, HipsSettings, ParCtlTimeInterval, ParCtlDaySchedule,
              ParCtlWeekSchedule, Block16, ParCtlAppEntry, ParCtlUserSettings, MultiUserSettings,
              ParCtlSettings, ScanOptions, ScanSettings, TrustedSite, HttpScanSettings>();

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

void ParCtlDaySchedule::SetDefault() {
    Reset();
    ParCtlTimeInterval& wholeDay = intervals.emplace_back();
    wholeDay.value = 1;
    wholeDay.to = 86400;
}

ParCtlWeekSchedule::ParCtlWeekSchedule() {
    for (ParCtlDaySchedule* day : {&day1, &day2, &day3, &day4, &day5, &day6, &day7}) day->SetDefault();
}

}  // namespace ost
