// Collects the user's actions on in-product messages as JSON, and passes them to the message engine.
#pragma once

#include <mutex>
#include <optional>

#include "tuva/host/ipm_component.h"
#include "tuva/service_locator.h"

namespace bl::statistics {

// The engine's records, with the IDs that this module registers.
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

// All functions return a JSON object, and throw if the host doesn't know the record.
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

    // Throws if there is no engine. The engine's result is only traced.
    void Send(std::span<const tuva::string8_t> texts) const;

private:
    tuva::InterfacePtr<tuva::IServiceLocator> locator_;
};

// Thread-safe. Throws what the sender throws, and then loses the batch.
class IpmStatBatch {
public:
    IpmStatBatch(IpmStatSender sender, std::uint32_t threshold)
        : sender_(std::move(sender)), threshold_(threshold) {}

    void Add(tuva::string8_t text);  // sends a full batch
    void Flush();                    // sends an incomplete batch

private:
    const IpmStatSender sender_;
    const std::uint32_t threshold_;
    std::mutex mutex_;  // also held while sending, to keep batches in order
    std::vector<tuva::string8_t> items_;
};

}  // namespace bl::statistics
