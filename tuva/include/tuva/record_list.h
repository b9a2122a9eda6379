// Lists records that can be created from their IDs. Stored records, and those in an any_struct_t, must be
// listed.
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
