#pragma once

#include "bl/agreements/manager_settings.h"
#include "host/process/package.h"

namespace host::agreements {

inline constexpr char kCurrentVersion[] = "2026.1";  // of all agreements
inline constexpr char16_t kDocumentsFolder[] = u"C:\\Program Files\\Product\\Doc";

licensing::agreements::AgreementsManagerSettings DefaultSettings();

void Install();
// Registers the staged answers. Failures are only traced.
void TakeStagedAnswers(Host& host);

extern const Command kListAgreements, kChangeAgreement, kEulaCommand;

}  // namespace host::agreements
