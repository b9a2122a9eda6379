// Messages between the service and a setup: the ID of the message and its fields, all little-endian. Texts
// begin with their length. A setup can omit the last fields.
#pragma once

#include <cstring>
#include <span>

#include "tuva/fields.h"
#include "tuva/sensitive.h"
#include "tuva/string.h"

namespace bl::product_update {

// --- To the setup

struct ItemRequestMsg {
    static constexpr std::uint32_t kId = 1;
    static constexpr std::uint32_t kVersionInfo = 1, kRemainingDistributive = 3;
    std::uint32_t item = 0;
    TUVA_FIELDS(ItemRequestMsg, item)
};
struct ProxyCredentialsMsg {
    static constexpr std::uint32_t kId = 6;
    tuva::sensitive_string16_t userName, password;
    TUVA_FIELDS(ProxyCredentialsMsg, userName, password)
};
struct SetupParamsMsg {
    static constexpr std::uint32_t kId = 7;
    tuva::string16_t localization;
    bool flag = true;
    bool isBeta = false;
    TUVA_FIELDS(SetupParamsMsg, localization, flag, isBeta)
};
struct InstallationEventsMsg {
    static constexpr std::uint32_t kId = 9;
    tuva::string16_t requestEvent, startedEvent;  // for the driver installation
    bool flag1 = true, flag2 = true;
    TUVA_FIELDS(InstallationEventsMsg, requestEvent, startedEvent, flag1, flag2)
};

// --- From the setup

inline constexpr std::uint32_t kIgnoredMessage = 3;

struct ItemResultMsg {
    static constexpr std::uint32_t kId = 4;
    std::uint32_t status = 0, errorCode = 0;
    TUVA_FIELDS(ItemResultMsg, status, errorCode)
};
struct VersionInfoMsg {
    static constexpr std::uint32_t kId = 5;
    tuva::string8_t eula, zephStatement;
    std::uint32_t distrSize = 0;
    bool flag = true;
    TUVA_FIELDS(VersionInfoMsg, eula, zephStatement, distrSize, flag)
};
struct DistrItemInfoMsg {
    static constexpr std::uint32_t kId = 8;
    tuva::string16_t text1, text2;
    std::uint32_t listSelector = 0;
    TUVA_FIELDS(DistrItemInfoMsg, text1, text2, listSelector)
};
struct InstallationStartedMsg {
    static constexpr std::uint32_t kId = 12;
    bool keep = true;
    TUVA_FIELDS(InstallationStartedMsg, keep)
};
struct InstallationFinishedMsg {
    static constexpr std::uint32_t kId = 13;
    bool success = false;
    TUVA_FIELDS(InstallationFinishedMsg, success)
};
struct InstallationLogsMsg {
    static constexpr std::uint32_t kId = 14;
    tuva::string16_t primary, secondary;
    TUVA_FIELDS(InstallationLogsMsg, primary, secondary)
};

// --- Serialization

// Memory that wipes itself, because one message contains a password.
using Payload = tuva::SecureBytes;

std::uint32_t MessageIdOf(std::span<const std::uint8_t> payload);  // throws if the payload is too short

class MessageWriter {
public:
    explicit MessageWriter(std::uint32_t id) { Write(id); }

    void Write(std::uint32_t number) { Append(&number, sizeof(number)); }
    void Write(bool value) { payload_.push_back(value); }
    void Write(std::u16string_view text) {
        Write(static_cast<std::uint32_t>(text.size()));
        Append(text.data(), text.size() * sizeof(char16_t));
    }
    void Write(const tuva::sensitive_string16_t& text) { Write(text.view()); }

    Payload payload() && { return std::move(payload_); }

private:
    void Append(const void* bytes, std::size_t size) {
        const auto* const first = static_cast<const std::uint8_t*>(bytes);
        payload_.insert(payload_.end(), first, first + size);
    }
    Payload payload_;
};

// Missing fields at the end keep their values. A truncated field throws.
class MessageReader {
public:
    MessageReader(std::span<const std::uint8_t> payload, std::uint32_t id);

    void Read(std::uint32_t& number);
    void Read(bool& value);
    void Read(tuva::string8_t& text) { ReadText(text); }
    void Read(tuva::string16_t& text) { ReadText(text); }

private:
    const std::uint8_t* Take(std::uint64_t size);
    template <class Text>
    void ReadText(Text& text);

    std::span<const std::uint8_t> rest_;
};

template <class Message>
Payload Serialize(const Message& message) {
    MessageWriter writer(Message::kId);
    std::apply([&](const auto&... field) { (writer.Write(message.*field.member), ...); }, Message::Fields());
    return std::move(writer).payload();
}

template <class Message>
Message Deserialize(std::span<const std::uint8_t> payload) {
    Message message;
    MessageReader reader(payload, Message::kId);
    std::apply([&](const auto&... field) { (reader.Read(message.*field.member), ...); }, Message::Fields());
    return message;
}

}  // namespace bl::product_update
