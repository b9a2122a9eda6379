// Stored data about each user's news.
#pragma once

#include <algorithm>

#include "tuva/structure.h"

namespace bl::ipm {

// --- Marks on news items, stored by IpmUserPreferencesPersistentStorageLogic

struct MarkedIpmContent {
    tuva::string8_t contentId;
    tuva::DateTime markExpirationTime;  // invalid: never
    std::uint32_t markRepeatCount = 0;
    TUVA_RECORD(MarkedIpmContent, 0xF53CCFBE, contentId, markExpirationTime, markRepeatCount)
};
struct MarkedIpmContentList {
    tuva::vector_t<MarkedIpmContent> contentList;
    TUVA_RECORD(MarkedIpmContentList, 0x3D80C09E, contentList)
};
// The marks of one user. userSid is the key that FindUser compares.
struct IpmNewsUserMarksData {
    tuva::string8_t userSid;
    tuva::vector_t<MarkedIpmContentList> markLists;  // one per kind of mark
    TUVA_RECORD(IpmNewsUserMarksData, 0x486B31F3, userSid, markLists)
};
// FindUser relies on the member name usersData here and on userSid in the elements, so renaming
// either breaks it.
struct IpmNewsAllMarksData {
    tuva::vector_t<IpmNewsUserMarksData> usersData;
    TUVA_RECORD(IpmNewsAllMarksData, 0x6C543211, usersData)
};

// --- Times when the user first received items, stored by IpmNewsProviderLogic

struct NewsAvailabilityData {
    bool isActual = false;
    tuva::string8_t contentId;
    tuva::DateTime availabilityTimestamp;
    TUVA_RECORD(NewsAvailabilityData, 0x690996B0, isActual, contentId, availabilityTimestamp)
};
struct NewsPerUserAvailabilityData {
    tuva::string8_t userSid;
    tuva::vector_t<NewsAvailabilityData> newsAvailabilityData;
    TUVA_RECORD(NewsPerUserAvailabilityData, 0xFD60AAFE, userSid, newsAvailabilityData)
};
// Has the same outer shape as IpmNewsAllMarksData, so FindUser works on both.
struct NewsAvailability {
    tuva::vector_t<NewsPerUserAvailabilityData> usersData;
    TUVA_RECORD(NewsAvailability, 0xFA0F634A, usersData)
};

// Returns a pointer to the user's entry inside data, or null if there is none. The SIDs are
// compared exactly, including case, and of duplicates the first one wins. The entry can be changed
// through the pointer unless data is const. Adding or removing users may move the entries, so
// don't keep the pointer across such changes.
template <class Data>
auto FindUser(Data& data, std::string_view userSid) {
    const auto found =
        std::ranges::find_if(data.usersData, [&](const auto& user) { return user.userSid == userSid; });
    return found == data.usersData.end() ? nullptr : &*found;
}

}  // namespace bl::ipm
