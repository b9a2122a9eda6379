#include "bl/patches/patch_install_statistics.h"

#include "bl/patches/msp_watcher.h"
#include "testing/logic_test.h"
#include "tuva/host/statistics.h"

namespace bl::patches {

extern const product_platform::LogicRegistryRecord kPatchInstallStatisticsSender;

namespace {

using namespace product_platform;
using tuva::result_t;

struct FakeStream final : tuva::Implements<tuva::IStatisticsSendChecker, tuva::IStatisticsStreamSender> {
    result_t NeedToSend(std::u16string_view streamId,
                        tuva::InterfacePtr<IStatisticsStreamSender>& sender) override {
        EXPECT_EQ(streamId, u"0xd387767f");
        sender = tuva::InterfacePtr<IStatisticsStreamSender>(this);
        return wanted;
    }
    result_t Send(tuva::anydescrptr_t structure) override {
        sent.push_back(*static_cast<const PatchInstallStatistics*>(structure.object));
        return tuva::sOk;
    }
    result_t wanted = tuva::sOk;
    std::vector<PatchInstallStatistics> sent;
};

using PatchInstallStatisticsTest = vesp::LogicTest;

TEST_F(PatchInstallStatisticsTest, SendsOneRecordPerInstallationAttempt) {
    const auto stream = tuva::Make<FakeStream>();
    Put<tuva::IStatisticsSendChecker>(stream);
    Register(kPatchInstallStatisticsSender);
    const auto report = [&](const char16_t* code, std::u16string_view previous) {
        MspPatch patch;
        patch.patchCode = code;
        return *Hub<IPatchInstallResultEvent>()->FirstAnswer(
            [](auto) { return true; }, &IPatchInstallResultEvent::OnPatchInstallResult, 1u, u"", patch,
            previous, tuva::eNeedReboot, 3010u);
    };
    constexpr char16_t kCode[] = u"{00112233-4455-6677-8899-AABBCCDDEEFF}";
    EXPECT_EQ(report(kCode, u""), tuva::sOk);
    EXPECT_EQ(report(kCode, u"01000000-0000-0000-0000-000000000000"), tuva::sOk);
    EXPECT_TRUE(Failed(report(u"{0011}", u"")));
    EXPECT_TRUE(Failed(report(kCode, u"x")));
    stream->wanted = tuva::sFalse;
    EXPECT_EQ(report(kCode, u""), tuva::sOk);

    ASSERT_EQ(stream->sent.size(), 2);
    const PatchInstallStatistics& first = stream->sent[0];
    for (int i = 0; i < 16; ++i) EXPECT_EQ(first.patchId[i], 0x11 * i);
    EXPECT_EQ(first.previousPatchId, tuva::Guid());
    EXPECT_EQ(std::pair(first.installResult, first.errorCode), std::pair(0x80000068u, 3010u));
    EXPECT_EQ(stream->sent[1].previousPatchId, tuva::Guid{1});
}

}  // namespace
}  // namespace bl::patches
