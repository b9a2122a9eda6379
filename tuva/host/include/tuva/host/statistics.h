// The way of statistics to the reputation network. A stream carries records of one kind.
#pragma once

#include "tuva/structure.h"

struct IZephAdditionalInfoProvider;  // of the module

namespace tuva {

struct IStatisticsStreamSender : IObject {
    virtual result_t Send(anydescrptr_t structure) = 0;
};

struct IZephSendChecker : IObject {
    static constexpr InterfaceId kIid{0x75201CDD};
    // 0 with a sender; 1: the stream is not wanted now. `additionalInfo` describes the machine as it was when
    // the record was made; null: as it is.
    virtual result_t GetSender(std::u16string_view streamId, IZephAdditionalInfoProvider* additionalInfo,
                               InterfacePtr<IStatisticsStreamSender>& sender) = 0;
};

// What may go along with a statistic: the record of this type, serialized.
struct IStatisticInfoProvider : IObject {
    static constexpr InterfaceId kIid{0x0F0B6C98};
    virtual result_t GetInfo(SerId id, vector_t<std::uint8_t>& bytes) = 0;
};

}  // namespace tuva
