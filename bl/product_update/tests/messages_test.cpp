#include <gtest/gtest.h>

#include <random>
#include <stdexcept>

#include "setup_messages.h"

namespace bl::product_update {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes Plain(const Payload& payload) {
    return {payload.begin(), payload.end()};
}

TEST(SetupMessagesTest, ConvertsMessagesToAndFromBytes) {
    EXPECT_EQ(Plain(Serialize(SetupParamsMsg{.localization = u"de", .isBeta = true})),
              (Bytes{7, 0, 0, 0, 2, 0, 0, 0, 'd', 0, 'e', 0, 1, 1}));
    EXPECT_EQ(Plain(Serialize(ProxyCredentialsMsg{tuva::sensitive_string16_t(u"a"), {}})),
              (Bytes{6, 0, 0, 0, 1, 0, 0, 0, 'a', 0, 0, 0, 0, 0}));
    const auto info =
        Deserialize<VersionInfoMsg>(Bytes{5, 0, 0, 0, 1, 0, 0, 0, 'e', 0, 0, 0, 0, 3, 2, 1, 0, 9});
    EXPECT_EQ(info.eula, "e");
    EXPECT_EQ(info.distrSize, 0x00010203u);
    EXPECT_TRUE(info.flag);
}

TEST(SetupMessagesTest, AcceptsMissingButNotTruncatedFields) {
    EXPECT_TRUE(Deserialize<InstallationStartedMsg>(Bytes{12, 0, 0, 0}).keep);
    EXPECT_FALSE(Deserialize<InstallationStartedMsg>(Bytes{12, 0, 0, 0, 0}).keep);
    const std::pair<Bytes, const char*> refused[] = {
        {{4, 0, 0, 0, 1, 0}, "no more data"},
        {{5, 0, 0, 0, 9}, "invalid IID"},
        {{4, 0}, "no more data"},
        {{}, "invalid IID"},
    };
    for (const auto& [payload, reason] : refused) {
        try {
            Deserialize<ItemResultMsg>(payload);
            ADD_FAILURE() << reason;
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), reason);
        }
    }
    // Twice this length is 0 in 32 bits.
    EXPECT_THROW(Deserialize<InstallationLogsMsg>(Bytes{14, 0, 0, 0, 0, 0, 0, 0x80, 'a', 0}),
                 std::runtime_error);
    EXPECT_THROW(MessageIdOf(Bytes{1, 2, 3}), std::runtime_error);
}

template <class Message>
void ReadDamaged(Bytes payload) {
    if (!payload.empty()) payload[0] = Message::kId;
    try {
        Deserialize<Message>(payload);
    } catch (const std::runtime_error&) {
    }
}

TEST(SetupMessagesTest, ThrowsOnlyRuntimeErrorsForDamagedMessages) {
    std::mt19937 random(7);
    const Bytes whole{0, 0, 0, 0, 3,   0, 0,   0, 'a', 0, 'b', 0, 'c', 0,
                      2, 0, 0, 0, 'd', 0, 'e', 0, 1,   0, 0,   0, 1};
    for (int round = 0; round < 2'000; ++round) {
        Bytes payload = whole;
        payload.resize(random() % (whole.size() + 1));
        for (int changes = random() % 4; changes > 0 && !payload.empty(); --changes)
            payload[random() % payload.size()] = random();
        ReadDamaged<ItemResultMsg>(payload);
        ReadDamaged<VersionInfoMsg>(payload);
        ReadDamaged<DistrItemInfoMsg>(payload);
        ReadDamaged<InstallationStartedMsg>(payload);
        ReadDamaged<InstallationFinishedMsg>(payload);
        ReadDamaged<InstallationLogsMsg>(payload);
    }
}

}  // namespace
}  // namespace bl::product_update
