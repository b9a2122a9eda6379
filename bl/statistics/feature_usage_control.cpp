#include "feature_usage_control.h"

#include <chrono>

#include "bl/product/system_user_id.h"
#include "feature_usage_records.h"
#include "tuva/host/json.h"
#include "tuva/text.h"
#include "tuva/variant.h"
#include "tuva/windows/token.h"

namespace bl::statistics {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::string8_t;
using tuva::text::Utf16ToUtf8;
using tuva::trace::WriteHex32;

template <class Event>
result_t FeatureUsageControl::Append(Event event) {
    if (event.id.empty()) event.id = dataHelper_->sessionId();
    event.timestamp = static_cast<std::uint64_t>(tuva::DateTime::Now().ToEpochSeconds());
    const auto format = [&](std::uint32_t sequence) {
        event.sequence = sequence;
        return tuva::WriteObjectAsJson(dataHelper_->locator(), {&event, &tuva::DescriptorOf<Event>()});
    };
    std::uint32_t size = 0;
    const result_t result = dataHelper_->Append(name_, event.id, format, size);
    if (result == tuva::sOk) storedSize_ = size;
    return result;
}

result_t FeatureUsageControl::Add(string8_t key, string8_t value) {
    return Append(FeatureUsageKeyValue{.key = std::move(key), .value = std::move(value)});
}

result_t FeatureUsageControl::AddEvent(string8_t source, string8_t action, std::u16string_view trackingId,
                                       tuva::any_struct_t data) {
    return Append(FeatureUsageEvent{.source = std::move(source),
                                    .action = std::move(action),
                                    .id = Utf16ToUtf8(trackingId),
                                    .user = trackingId.empty() ? "" : tuva::ToString(GetSystemUserId()),
                                    .data = std::move(data)});
}

void FeatureUsageControl::SendByPartial(std::uint32_t limit) {
    TUVA_TRACE(tracer(), 700) << "Flush query with size='" << limit << "'";
    dataHelper_->SendByPartial(name_, limit, storedSize_);
}

result_t FeatureUsageControl::Flush() {
    TUVA_TRACE(tracer(), 700) << "Flush query";
    return dataHelper_->SendAll(name_);
}

// Returns the SID of the thread's effective user.
string8_t FeatureUsageControl::GetStringSid() const {
    tuva::windows::AccessToken token;
    tuva::security::PrincipalId user;
    string8_t sid;
    result_t result = tuva::windows::OpenEffectiveToken(token);
    if (Succeeded(result)) result = token.GetUserSid(user);
    if (Succeeded(result)) result = tuva::security::SidToString(user, sid);
    if (Failed(result)) {
        TUVA_TRACE(tracer(), 300) << "GetStringSid: Can't convert PrincipalId, rc=\""
                                  << WriteHex32{Code(result)} << "\"";
        return {};
    }
    TUVA_TRACE(tracer(), 700) << "GetStringSid: sid=\"" << sid << "\"";
    return sid;
}

std::uint16_t FeatureUsageControl::GetSystemUserId() const {
    const string8_t sid = GetStringSid();
    const tuva::windows::RevertToSelfScope asService;
    InterfacePtr<ISystemUserIdProvider> provider;
    if (const result_t found = tuva::GetInterfaceNoThrow(dataHelper_->locator(), provider); Failed(found)) {
        TUVA_TRACE(tracer(), 300) << "Can't get ISystemUserIdProvider interface, rc=\""
                                  << WriteHex32{Code(found)} << "\"";
        return ISystemUserIdProvider::kNoId;
    }
    std::uint16_t id = 0;
    return Succeeded(TUVA_TRY(tracer(), provider->GetSystemUserId(sid, id))) ? id
                                                                             : ISystemUserIdProvider::kNoId;
}

namespace {

// Indexed by the user interface's numbers.
// clang-format off
constexpr const char* kUiSources[] = {
    "Alert", "Balloon", "Toast", "MessageBox", "ProductWindow", "Protection", "ScanTask", "ScanSchedule",
    "Click", "Onboarding", "WelcomeTour", "Settings", "SetupWindow", "CheckBox", "Button", "URL",
    "IncompatibleSoftware", "UpdateTask", "CustomizedButton", "AdaptiveOn", "Statistics", "SpecialAlert",
    "FavoriteLoc", "WhatsNew", "Widget", "CustomDNS", "LocationCategories", "AntiTracking", "AntiBanner",
    "DoubleVPN", "SignInOptions", "SignUpOptions"};
constexpr const char* kUiActions[] = {
    "Shown", "Action", "SwitchedOn", "SwitchedOff", "Started", "Finished", "Stopped", "Set", "IpmAction",
    "Paused", "Resumed", "BrowseBack", "Apply", "Closed", "ErrorShown", "ErrorClosed", "Clicked", "TickVpn",
    "UntickVpn", "FeatureClick", "ShowSlide", "ManualVpnConnection", "UnsafeWiFi_ManualVpnConnection",
    "SizeChanged", "Tick", "UnTick", "Aggregation"};
// clang-format on

const char* NameOf(std::span<const char* const> names, std::uint32_t code) {
    return code < names.size() ? names[code] : "";
}

const UiViewIdentity* FindViewIdentity(tuva::anydescrptr_t structure);

// Searches one value of this field.
const UiViewIdentity* FindViewIdentity(const tuva::SerObjFieldInfo& field, const void* item) {
    if (field.structure) return FindViewIdentity({item, &field.structure()});
    const tuva::any_struct_t* held = nullptr;
    const auto type = static_cast<tuva::FieldType>(field.type);
    if (type == tuva::FieldType::AnyStruct) held = static_cast<const tuva::any_struct_t*>(item);
    if (type == tuva::FieldType::Variant)
        held = static_cast<const tuva::variant_t*>(item)->Get<tuva::any_struct_t>();
    return held ? FindViewIdentity(held->view()) : nullptr;
}

// Returns the first UiViewIdentity at any depth, or null.
const UiViewIdentity* FindViewIdentity(tuva::anydescrptr_t structure) {
    if (!structure.object) return nullptr;
    if (structure.descriptor->id == UiViewIdentity::kSerId)
        return static_cast<const UiViewIdentity*>(structure.object);
    for (const tuva::SerObjFieldInfo& field : structure.descriptor->fields) {
        void* const member = static_cast<char*>(const_cast<void*>(structure.object)) + field.offset;
        std::size_t count = 1;
        if (field.container) tuva::Check(field.container->GetSize(member, &count));
        for (std::size_t i = 0; i < count; ++i) {
            void* item = member;
            if (field.container) tuva::Check(field.container->GetItem(member, i, &item));
            if (const UiViewIdentity* const found = FindViewIdentity(field, item)) return found;
        }
    }
    return nullptr;
}

template <class Interface>
class Wrapper : public tuva::Implements<Interface> {
public:
    explicit Wrapper(SharedControl control) : control_(std::move(control)) {}

protected:
    tuva::ITracer* tracer() const { return control_->tracer(); }

    // Calls `add` only if the user allows it.
    template <class Add>
    result_t Record(const char* method, Add add) const {
        return GuardedMethod(tracer(), method, [&] {
            const result_t result = control_->IsAllowed() ? add() : tuva::sFalse;
            tuva::Check(result);
            return result;
        });
    }
    result_t Flush() const {
        return GuardedMethod(tracer(), "Finish", [&] { return control_->Flush(); });
    }

    const SharedControl control_;
};

class KeyValueControl final : public Wrapper<IFeatureUsageControl> {
public:
    using Wrapper::Wrapper;

    result_t AddEvent(std::u16string_view key, std::u16string_view value) override {
        return Record("AddEvent", [&] {
            TUVA_TRACE(tracer(), 700) << "AddEvent query with key=\"" << key << "\"";
            return control_->Add(Utf16ToUtf8(key), Utf16ToUtf8(value));
        });
    }
    result_t Finish() override { return Flush(); }
};

class StructuredControl final : public Wrapper<IStructuredFeatureUsageControl> {
public:
    using Wrapper::Wrapper;

    result_t AddData(std::u16string_view source, std::u16string_view action,
                     tuva::anydescrptr_t data) override {
        return Record("AddData", [&] {
            TUVA_TRACE(tracer(), 700)
                << "AddData query: source = '" << source << "'; action = '" << action << "';";
            return control_->AddEvent(Utf16ToUtf8(source), Utf16ToUtf8(action), {},
                                      data.object ? tuva::any_struct_t(data) : tuva::any_struct_t());
        });
    }
    result_t Finish() override { return Flush(); }
};

class ProtectionControl final : public Wrapper<IProtectionUsageControl> {
public:
    using Wrapper::Wrapper;

    result_t AddUiStatistic(std::uint32_t source, std::uint32_t action, std::u16string_view trackingId,
                            const tuva::any_struct_t& data) override {
        // View counts never leave the machine, so they need no consent.
        if (const result_t counted = tuva::Guarded(tracer(), [&] { return CountView(data); });
            counted != tuva::sOk)
            TUVA_TRACE(tracer(), 300)
                << "Error on WriteUiTechnicalStatistics method: rc=\"" << WriteHex32{Code(counted)} << "\"";
        return Record("AddUiStatistic", [&] {
            const result_t added =
                control_->AddEvent(NameOf(kUiSources, source), NameOf(kUiActions, action), trackingId, data);
            if (added == tuva::sOk) control_->SendByPartial(FeatureUsageDataHelper::kChunkSize);
            return added;
        });
    }

private:
    result_t CountView(const tuva::any_struct_t& data) const {
        const UiViewIdentity* const identity = FindViewIdentity(data.view());
        if (!identity) return tuva::sOk;
        FeatureUsageViewStatistics view{.id = identity->BusinessIdentifier};
        if (!view.id.empty()) return control_->dataHelper().storage().RecordView(view);
        TUVA_TRACE(tracer(), 500) << "Skip write technical statistics; BusinessIdentifier=\"\"";
        return tuva::sOk;
    }
};

class UiTechnicalControl final : public tuva::Implements<IUiTechnicalStatisticsControl> {
public:
    explicit UiTechnicalControl(std::shared_ptr<FeatureUsageDataHelper> dataHelper)
        : dataHelper_(std::move(dataHelper)) {}

    result_t GetViewAge(std::string_view id, ViewAge& age) override {
        return tuva::Guarded(dataHelper_->tracer(), [&] {
            const auto view = Load(id);
            age = view ? AgeOf(view->timestamp) : ViewAge::Never;
        });
    }

    result_t GetViewCounter(std::string_view id, std::uint32_t& counter) override {
        return tuva::Guarded(dataHelper_->tracer(), [&] {
            const auto view = Load(id);
            counter = view ? view->counter : 0;
            return view ? tuva::sOk : tuva::sFalse;
        });
    }

private:
    std::optional<FeatureUsageViewStatistics> Load(std::string_view id) const {
        FeatureUsageViewStatistics view{.id = string8_t(id)};
        return dataHelper_->storage().LoadViewStatistics(view) ? std::optional(view) : std::nullopt;
    }

    static ViewAge AgeOf(std::uint64_t timestamp) {
        using std::chrono::days;
        const std::chrono::seconds age(tuva::DateTime::Now().ToEpochSeconds() -
                                       static_cast<std::int64_t>(timestamp));
        if (age <= days(1)) return ViewAge::Day;
        if (age <= days(7)) return ViewAge::Week;
        if (age <= days(31)) return ViewAge::Month;
        return age <= days(365) ? ViewAge::Year : ViewAge::Older;
    }

    const std::shared_ptr<FeatureUsageDataHelper> dataHelper_;
};

}  // namespace

InterfacePtr<IFeatureUsageControl> MakeKeyValueControl(SharedControl control) {
    return tuva::Make<KeyValueControl>(std::move(control));
}
InterfacePtr<IStructuredFeatureUsageControl> MakeStructuredControl(SharedControl control) {
    return tuva::Make<StructuredControl>(std::move(control));
}
InterfacePtr<IProtectionUsageControl> MakeProtectionControl(SharedControl control) {
    return tuva::Make<ProtectionControl>(std::move(control));
}
InterfacePtr<IUiTechnicalStatisticsControl> MakeUiTechnicalControl(
    std::shared_ptr<FeatureUsageDataHelper> dataHelper) {
    return tuva::Make<UiTechnicalControl>(std::move(dataHelper));
}

}  // namespace bl::statistics
