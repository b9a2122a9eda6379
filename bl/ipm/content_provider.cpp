// Checks and decorates the engine's content items for the module.
#include <zlib.h>

#include "bl/core/logic.h"
#include "bl/ipm/containers.h"
#include "bl/statistics/error_info_sender.h"
#include "decorators.h"
#include "tuva/expect.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
using statistics::IErrorInfoStatisticsSender;
using statistics::IIpmStatisticsSender;
using tuva::result_t;
using tuva::SerId;
using tuva::sOk;

constexpr std::uint32_t kContentErrorType = 8;
enum class ContentError : std::uint32_t { RequestFailed = 1, WrongType = 2 };

class ContentProvider final
    : public Logic<ContentProvider,
                   Requires<IIpmComponentLoader, IIpmStatisticsSender, IErrorInfoStatisticsSender>,
                   Publishes<IContentProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0x2BCE1613};
    static constexpr char kName[] = "ContentProvider";
    using Logic::Logic;

    result_t GetContent(SerId type, const tuva::LocalePair& locale, ContentArrayPtr& contents) override {
        return Guarded([&] {
            ipm_pdk::Contents raw;
            if (const result_t result = GetRawContentInternal(ToEngineType(type), locale, raw); result != sOk)
                return result;
            contents = factory_.Wrap(raw, locale);
            if (contents->HasContents()) tuva::Check(DecorateContent(type, contents));
            return contents->HasContents() ? sOk : tuva::sFalse;
        });
    }

    result_t GetRawContent(SerId type, const tuva::LocalePair& locale, ipm_pdk::Contents& contents) override {
        return Guarded([&] { return GetRawContentInternal(ToEngineType(type), locale, contents); });
    }

    result_t DecorateContent(SerId contentTypeId, ContentArrayPtr& contentArray) override {
        return Guarded([&] {
            const result_t result =
                TUVA_TRY(tracer(), CheckContentTypeCorrectness(contentTypeId, contentArray));
            return Failed(result) ? result : chain_->Decorate(contentTypeId, contentArray);
        });
    }

private:
    result_t GetRawContentInternal(SerId engineType, const tuva::LocalePair& locale,
                                   ipm_pdk::Contents& contents) {
        tuva::InterfacePtr<ipm_pdk::IIpmComponent> engine;
        if (const result_t result = Get<IIpmComponentLoader>().GetIpmComponent(engine); Failed(result)) {
            TUVA_TRACE(tracer(), 700) << "IpmService is not available now";
            return result;
        }
        const tuva::string16_t tag = ConvertLocale(locale, tracer());
        TUVA_TRACE(tracer(), 700) << "GetRawContentInternal(" << InTrace(engineType) << "), locale: " << tag;
        const result_t result = engine->GetContent(engineType, tag, contents);
        if (Failed(result))
            SendContentErrorStatistics(ContentError::RequestFailed,
                                       tuva::ToString(static_cast<std::uint32_t>(engineType)), result);
        TUVA_TRACE(tracer(), 700) << "GetRawContentInternal(" << InTrace(engineType) << "), rc: " << result
                                  << ", number of contents: " << contents.size();
        return result;
    }

    result_t CheckContentTypeCorrectness(SerId requestedContentTypeId, const ContentArrayPtr& contents) {
        if (!tuva::Expect(tracer(), contents != nullptr, "contents")) return tuva::eInvalidArgument;
        for (const ContentPtr& content : ItemsOf(*contents)) {
            const result_t result =
                TUVA_TRY(tracer(), CheckContentTypeCorrectness(requestedContentTypeId, content));
            if (Failed(result)) return result;
        }
        return sOk;
    }

    result_t CheckContentTypeCorrectness(SerId requested, const ContentPtr& content) {
        if (!tuva::Expect(tracer(), content != nullptr, "content")) return tuva::eInvalidArgument;
        SerId contentTypeId{};
        if (const result_t result = TUVA_TRY(tracer(), content->GetSerId(contentTypeId)); Failed(result))
            return result;
        const SerId expected = ToEngineType(requested);
        if (contentTypeId == SerId{} || contentTypeId == expected) return sOk;

        TUVA_TRACE(tracer(), 500) << "Wrong content type: requested contentTypeId = " << InTrace(expected)
                                  << ", real contentTypeId = " << InTrace(contentTypeId);
        tuva::Guid contentId{};
        if (const result_t result = TUVA_TRY(tracer(), content->GetId(contentId)); Failed(result))
            return result;
        SendContentErrorStatistics(ContentError::WrongType, tuva::FormatGuid(contentId), tuva::eNotMatched);
        return tuva::eNotMatched;
    }

    void SendContentErrorStatistics(ContentError kind, std::string_view text, result_t result) {
        std::ignore = Guarded([&] {
            statistics::ErrorInfo error;
            error.error_type = kContentErrorType;
            error.error_system = Code(result);
            error.error_detail = static_cast<std::uint32_t>(kind);
            error.error_info = tuva::text::Cast<tuva::string16_t>(text);
            return TraceFailure(tracer(), Get<IErrorInfoStatisticsSender>().SendErrorInfo(error),
                                "Get<bl::IErrorInfoStatisticsSender>()->SendZEPHErrorStatistics(errInfo)");
        });
    }

    const ContentFactory factory_{*context().locator};
    const ContentDecorator::Next chain_ = MakeDecoratorChain(*context().locator, Get<IIpmStatisticsSender>());
};

// Each version of a type has its own text. The type's ID is the CRC-32 of one of these texts.
constexpr std::pair<std::string_view, SerId> kVersions[] = {
    {"F6E5B43B-1D58-4CF2-895C-E6FBA746A3D4", ::ipm::NewsContainer::kSerId},
    {"D0C8B949-41BF-4DA6-861B-5FCE9BAB9DDB", ::ipm::NewsContainer::kSerId},
    {"284FB6B3-96B7-480D-AFE2-457BAFB42F52", ::ipm::NewsContainer::kSerId},
    {"A9E644EC-64D9-4A87-9ADA-1ECAF495D0A4", ::ipm::NewsContainer::kSerId},
    {"3477BE55-02DB-4690-9326-76ABBF596B63", kMessageBoxType},
    {"5621A26E-8E22-4CC4-8164-E62F7959E780", kMessageBoxType},
};

SerId TypeNamed(std::string_view upperCase) {
    for (const auto& [text, type] : kVersions)
        if (text == upperCase) return type;
    return static_cast<SerId>(crc32_z(0, reinterpret_cast<const Bytef*>(upperCase.data()), upperCase.size()));
}

class ContentVersionConverter final
    : public Logic<ContentVersionConverter, Publishes<ipm_pdk::IContentVersionConverter>> {
public:
    static constexpr tuva::ClassId kClassId{0xC6513B14};
    static constexpr char kName[] = "ContentVersionConverter";
    using Logic::Logic;

    result_t ConvertToSerId(std::string_view text, SerId& type) override {
        return Guarded([&] { type = TypeNamed(tuva::text::ToUpperAscii(text)); });
    }
};

}  // namespace

extern const LogicRegistryRecord kContentProvider = LogicRegistryRecord::Of<ContentProvider>();
extern const LogicRegistryRecord kContentVersionConverter =
    LogicRegistryRecord::Of<ContentVersionConverter>();

}  // namespace bl::ipm
