// What the user did with in-product messages: put into JSON, gathered, and handed to their engine.
#pragma once

#include <mutex>
#include <optional>

#include "tuva/host/ipm_component.h"
#include "tuva/service_locator.h"

namespace bl::statistics {

// The engine's records, under the ids that this module registers them with.
struct ApplicationButton : ipm_pdk::ApplicationButton {
    TUVA_RECORD(ApplicationButton, 0x27E9FCAF, ActionButtonId, Action, ContentId)
};
struct ContentRead : ipm_pdk::ContentRead {
    TUVA_RECORD(ContentRead, 0x78E033D8, Contents)
};
struct LicenseNotification : ipm_pdk::LicenseNotification {
    TUVA_RECORD(LicenseNotification, 0x95512411, ActionButtonId, Action, RegionName, ContentId)
};

enum class IpmPlacement : std::uint32_t {
    Balloon = 1,
    LicenseManager = 2,
    ProblemList = 3,
    ApplicationMainPage = 4,
    HtmlLicenseManager = 5,
    MessageBox = 6,
};

// Each answers one JSON object, and throws when the host doesn't know the record.
class IpmStatDataFactory {
public:
    explicit IpmStatDataFactory(tuva::IServiceLocator& locator)
        : locator_(&locator), metaInfoProvider_(tuva::Get<tuva::IMetaInfoProvider>(locator)) {}

    tuva::string8_t ApplicationButtonShow(std::string_view content, std::string_view button) const;
    tuva::string8_t ApplicationButtonClick(std::string_view content, std::string_view button) const;
    tuva::string8_t ContentRead(const tuva::vector_t<tuva::string8_t>& contents) const;
    tuva::string8_t LicenseNotificationShow(std::optional<IpmPlacement> placement,
                                            std::string_view content) const;
    tuva::string8_t LicenseNotificationClick(std::optional<IpmPlacement> placement, std::string_view content,
                                             std::string_view button) const;

private:
    template <class Record>
    tuva::string8_t Format(const Record& record) const;

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::IMetaInfoProvider> metaInfoProvider_;
};

class IpmStatSender {
public:
    explicit IpmStatSender(tuva::IServiceLocator& locator) : locator_(&locator) {}

    // Throws when there is no engine. What that answers is only traced.
    void Send(std::span<const tuva::string8_t> texts) const;

private:
    tuva::InterfacePtr<tuva::IServiceLocator> locator_;
};

// Any thread. Throws what the sender throws; that batch is gone then.
class IpmStatBatch {
public:
    IpmStatBatch(IpmStatSender sender, std::uint32_t threshold)
        : sender_(std::move(sender)), threshold_(threshold) {}

    void Add(tuva::string8_t text);  // sends when so many have gathered
    void Flush();                    // sends what there is

private:
    const IpmStatSender sender_;
    const std::uint32_t threshold_;
    std::mutex mutex_;  // held while sending too: batches arrive in their order
    std::vector<tuva::string8_t> items_;
};

}  // namespace bl::statistics
