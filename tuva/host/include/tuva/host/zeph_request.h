// Serialized requests to the reputation network, for senders that don't use the client.
#pragma once

#include "tuva/structure.h"

namespace tuva {

struct IZephBinarySerializer : IObject {
    static constexpr InterfaceId kIid{0x08C25A9C};
    // `size` is the buffer's size, and receives the size of the data, even if the function returns 0x80000044
    // because the buffer is null or too small.
    virtual result_t Serialize(anydescrptr_t structure, std::uint8_t* buffer, std::uint32_t& size) = 0;
};

// Applying it twice restores the bytes. It is part of the format, and protects nothing.
inline void ScrambleStatisticsBytes(std::span<std::uint8_t> bytes) {
    constexpr std::size_t kKey = 0x5D;
    for (std::size_t i = 0; i < bytes.size(); ++i)
        bytes[i] ^= static_cast<std::uint8_t>((bytes.size() - i) ^ (i + 1) ^ kKey);
}

struct ClientRequestData {
    SerId type{};
    std::uint32_t version = 1;
    vector_t<std::uint8_t> scrambled;  // a record of this type
    TUVA_RECORD(ClientRequestData, 0xAD8E88F2, type, version, scrambled)
};

// A record that describes the sender.
struct ZephInfoItem {
    SerId type{};
    vector_t<std::uint8_t> bytes;
    TUVA_RECORD(ZephInfoItem, 0x6B1D40E7, type, bytes)
};

struct ZephRequestEntry {
    std::uint32_t version = 1;
    vector_t<std::uint8_t> request;  // a serialized ClientRequestData
    std::uint32_t reserved1 = 0xFFFFFFFF, reserved2 = 0;
    vector_t<ZephInfoItem> items;
    std::uint32_t reserved3 = 0, reserved4 = 0;
    TUVA_RECORD(ZephRequestEntry, 0x91C7F35A, version, request, reserved1, reserved2, items, reserved3,
                reserved4)
};

struct ZephProductBlock {
    vector_t<std::uint8_t> id;
    std::uint8_t major = 0, minor = 0, build = 0;
    std::uint16_t revision = 0;
    std::uint8_t languageLetter = 0;
    std::uint8_t productCode = 0;
    TUVA_RECORD(ZephProductBlock, 0x3E58A2C1, id, major, minor, build, revision, languageLetter, productCode)
};

struct InfrastructureRequest {
    ZephProductBlock product;
    std::uint32_t reserved = 10000;
    vector_t<ZephRequestEntry> entries;
    TUVA_RECORD(InfrastructureRequest, 0x22C4BFEF, product, reserved, entries)
};

}  // namespace tuva
