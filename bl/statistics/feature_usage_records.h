// A feature's events as stored in JSON, and the packet that sends them to the server.
#pragma once

#include "tuva/guid.h"
#include "tuva/structure.h"

namespace bl::statistics {

// Times are seconds since 1970. In every run, the events of each ID are numbered from 0.
struct FeatureUsageKeyValue {
    tuva::string8_t key, value;
    std::uint64_t timestamp = 0;
    std::uint32_t sequence = 0;
    tuva::string8_t id = {};  // of this run
    TUVA_RECORD(FeatureUsageKeyValue, 0xBB900424, key, value, timestamp, sequence, id)
};

struct FeatureUsageEvent {
    tuva::string8_t source, action;
    std::uint64_t timestamp = 0;
    std::uint32_t sequence = 0;
    tuva::string8_t id = {};    // the caller's tracking ID, or the ID of this run
    tuva::string8_t user = {};  // only with a tracking ID
    tuva::any_struct_t data;
    TUVA_RECORD(FeatureUsageEvent, 0x4BDCB798, source, action, timestamp, sequence, id, user, data)
};

namespace packet {

struct FeatureUsageStatistics {
    tuva::string8_t feature;
    tuva::string8_t eventsJson;  // {"Context":{"0000":EVENT,"0001":EVENT}}
    std::uint32_t zivaId = 0;
    tuva::Guid licenseID{};
    std::uint32_t appId = 0;
    TUVA_RECORD(FeatureUsageStatistics, 0x4449545B, feature, eventsJson, zivaId, licenseID, appId)
};

}  // namespace packet

// Identifies a feature's events in the agreements and to the server.
struct StatisticsKind {
    std::uint32_t id;
    std::u16string_view streamId;
};

constexpr StatisticsKind GetStatisticsKind(std::string_view feature) {
    if (feature == "Ipm") return {0xA40F6B9E, u"FeatureUsageStatisticsIPM"};
    if (feature == "IPM Technical") return {0xE609045D, u"FeatureUsageStatisticsIPMTechnical"};
    return {0x4449545B, u"0x4449545b"};
}

}  // namespace bl::statistics
