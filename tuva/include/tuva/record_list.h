// Records that can be created from their IDs, because they are stored or held in an any_struct_t.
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
