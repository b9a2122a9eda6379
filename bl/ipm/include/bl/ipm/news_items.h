// News items as the vendor sends them, as one user receives them, and as balloons contain them.
#pragma once

#include "tuva/structure.h"

namespace ipm {

// Plain records without behaviour that hold one news item in its successive forms: as sent content
// with the leading contentId and disableShow, as a user's item with its read state, and wrapped
// with a silent flag for balloons.
struct NewsItem {
    tuva::string8_t contentId;
    bool disableShow = false;
    std::uint8_t attribute = 0;
    std::int32_t repeatPeriod = 0;  // hours
    std::uint32_t repeatCount = 0;
    std::uint32_t severity = 0;
    tuva::string16_t text1, text2, text3;
    tuva::string8_t creationDate;
    bool isAutoOpen = false;
    bool ignoreUserSettings = false;
    TUVA_RECORD(NewsItem, 0xA232DC45, contentId, disableShow, attribute, repeatPeriod, repeatCount, severity,
                text1, text2, text3, creationDate, isAutoOpen, ignoreUserSettings)
};

// Has no disableShow or ignoreUserSettings, so code that holds only this record can't consult
// them. In turn, extraText and isRead have no counterpart in NewsItem.
struct GenericNewsItem {
    tuva::string8_t contentId;
    std::uint8_t attribute = 0;
    std::int32_t repeatPeriod = 0;  // hours
    std::uint32_t repeatCount = 0;
    std::uint32_t severity = 0;
    tuva::string16_t text1, text2, extraText, text3;
    tuva::string8_t creationDate;
    bool isAutoOpen = false;
    bool isRead = false;
    TUVA_RECORD(GenericNewsItem, 0x94B96295, contentId, attribute, repeatPeriod, repeatCount, severity, text1,
                text2, extraText, text3, creationDate, isAutoOpen, isRead)
};

struct NewsBalloonItem {
    GenericNewsItem item;
    bool silent = false;
    TUVA_RECORD(NewsBalloonItem, 0xBF5AF615, item, silent)
};
// One silent flag covers the whole list here, while NewsBalloonItem has one for its single item.
struct NewsBalloonList {
    tuva::vector_t<GenericNewsItem> items;
    bool silent = false;
    TUVA_RECORD(NewsBalloonList, 0x6E255149, items, silent)
};

}  // namespace ipm
