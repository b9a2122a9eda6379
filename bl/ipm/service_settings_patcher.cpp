#include <map>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/ipm/ipm_service.h"
#include "bl/ipm/service_flags.h"
#include "tuva/host/service_settings.h"
#include "tuva/printable_name.h"

namespace bl::ipm {

using namespace product_platform;
using namespace ::ipm;

struct WrittenFlag {
    std::uint32_t serviceKey = 0;
    tuva::string16_t name;
    tuva::string16_t value;
    TUVA_RECORD(WrittenFlag, 0xE32E5521, serviceKey, name, value)
};
struct WrittenFlags {
    tuva::vector_t<WrittenFlag> flags;
    TUVA_RECORD(WrittenFlags, 0xE32E5522, flags)
};

// Brings flags from the maker's server into the settings of the host's services, one transaction a service.
// The same content comes again with every start, language and offer: a flag is written only when the server
// has changed it, so that the user's own choice holds.
class ServiceSettingsPatcherLogic final
    : public Logic<ServiceSettingsPatcherLogic, Requires<IIpmService>, Uses<tuva::IServiceManager>,
                   CreatedBy<IStartupDelayedEvent, ISettingsResetEvents>, Listens<IContentUpdatesEvents>,
                   WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId{0xD5D74E5B};
    static constexpr char kName[] = "ServiceSettingsPatcherLogic";
    using Logic::Logic;

    tuva::result_t OnStartupDelayed() override;
    tuva::result_t OnContentUpdated(tuva::SerId type, IContentArray* contents) override;
    tuva::result_t OnSettingsResetBegins() override;
    tuva::result_t OnSettingsResetEnded() override;

private:
    using Flags = tuva::vector_t<tuva::ServiceFlag>;
    using FlagsOfServices = std::map<std::uint32_t, Flags>;

    void Update() {
        std::ignore = Guarded([this] { Apply(Collect()); });
    }
    FlagsOfServices Collect();
    void Apply(const FlagsOfServices& services);
    Flags SelectChanges(std::uint32_t key, const Flags& flags);
    bool IsAccepted(std::uint32_t key, const tuva::ServiceFlag& flag);
    tuva::InterfacePtr<tuva::ISettingsTransaction> CreateTransaction();

    // Also of those that the server no longer sends: it may do so again.
    PersistentParam<WrittenFlags> written_{*this, "WrittenFlags"};
};

tuva::result_t ServiceSettingsPatcherLogic::OnStartupDelayed() {
    IIpmService& messages = Get<IIpmService>();
    auto* const sink = SinkOf<IContentUpdatesEvents>();
    const tuva::result_t subscribed =
        TUVA_TRY(tracer(), messages.SubscribeToContentUpdates(AppConfigSettings::kSerId, nullptr, sink));
    std::ignore = AddSubscription(
        subscribed,
        [service = tuva::InterfacePtr<IIpmService>(&messages), sink] {
            return service->UnsubscribeFromContentUpdates(sink);
        },
        IContentUpdatesEvents::kIid, IIpmService::kIid);
    std::ignore = PushSequentialTask("UpdateSettings_OnStartupDelayed", [this] { Update(); });
    return tuva::sOk;
}

tuva::result_t ServiceSettingsPatcherLogic::OnContentUpdated(tuva::SerId type, IContentArray*) {
    if (type == AppConfigSettings::kSerId)
        std::ignore = PushSequentialTask("UpdateSettings_OnContentUpdated", [this] { Update(); });
    return tuva::sOk;
}

// At once: should the product end amid the reset, its next start writes them.
tuva::result_t ServiceSettingsPatcherLogic::OnSettingsResetBegins() {
    return Guarded([this] { written_ = WrittenFlags(); });
}

tuva::result_t ServiceSettingsPatcherLogic::OnSettingsResetEnded() {
    return PushSequentialTask("UpdateSettings_OnSettingsResetEnded", [this] {
        written_ = WrittenFlags();  // new content may have come meanwhile
        Update();
    });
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
        const Flags changes = SelectChanges(key, flags);
        if (changes.empty()) continue;
        const auto transaction = CreateTransaction();
        const tuva::result_t result = transaction->SetFlags(key, changes);
        tuva::Check(transaction->Commit());
        TUVA_TRACE(tracer(), 700) << "Transaction with serviceKey='" << key << "' committed with result='"
                                  << result << "'";
        WrittenFlags written = written_;
        for (const auto& [name, value] : changes) {
            std::erase_if(written.flags, [&](const WrittenFlag& flag) {
                return flag.serviceKey == key && flag.name == name;
            });
            written.flags.push_back({key, name, value});
        }
        written_ = written;
    }
}

ServiceSettingsPatcherLogic::Flags ServiceSettingsPatcherLogic::SelectChanges(std::uint32_t key,
                                                                              const Flags& flags) {
    const WrittenFlags written = written_;
    Flags changes;
    for (auto flag = flags.begin(); flag != flags.end(); ++flag) {
        const bool isLast =
            std::none_of(flag + 1, flags.end(), [&](const auto& later) { return later.name == flag->name; });
        const bool isWritten = std::ranges::any_of(written.flags, [&](const WrittenFlag& before) {
            return before.serviceKey == key && before.name == flag->name && before.value == flag->value;
        });
        if (isLast && !isWritten && IsAccepted(key, *flag)) changes.push_back(*flag);
    }
    return changes;
}

// Alone, because a transaction answers only for the first flag that the service refuses. A newer version of
// the service may know it.
bool ServiceSettingsPatcherLogic::IsAccepted(std::uint32_t key, const tuva::ServiceFlag& flag) {
    const tuva::result_t result = CreateTransaction()->SetFlags(key, {flag});
    if (Failed(result)) {
        TUVA_TRACE(tracer(), 500) << "Service '" << key << "' refuses the flag "
                                  << tuva::PrintableName(flag.name) << ": " << result;
    }
    return Succeeded(result);
}

tuva::InterfacePtr<tuva::ISettingsTransaction> ServiceSettingsPatcherLogic::CreateTransaction() {
    tuva::InterfacePtr<tuva::ISettingsTransaction> transaction;
    tuva::Check(Get<tuva::IServiceManager>().CreateTransaction(transaction));
    return transaction;
}

extern const LogicRegistryRecord kServiceSettingsPatcher =
    LogicRegistryRecord::Of<ServiceSettingsPatcherLogic>();

}  // namespace bl::ipm
