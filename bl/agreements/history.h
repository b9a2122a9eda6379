// History of the user's answers: a snapshot of all agreements after each change, kept until sent
// `statisticsSendLimit` times.
#pragma once

#include "agreement_table.h"
#include "persistent_data.h"

namespace licensing::agreements {

// Describes the current system and product, because a record may be sent much later.
tuva::vector_t<AdditionalInfo> GatherAdditionalInfo(tuva::IServiceLocator& locator);

StatisticsHistoryRecord MakeHistoryRecord(const AgreementTable& table, tuva::vector_t<AdditionalInfo> addons);

// Tries to send each record once, without agreements missing in the table, and counts successes.
void SendHistory(tuva::IServiceLocator& locator, AgreementTable& table, StatisticsHistory& history);

}  // namespace licensing::agreements
