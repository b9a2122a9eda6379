// Lists records that can be created from their IDs.
#pragma once

#include <array>
#include <span>

#include "tuva/structure.h"

namespace tuva {

using RecordList = std::span<const SerObjDescriptor& (*const)()>;

// RecordList records = kRecords<NewsItem, NewsSettings>;
template <Serializable... Records>
inline constexpr std::array<const SerObjDescriptor& (*)(), sizeof...(Records)> kRecords{
    &DescriptorOf<Records>...};

}  // namespace tuva
