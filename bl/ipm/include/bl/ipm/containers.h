// Content that is sent in containers. Logics request the item type and receive the items.
#pragma once

#include "bl/ipm/news_items.h"

namespace ipm {

struct NewsContainer {
    tuva::string8_t contentId;
    bool disableShow = false;
    tuva::vector_t<NewsItem> items;
    TUVA_RECORD(NewsContainer, 0xC3D378E9, contentId, disableShow, items)
};

struct UiPage {
    tuva::string8_t contentId;
    bool disableShow = false;
    tuva::string16_t contentUri, imageUri;
    TUVA_RECORD(UiPage, 0xEAB9A3E3, contentId, disableShow, contentUri, imageUri)
};

struct UiPageContainer {
    tuva::string8_t contentId;
    bool disableShow = false;
    tuva::vector_t<UiPage> items;
    TUVA_RECORD(UiPageContainer, 0x0C92D970, contentId, disableShow, items)
};

}  // namespace ipm
