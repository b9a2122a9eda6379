/*
 * Drives the running product through console commands and stream senders, then compares the
 * statistics file with the exact lines expected. A record is written only if the user has accepted
 * the Zeph agreement and the host's StatisticsFile neither refuses the stream nor has a failing
 * send result set. Two of the tests write statistics.txt before Start, so that the product begins
 * with content from an earlier run.
 */
#include "host/statistics/statistics_file.h"

#include "bl/statistics/additional_info.h"
#include "host/process/installation.h"
#include "testing/product/product_test.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using tuva::result_t;

constexpr char16_t kStream[] = u"ErrorWatch";

struct Note {
    tuva::string8_t text;
    TUVA_RECORD(Note, 0x1, text)
};

struct StatisticsFileTest : ProductTest {
    // Returns GetSender's result unchanged unless it is sOk, so an sFalse here can come from
    // either step.
    result_t Send(std::u16string_view stream, const Note& note) {
        tuva::InterfacePtr<tuva::IStatisticsStreamSender> sender;
        const result_t wanted = Get<tuva::IZephSendChecker>()->GetSender(stream, nullptr, sender);
        return wanted == tuva::sOk ? sender->Send({&note, &tuva::DescriptorOf<Note>()}) : wanted;
    }
};

TEST_F(StatisticsFileTest, WritesOneLinePerSentRecord) {
    Start();
    EXPECT_EQ(Run("statistics"), "Nothing was sent.\n");
    EXPECT_EQ(Send(kStream, {"without consent"}), tuva::sFalse);
    Run("agreements accept Zeph");
    host().Get<StatisticsFile>().Refuse(u"0xd387767f");
    EXPECT_EQ(Send(kStream, {"two\nlines"}), tuva::sOk);
    EXPECT_EQ(Send(u"0xd387767f", {"refused"}), tuva::sFalse);
    EXPECT_EQ(Send(u"0x1", {"of a stream without a rule"}), tuva::sFalse);
    // The result stays in force for later sends until it is set back to sOk below.
    host().Get<StatisticsFile>().SetSendResult(tuva::eNetworkError);
    EXPECT_EQ(Send(kStream, {"failed"}), tuva::eNetworkError);
    host().Get<StatisticsFile>().SetSendResult(tuva::sOk);

    tuva::InterfacePtr<tuva::IStatisticsStreamSender> sender;
    // The sender is obtained while consent still holds, and consent is then revoked. Its Send must
    // return sFalse, so consent has to be checked at each send and not just when a sender is
    // handed out.
    tuva::Check(Get<tuva::IZephSendChecker>()->GetSender(kStream, nullptr, sender));
    Run("agreements revoke Zeph");
    const Note late{"after the refusal"};
    EXPECT_EQ(sender->Send({&late, &tuva::DescriptorOf<Note>()}), tuva::sFalse);
    sender.reset();
    Stop();
    EXPECT_THAT(host().Get<StatisticsFile>().Lines(),
                testing::ElementsAre(R"(ErrorWatch {"text":"two\u000alines"})"));
}

TEST_F(StatisticsFileTest, IgnoresAnIncompleteLine) {
    // The second line has no line break at its end, like a write that was cut short. It must not
    // be listed, and the next record must not be appended to its text.
    machine.files().Write(PathIn(kDataFolder, u"statistics.txt"),
                          "0x1 {}\n0x1 {\"text\":\"torn in the middle");
    Start();
    EXPECT_EQ(Run("statistics"), "0x1 {}\n");
    Run("agreements accept Zeph");
    EXPECT_EQ(Send(kStream, {"a"}), tuva::sOk);
    EXPECT_EQ(Run("statistics"), "0x1 {}\nErrorWatch {\"text\":\"a\"}\n");
}

TEST_F(StatisticsFileTest, DropsItsOlderHalfWhenItIsFull) {
    std::string lines;
    // The shift binds tighter than the comparison, so the loop ends once the text exceeds
    // 1,048,576 bytes. The running number makes each line different, which shows below that the
    // newest lines survived.
    for (int number = 0; lines.size() <= 1 << 20; ++number) lines += "0x1 " + std::to_string(number) + "\n";
    machine.files().Write(PathIn(kDataFolder, u"statistics.txt"), lines);
    Start();
    Run("agreements accept Zeph");
    EXPECT_EQ(Send(kStream, {"a"}), tuva::sOk);
    const std::string kept = Run("statistics");
    // The tolerance leaves room for cutting at a line boundary and for the new record, which adds
    // 24 bytes.
    EXPECT_NEAR(kept.size(), lines.size() / 2, 100);
    EXPECT_THAT(kept, testing::EndsWith(lines.substr(lines.size() - 50) + "ErrorWatch {\"text\":\"a\"}\n"));
}

TEST_F(StatisticsFileTest, ReturnsSystemInformationFromTheModule) {
    Start();
    const auto provider = Get<tuva::IStatisticInfoProvider>();
    tuva::vector_t<std::uint8_t> bytes;
    EXPECT_EQ(provider->GetInfo(tuva::SerId{0x9EED5951}, bytes), tuva::eNotFound);
    EXPECT_EQ(provider->GetInfo(bl::statistics::OsStatisticInfo::kSerId, bytes), tuva::sOk);
    EXPECT_FALSE(bytes.empty());
}

}  // namespace
}  // namespace host
