#pragma once

#include "bl/agreements/manager_settings.h"
#include "host/process/package.h"

namespace host::agreements {

inline constexpr char kCurrentVersion[] = "2026.1";  // of every agreement
inline constexpr char16_t kDocumentsFolder[] = u"C:\\Program Files\\Product\\Doc";

licensing::agreements::AgreementsManagerSettings DefaultSettings();

void Install();
// Hands the answers that a setup has staged to the product. A failure doesn't hinder the start.
void TakeStagedAnswers(Host& host);

extern const Command kListAgreements, kChangeAgreement, kEulaCommand;

}  // namespace host::agreements
