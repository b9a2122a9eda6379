#include "bl/migration/copy_rules.h"
#include "bl/migration/upgrade_exception.h"

namespace bl::upgrade {
namespace {

struct Row {
    std::string_view path, value;
    CopyAction action = CopyAction::Keep;
};

constexpr Row kRows[] = {
    {"Product"},
    {"Product/profiles", {}, CopyAction::Delete},
    {"Product/profiles/Protection", "enabled"},
    {"Product/profiles/Protection", "level"},
    {"Product/profiles/Protection/profiles/HipsTask", "enabled"},
    {"Product/profiles/Protection/profiles/HipsTask", "level"},
    {"Product/profiles/Protection/profiles/HipsTask/settings"},
    {"Product/profiles/Protection/profiles/SafeBanking/settings"},
    {"Product/profiles/Protection/profiles/SafeBanking", "enabled"},
    {"Product/profiles/Hips/settings"},
    {"Product/profiles/Hips", "level"},
    {"Product/profiles/TuvaServicesSettings/settings"},
    {"Product/profiles/TuvaServicesPersistentSettings/settings"},
    {"Product/profiles/ExportedSettingsMetainfo/settings"},
    {"Product/profiles/AVService"},
    {"Product/profiles/UiSettingsStorage/settings"},
    {"Product/profiles/UiSettingsStorage", "level"},
};

constexpr bool HasRules(std::uint32_t code) {
    return (code >= 15 && code <= 21) || (code >= 211 && code <= 219) || (code >= 21013 && code <= 21026);
}

}  // namespace

CopyRuleList GetCfgCopyRules(std::uint32_t versionCode) {
    if (!HasRules(versionCode)) throw UpgradeException(ost::eNothingFound);
    CopyRuleList rules;
    for (const Row& row : kRows) rules.push_back({ost::String(row.path), ost::String(row.value), row.action});
    return rules;
}

}  // namespace bl::upgrade
