// The way of statistics to the reputation network. A stream carries records of one kind.
#pragma once

#include "tuva/structure.h"

struct IZephAdditionalInfoProvider;  // of the module

namespace tuva {

// The number under which agreements know a stream: that of "0xae69ae6", else the CRC-32 of its name. Throws
// for a name that isn't ASCII.
std::uint32_t StatisticsStreamId(std::string_view stream);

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

// The same for records that are sent as they are made.
struct IStatisticsSendChecker : IObject {
    static constexpr InterfaceId kIid{0xF0605C1A};
    virtual result_t NeedToSend(std::u16string_view streamId,
                                InterfacePtr<IStatisticsStreamSender>& sender) = 0;
};

// For who only wants to know whether a stream is wanted now: 1 when it isn't.
struct IStatisticsStreamChecker : IObject {
    static constexpr InterfaceId kIid{0xA791CE78};
    virtual result_t NeedToSend(std::u16string_view streamId) = 0;
};
struct IStatisticsStreamChecker2 : IStatisticsStreamChecker {  // the same under a newer id
    using Extends = IStatisticsStreamChecker;
    static constexpr InterfaceId kIid{0xA94EA773};
};

// Which of a stream's records the server doesn't want.
struct IStatisticsStreamFilter : IObject {
    static constexpr InterfaceId kIid{0x87E475AB};
    // Masks with "*" and "?", between semicolons. 0x8000004C: the stream has none.
    virtual result_t GetFilter(std::u16string_view streamId, string16_t& filter) = 0;
};

// What may go along with a statistic: the record of this type, serialized.
struct IStatisticInfoProvider : IObject {
    static constexpr InterfaceId kIid{0x0F0B6C98};
    virtual result_t GetInfo(SerId id, vector_t<std::uint8_t>& bytes) = 0;
};

}  // namespace tuva
