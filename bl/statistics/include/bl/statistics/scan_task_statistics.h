// Stores the results of scans by session.
#pragma once

#include "tuva/structure.h"

namespace product_platform {

struct TaskStatisticsStoreItem {
    std::uint32_t session = 0;
    tuva::string8_t name;
    bool isScan = true;
    std::uint32_t state = 0;
    std::uint32_t initiator = 0;
    bool isAborted = false;
    std::uint32_t resultCode = 0;
    std::uint64_t timestamp = 0;  // in the reporter's unit; compared as a signed number
    TUVA_RECORD(TaskStatisticsStoreItem, 0x35EA7A59, session, name, isScan, state, initiator, isAborted,
                resultCode, timestamp)

    bool operator==(const TaskStatisticsStoreItem&) const = default;
};
struct TaskStatisticsStoreItems {
    tuva::vector_t<TaskStatisticsStoreItem> items;
    TUVA_RECORD(TaskStatisticsStoreItems, 0x098CCC21, items)
};

struct IScanTaskStatisticsStorage : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0EC2A67B};
    using Items = tuva::vector_t<TaskStatisticsStoreItem>;

    // Returns the sessions whose items are all up to this time. If there are none, returns false and changes
    // nothing.
    virtual bool GetSessionsUpTo(std::int64_t reserved, std::int64_t time,
                                 tuva::vector_t<Items>& sessions) = 0;
    virtual bool GetAllSessions(tuva::vector_t<Items>& sessions) = 0;
    // Inserts the item into its session by time and state. Returns false if an equal item is at that place.
    virtual bool AddItem(const TaskStatisticsStoreItem& item) = 0;
    virtual bool RemoveSession(std::uint32_t session) = 0;
    virtual bool RemoveSessionsUpTo(std::int64_t time) = 0;
};

}  // namespace product_platform
