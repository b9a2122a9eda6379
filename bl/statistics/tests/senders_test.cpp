/*
 * Exercises senders against a fake transport and a fake engine. StatisticsSender asks the host
 * whether a stream is wanted before it sends a record. ErrorWatchCache holds product errors back
 * until Flush or an overflow and sends directly from then on. For in-product messages,
 * IpmStatDataFactory builds JSON texts and IpmStatBatch collects them for the engine. Tests change
 * `answer` and `refused` midway to tell failures from refusals.
 */
#include "bl/statistics/error_watch_cache.h"
#include "bl/statistics/ipm_stat.h"
#include "bl/statistics/statistics_sender.h"
#include "fake_product.h"
#include "ipm_transport.h"
#include "statistics_fixture.h"

namespace bl::statistics {
namespace {

using namespace std::chrono_literals;

// --- All records

struct Note {
    // Has no fields; its id names the default stream in lower-case hex without the leading zero,
    // 0xae69ae6.
    TUVA_RECORD(Note, 0x0AE69AE6)
};

using StatisticsSenderTest = StatisticsFixture;

TEST_F(StatisticsSenderTest, AsksTheHostForEachRecord) {
    const StatisticsSender sender(*locator);
    transport->answer = [] { return sFalse; };
    EXPECT_EQ(sender.Send(Note()), sOk);
    EXPECT_EQ(sender.Send(u"Named", Note()), sOk);
    // A refusal stops the record before the transport gets it: `sent` keeps its two entries, and
    // nothing is traced as a failure.
    transport->refused = {u"Named"};
    EXPECT_EQ(sender.Send(u"Named", Note()), tuva::eNotInitialized);
    EXPECT_THAT(transport->sent, ElementsAre(testing::FieldsAre(u"0xae69ae6", testing::_),
                                             testing::FieldsAre(u"Named", testing::_)));
    EXPECT_THAT(Traces(), testing::Not(HasSubstr("Failed to send")));

    transport->answer = [] { return tuva::eNetworkError; };
    EXPECT_EQ(sender.Send(Note()), tuva::eNetworkError);
    EXPECT_THAT(Traces(), HasSubstr("stat\tFailed to send streamId=default statistics via ZEPH transport"));
    // The return type must be spelled out, because a lambda that just throws would deduce void.
    transport->answer = []() -> result_t { throw std::bad_alloc(); };
    EXPECT_EQ(sender.Send(Note()), tuva::eOutOfMemory);
}

TEST_F(StatisticsSenderTest, DoesNotAskAgainAfterAFailure) {
    const auto bare = tuva::Make<tuva::testing::Locator>();
    bare->Add(InterfacePtr<tuva::ITracer>(tracer));
    StatisticsSendChecker checker(*bare);
    // The service is missing at this first question, and that outcome is kept: EnsureChecked does
    // not ask again once the service exists, so there is still no sender.
    checker.NeedToSend(u"a");
    bare->Add(InterfacePtr<tuva::IStatisticsSendChecker>(transport));
    checker.EnsureChecked(u"a", Note::kSerId);
    EXPECT_FALSE(checker.sender());
    EXPECT_THAT(
        Traces(),
        HasSubstr("stat_check\tStruct streamId=a; failed to get IStatisticsSendChecker 0x8000004c\n"));
}

// --- Error Watch

struct ErrorWatchTest : StatisticsFixture {
    // `info` is constructed before this body runs, so it is initialised here, after `product` has
    // joined the locator.
    ErrorWatchTest() {
        locator->AddAll(product);
        tuva::Check(info.Initialise());
    }
    result_t Report(std::uint32_t type) {
        return cache.SendProductError([&](ProductErrorInfo& record) { record.error_info.error_type = type; });
    }
    std::vector<std::u16string> Streams() const {
        std::vector<std::u16string> streams;
        for (const auto& sent : transport->sent) streams.push_back(sent.stream);
        return streams;
    }

    const InterfacePtr<FakeProduct> product = tuva::Make<FakeProduct>();
    StatisticsProductInfo info{*locator};
    // Must stay below `info`, to which it refers, since members are built in order of declaration.
    ErrorWatchCache cache{*locator, info};
};

TEST_F(ErrorWatchTest, CachesErrorsUntilSendingBegins) {
    EXPECT_EQ(Report(1), tuva::eUnspecifiedError);
    EXPECT_EQ(Report(10), tuva::eUnspecifiedError);
    EXPECT_THAT(Streams(), IsEmpty());
    machine.clock().Advance(1h);
    // Time and locale change after the errors were reported, and the sent record shows the new
    // values: the common part is filled in at Flush.
    product->locale = "de";
    cache.Flush();
    cache.Flush();
    EXPECT_EQ(Report(10), sOk);
    // Type 10 has its own stream when it comes from the cache; reported directly afterwards, it
    // uses ErrorWatch. The second Flush finds nothing to send.
    ASSERT_THAT(Streams(), ElementsAre(u"ErrorWatch", u"ErrorWatch_TfuHangReason", u"ErrorWatch"));
    const auto& first = tuva::Cast<ProductErrorInfo>(transport->sent[0].record);
    EXPECT_EQ(first.version, 5);
    EXPECT_EQ(first.error_info.error_type, 1);
    EXPECT_THAT(first.common_info,
                testing::FieldsAre("10.0.19045", "", "de", testing::ElementsAreArray(tuva::Guid{7}),
                                   tuva::DateTime::Now()));
}

TEST_F(ErrorWatchTest, SendsTheCacheWhenItOverflows) {
    for (int i = 0; i < 1000; ++i) ASSERT_EQ(Report(1), tuva::eUnspecifiedError);
    EXPECT_THAT(Streams(), IsEmpty());
    // The cache holds 1000 errors. One more makes it send them and follows as number 1001; later
    // errors are no longer held back.
    EXPECT_EQ(Report(2), sOk);
    ASSERT_EQ(Streams().size(), 1001);
    EXPECT_EQ(tuva::Cast<ProductErrorInfo>(transport->sent.back().record).error_info.error_type, 2);
    EXPECT_EQ(Report(3), sOk);
}

TEST_F(ErrorWatchTest, ReturnsDifferentResultsForRefusalsAndFailures) {
    const auto all = [&] {
        return std::tuple(Report(1), cache.SendProductDump({}), cache.SendUrlChange({}));
    };
    std::ignore = std::pair(Report(10), Report(1));
    transport->refused = {u"ErrorWatch_TfuHangReason"};
    // The refused stream costs just the type 10 record; the type 1 error still leaves.
    cache.Flush();
    EXPECT_EQ(all(), std::tuple(sOk, sOk, sOk));
    ASSERT_THAT(Streams(), ElementsAre(u"ErrorWatch", u"ErrorWatch", u"0x43bd1e8b", u"0xd02eec5e"));
    EXPECT_EQ(tuva::Cast<ProductDumpInfo>(transport->sent[2].record).common_info.product_localization,
              "en-US");

    transport->answer = [] { return tuva::eNetworkError; };
    // SendUrlChange passes the transport's error on, while the other two replace it with
    // eUnspecifiedError. Refusals split the same way into sFalse and eNotSupported.
    EXPECT_EQ(all(), std::tuple(tuva::eUnspecifiedError, tuva::eUnspecifiedError, tuva::eNetworkError));
    transport->refused = {u"ErrorWatch", u"0x43bd1e8b", u"0xd02eec5e"};
    EXPECT_EQ(all(), std::tuple(tuva::eNotSupported, tuva::eNotSupported, sFalse));
}

// --- In-product messages

struct FakeEngine final : tuva::Implements<IpmTransport> {
    result_t SendStatistics(std::span<const std::string_view> items) override {
        batches.emplace_back(items.begin(), items.end());
        return tuva::eNetworkError;
    }
    std::vector<std::vector<std::string>> batches;
};

using IpmStatTest = StatisticsFixture;

TEST_F(IpmStatTest, FormatsUserActionsAsJson) {
    using tuva::DescriptorOf;
    // ContentRead gets no descriptor here, so its text cannot be built and the last call throws.
    Put<tuva::IMetaInfoProvider>(tuva::Make<host::MetaInfoProvider>(std::vector{
        &DescriptorOf<ipm_pdk::ApplicationButton>(), &DescriptorOf<ipm_pdk::LicenseNotification>()}));
    const IpmStatDataFactory factory(*locator);
    EXPECT_EQ(factory.ApplicationButtonShow("c", "b"),
              R"({"ActionButtonId":"b","Action":"Show","ContentId":"c"})");
    EXPECT_EQ(factory.ApplicationButtonClick("c", "\""),
              R"({"ActionButtonId":"\"","Action":"Click","ContentId":"c"})");
    EXPECT_EQ(factory.LicenseNotificationShow(IpmPlacement::Balloon, "c"),
              R"({"ActionButtonId":"","Action":"Show","RegionName":"Balloon","ContentId":"c"})");
    EXPECT_EQ(factory.LicenseNotificationClick(IpmPlacement::MessageBox, "c", "b"),
              R"({"ActionButtonId":"b","Action":"Click","RegionName":"MessageBox","ContentId":"c"})");
    EXPECT_THAT(factory.LicenseNotificationShow(IpmPlacement{7}, "c"), HasSubstr(R"("RegionName":"")"));
    EXPECT_THAT(factory.LicenseNotificationShow({}, "c"), HasSubstr(R"("RegionName":"")"));
    EXPECT_THROW(factory.ContentRead({"c"}), tuva::CheckResultFailedException);
}

TEST_F(IpmStatTest, SendsBatchesToTheEngineWithoutBraces) {
    IpmStatBatch batch(IpmStatSender(*locator), 3);
    // With no engine, Flush throws and the entry is dropped; if it were kept, the next batch would
    // begin with lost.
    batch.Add("{lost}");
    EXPECT_THROW(batch.Flush(), tuva::CheckResultFailedException);

    const auto engine = tuva::Make<FakeEngine>();
    Put<ipm_pdk::IIpmComponent>(engine);
    // The third entry fills the batch and sends it. Stripping the outer braces leaves nothing of
    // an empty text or a lone brace, and b waits for Flush.
    for (const char* text : {"{a}", "", "{", "{b}"}) batch.Add(text);
    EXPECT_THAT(engine->batches, ElementsAre(ElementsAre("a", "", "")));
    batch.Flush();
    batch.Flush();
    EXPECT_THAT(engine->batches, ElementsAre(testing::_, ElementsAre("b")));
}

}  // namespace
}  // namespace bl::statistics
