#include <map>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/ipm/ipm_service.h"
#include "bl/ipm/service_flags.h"
#include "tuva/host/service_settings.h"

namespace bl::ipm {

using namespace product_platform;
using namespace ::ipm;

// Copies flags from the vendor's server to the settings of host services, in one transaction per service.
class ServiceSettingsPatcherLogic final
    : public Logic<ServiceSettingsPatcherLogic, Requires<IIpmService>, Uses<tuva::IServiceManager>,
                   CreatedBy<IStartupDelayedEvent>, Listens<IContentUpdatesEvents>, WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId{0xD5D74E5B};
    static constexpr char kName[] = "ServiceSettingsPatcherLogic";
    using Logic::Logic;

    tuva::result_t OnStartupDelayed() override;
    tuva::result_t OnContentUpdated(tuva::SerId type, IContentArray* contents) override;

private:
    using FlagsOfServices = std::map<std::uint32_t, tuva::vector_t<tuva::ServiceFlag>>;

    void Update() {
        std::ignore = Guarded([this] { Apply(Collect()); });
    }
    FlagsOfServices Collect();
    void Apply(const FlagsOfServices& services);
};

tuva::result_t ServiceSettingsPatcherLogic::OnStartupDelayed() {
    IIpmService& messages = Get<IIpmService>();
    auto* const sink = SinkOf<IContentUpdatesEvents>();
    const tuva::result_t subscribed =
        TUVA_TRY(tracer(), messages.SubscribeToContentUpdates(AppConfigSettings::kSerId, nullptr, sink));
    std::ignore = KeepSubscription<IContentUpdatesEvents>(subscribed, messages,
                                                          &IIpmService::UnsubscribeFromContentUpdates);
    std::ignore = PushSequentialTask("UpdateSettings_OnStartupDelayed", [this] { Update(); });
    return tuva::sOk;
}

tuva::result_t ServiceSettingsPatcherLogic::OnContentUpdated(tuva::SerId type, IContentArray*) {
    if (type == AppConfigSettings::kSerId)
        std::ignore = PushSequentialTask("UpdateSettings_OnContentUpdated", [this] { Update(); });
    return tuva::sOk;
}

ServiceSettingsPatcherLogic::FlagsOfServices ServiceSettingsPatcherLogic::Collect() {
    tuva::InterfacePtr<IContentArray> contents;
    std::uint32_t count = 0;
    if (Failed(Get<IIpmService>().GetCustomizableContent(AppConfigSettings::kSerId, nullptr, contents)) ||
        !contents || Failed(contents->GetCount(count)))
        return {};

    FlagsOfServices services;
    std::size_t records = 0;
    for (std::uint32_t index = 0; index < count; ++index) {
        tuva::InterfacePtr<IContent> item;
        tuva::Check(contents->GetItem(index, item));
        tuva::any_struct_t content;
        tuva::Check(item->GetContent(content));
        if (!content) throw tuva::CheckFailedException() << "Invalid app config settings";
        for (const tuva::any_struct_t& settings : tuva::Cast<AppConfigSettings>(content).settings) {
            const auto* const record = settings.As<ServiceFlags>();
            if (!record) continue;
            ++records;
            auto& flags = services[record->serviceKey];
            for (const NamedFlag& flag : record->flags) flags.push_back({flag.name, flag.value});
        }
    }
    TUVA_TRACE(tracer(), 700) << "Flags received from IPM:" << records;
    for (const auto& [key, flags] : services)
        TUVA_TRACE(tracer(), 700) << "Flags with serviceKey='" << key << "' count='" << flags.size() << "'";
    return services;
}

void ServiceSettingsPatcherLogic::Apply(const FlagsOfServices& services) {
    for (const auto& [key, flags] : services) {
        tuva::InterfacePtr<tuva::ISettingsTransaction> transaction;
        tuva::Check(Get<tuva::IServiceManager>().CreateTransaction(transaction));
        const tuva::result_t result = transaction->SetFlags(key, flags);
        // Commit even if SetFlags fails: the service rejects only invalid flags and keeps the others.
        tuva::Check(transaction->Commit());
        TUVA_TRACE(tracer(), 700) << "Transaction with serviceKey='" << key << "' committed with result='"
                                  << result << "'";
    }
}

extern const LogicRegistryRecord kServiceSettingsPatcher =
    LogicRegistryRecord::Of<ServiceSettingsPatcherLogic>();

}  // namespace bl::ipm
