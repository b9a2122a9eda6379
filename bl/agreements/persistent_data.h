// Data that the agreements manager keeps across restarts.
#pragma once

#include "bl/agreements/acceptance_statistic.h"
#include "tuva/host/serialization.h"
#include "tuva/service_locator.h"

namespace licensing::agreements {

struct Agreement {
    static constexpr std::uint8_t kRejected = 0, kAccepted = 1, kNoFact = 2;

    tuva::string8_t id;
    tuva::string8_t version;
    tuva::DateTime modificationTimestamp;
    std::uint8_t accepted = kNoFact;
    TUVA_RECORD(Agreement, 0xA6290332, id, version, modificationTimestamp, accepted)
};
struct AgreementsInfo {
    tuva::vector_t<Agreement> agreements;
    TUVA_RECORD(AgreementsInfo, 0x343A0E7F, agreements)
};

struct AdditionalInfo {
    std::uint32_t id = 0;  // the type of the record in `data`
    tuva::vector_t<std::uint8_t> data;
    TUVA_RECORD(AdditionalInfo, 0x918BBD37, id, data)
};
struct StatisticsHistoryRecord {
    AgreementAcceptanceStatistic statistic;
    std::uint32_t sentCount = 0;
    tuva::vector_t<AdditionalInfo> addons;
    TUVA_RECORD(StatisticsHistoryRecord, 0x739F37E7, statistic, sentCount, addons)
};
struct StatisticsHistory {
    tuva::vector_t<StatisticsHistoryRecord> records;
    TUVA_RECORD(StatisticsHistory, 0x83E4ACCF, records)
};

// Not thread-safe.
class PersistentData {
public:
    explicit PersistentData(tuva::IServiceLocator& locator);
    ~PersistentData();

    // Unreadable data counts as empty, so never as consent.
    AgreementsInfo ReadAgreementsInfo() const;
    StatisticsHistory ReadHistory() const;

    // Both throw if the storage rejects the data. If writing to disk fails, the first returns the failure,
    // and the second only traces it.
    tuva::result_t SaveAgreementsInfo(AgreementsInfo info);
    void SaveHistory(const StatisticsHistory& history);

private:
    template <class T>
    T ReadDataFromNode(std::string_view name) const;
    void SaveDataToNode(std::string_view name, tuva::anydescrptr_t structure);
    tuva::result_t Flush(const char* operation);

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IPersistentStorage> storage_;
    const tuva::InterfacePtr<tuva::IStorageSerializer2> serializer_;
    // Answers that couldn't be written to disk. The storage may drop them, but revocations must not get lost.
    // So they replace the stored data, and the destructor saves them again.
    std::optional<AgreementsInfo> unflushed_;
};

}  // namespace licensing::agreements
