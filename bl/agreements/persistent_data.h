// What the agreements manager keeps over restarts.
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

// One caller at a time.
class PersistentData {
public:
    explicit PersistentData(tuva::IServiceLocator& locator);
    ~PersistentData();

    // What can't be read counts as empty, so never as consent.
    AgreementsInfo ReadAgreementsInfo() const;
    StatisticsHistory ReadHistory() const;

    // These throw when the node can't be written. They answer, or only trace, that it isn't on the disk yet.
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
    // A storage may drop what it could not flush, and a revocation must not go with that. It is read in the
    // node's place, and saved again at the end.
    std::optional<AgreementsInfo> unflushed_;
};

}  // namespace licensing::agreements
