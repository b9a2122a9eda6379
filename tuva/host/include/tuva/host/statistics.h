// Sends statistics to the reputation network.
#pragma once

#include "tuva/structure.h"

struct IZephAdditionalInfoProvider;  // implemented by the module

namespace tuva {

// Returns the number by which agreements identify a stream: the number in a name such as "0xae69ae6",
// otherwise the name's CRC-32. Throws if the name isn't ASCII.
std::uint32_t StatisticsStreamId(std::string_view stream);

struct IStatisticsStreamSender : IObject {
    virtual result_t Send(anydescrptr_t structure) = 0;
};

struct IZephSendChecker : IObject {
    static constexpr InterfaceId kIid{0x75201CDD};
    // Returns 0 and a sender, or 1 if the stream isn't sent now. `additionalInfo` describes the machine at
    // the time of the record; null means now.
    virtual result_t GetSender(std::u16string_view streamId, IZephAdditionalInfoProvider* additionalInfo,
                               InterfacePtr<IStatisticsStreamSender>& sender) = 0;
};

// The same for records that are sent immediately.
struct IStatisticsSendChecker : IObject {
    static constexpr InterfaceId kIid{0xF0605C1A};
    virtual result_t NeedToSend(std::u16string_view streamId,
                                InterfacePtr<IStatisticsStreamSender>& sender) = 0;
};

// Returns 1 if the stream isn't sent now.
struct IStatisticsStreamChecker : IObject {
    static constexpr InterfaceId kIid{0xA791CE78};
    virtual result_t NeedToSend(std::u16string_view streamId) = 0;
};
struct IStatisticsStreamChecker2 : IStatisticsStreamChecker {  // the same interface with a newer ID
    using Extends = IStatisticsStreamChecker;
    static constexpr InterfaceId kIid{0xA94EA773};
};

// Filters for records that the server doesn't want.
struct IStatisticsStreamFilter : IObject {
    static constexpr InterfaceId kIid{0x87E475AB};
    // Returns masks with "*" and "?", separated by semicolons, or 0x8000004C if there are none.
    virtual result_t GetFilter(std::u16string_view streamId, string16_t& filter) = 0;
};

// Provides the serialized records that accompany statistics, by their type.
struct IStatisticInfoProvider : IObject {
    static constexpr InterfaceId kIid{0x0F0B6C98};
    virtual result_t GetInfo(SerId id, vector_t<std::uint8_t>& bytes) = 0;
};

}  // namespace tuva
