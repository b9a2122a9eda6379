// The history of the user's answers: a picture of all agreements after each change, kept until it was sent.
#pragma once

#include "agreement_table.h"
#include "persistent_data.h"

namespace licensing::agreements {

// The system and the product as they are now; a record may be sent much later.
tuva::vector_t<AdditionalInfo> GatherAdditionalInfo(tuva::IServiceLocator& locator);

StatisticsHistoryRecord MakeHistoryRecord(const AgreementTable& table, tuva::vector_t<AdditionalInfo> addons);

// Offers each record once, without the agreements that the table no longer has, and counts what was sent.
void SendHistory(tuva::IServiceLocator& locator, AgreementTable& table, StatisticsHistory& history);

}  // namespace licensing::agreements
