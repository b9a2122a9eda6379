#include "bl/statistics/ipm_stat.h"

#include "tuva/host/json.h"

namespace bl::statistics {
namespace {

using tuva::ModuleTracer;
using tuva::string8_t;

constexpr char kShow[] = "Show", kClick[] = "Click";

const char* GetRegionName(std::optional<IpmPlacement> placement) {
    constexpr const char* kNames[] = {
        "",          "Balloon", "LicenseManager", "ProblemList", "ApplicationMainPage", "HtmlLicenseManager",
        "MessageBox"};
    const auto kind = static_cast<std::uint32_t>(placement.value_or(IpmPlacement{}));
    return kind < std::size(kNames) ? kNames[kind] : "";
}

std::string_view WithoutBraces(std::string_view object) {
    return object.size() < 2 ? "" : object.substr(1, object.size() - 2);
}

}  // namespace

// The engine's descriptor defines the names of the members.
template <class Record>
string8_t IpmStatDataFactory::Format(const Record& record) const {
    const tuva::SerObjDescriptor* descriptor = nullptr;
    tuva::Check(tuva::TraceFailure(ModuleTracer(),
                                   metaInfoProvider_->GetMetaInfo(Record::kSerId, &descriptor),
                                   "m_metaInfoProvider->GetMetaInfo((static_cast<tuva::types::serid_t>(tuva::"
                                   "SerObjId_Unqualified<T>::eIID)), &descriptor)"));
    return tuva::WriteObjectAsJson(*locator_, {&record, descriptor});
}

string8_t IpmStatDataFactory::ApplicationButtonShow(std::string_view content, std::string_view button) const {
    return Format(ipm_pdk::ApplicationButton{string8_t(button), kShow, string8_t(content)});
}

string8_t IpmStatDataFactory::ApplicationButtonClick(std::string_view content,
                                                     std::string_view button) const {
    return Format(ipm_pdk::ApplicationButton{string8_t(button), kClick, string8_t(content)});
}

string8_t IpmStatDataFactory::ContentRead(const tuva::vector_t<string8_t>& contents) const {
    return Format(ipm_pdk::ContentRead{contents});
}

string8_t IpmStatDataFactory::LicenseNotificationShow(std::optional<IpmPlacement> placement,
                                                      std::string_view content) const {
    return Format(ipm_pdk::LicenseNotification{"", kShow, GetRegionName(placement), string8_t(content)});
}

string8_t IpmStatDataFactory::LicenseNotificationClick(std::optional<IpmPlacement> placement,
                                                       std::string_view content,
                                                       std::string_view button) const {
    return Format(ipm_pdk::LicenseNotification{string8_t(button), kClick, GetRegionName(placement),
                                               string8_t(content)});
}

void IpmStatSender::Send(std::span<const string8_t> texts) const {
    tuva::InterfacePtr<ipm_pdk::IIpmComponent> engine;
    tuva::Check(tuva::GetInterfaceNoThrow(*locator_, engine));
    TUVA_TRACE(ModuleTracer(), 700) << "Sending IPM statistics (" << texts.size() << " items) ...";
    std::vector<std::string_view> items;
    for (const string8_t& text : texts) {
        items.push_back(WithoutBraces(text));
        TUVA_TRACE(ModuleTracer(), 700) << "Going to send statistic:" << items.back();
    }
    const tuva::result_t sent = engine->SendStatistics(items);
    TUVA_TRACE(ModuleTracer(), 700) << "IPM statistics has been sent, rc: "
                                    << tuva::trace::WriteHex32{Code(sent)};
}

void IpmStatBatch::Add(string8_t text) {
    std::scoped_lock lock(mutex_);
    items_.push_back(std::move(text));
    if (items_.size() >= threshold_) sender_.Send(std::exchange(items_, {}));
}

void IpmStatBatch::Flush() {
    std::scoped_lock lock(mutex_);
    if (!items_.empty()) sender_.Send(std::exchange(items_, {}));
}

}  // namespace bl::statistics
