// Settings records of the host's services and of the module's settings objects.
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

namespace tuva {

inline constexpr result_t eServiceIsConstant = Result(0xA6440033);
inline constexpr result_t eWrongServiceSettings = Result(0xA6440006);
inline constexpr result_t eServiceHasNoSettings = Result(0xA6440007);

struct ISettingsModifier : IObject {
    static constexpr InterfaceId kIid{0x439F2E16};
    virtual result_t Modify(any_struct_t& settings) = 0;
};

struct ServiceFlag {
    string16_t name;
    string16_t value;
};
struct ISettingsTransaction : IObject {
    virtual result_t SetFlags(std::uint32_t serviceKey, const vector_t<ServiceFlag>& flags) = 0;
    virtual result_t Commit() = 0;
};

struct IServiceManager : IObject {
    static constexpr InterfaceId kIid{0x36D8AA31};
    // Returns 0x8000004C for unknown services.
    virtual result_t GetServiceSettings(std::u16string_view name, any_struct_t& settings) = 0;
    virtual result_t SetServiceSettings(std::u16string_view name, const any_struct_t& settings) = 0;
    virtual result_t GetServiceList(vector_t<string16_t>& names) = 0;
    // Fills `settings`, which keeps its defaults if nothing is stored.
    virtual result_t GetServiceSettings2(ClassId service, any_struct_t& settings,
                                         std::uint32_t& revision) = 0;
    // Passes a copy to the modifier, one caller at a time, and stores it if the modifier returns 0. Initiator
    // 1 is the user.
    virtual result_t UpdateServiceSettings(ClassId service, std::uint32_t initiator,
                                           ISettingsModifier* modifier, std::uint32_t& revision) = 0;
    // Returns 0x8000004A if another revision was stored in the meantime.
    virtual result_t TryUpdateServiceSettings(ClassId service, std::uint32_t initiator,
                                              const any_struct_t& settings, std::uint32_t revision) = 0;
    virtual result_t GetServiceConfig(std::u16string_view name, any_struct_t& defaults) = 0;
    virtual result_t CreateTransaction(InterfacePtr<ISettingsTransaction>& transaction) = 0;
    virtual result_t FlushSettings() = 0;
};

struct ISettingsChangedEvent : IObject {
    static constexpr InterfaceId kIid{0x838A16D3};
    static constexpr InterfaceId kSubscriptionIid{0x7869F3FD};
    virtual result_t OnSettingsChanged(ClassId service, std::uint32_t revision,
                                       const any_struct_t& settings) = 0;
    virtual result_t OnServiceSettingsChanged(std::u16string_view name) = 0;
};
struct ISettingsChangedSubscription : ISubscriptionTo<ISettingsChangedEvent> {
    virtual result_t SubscribeToService(std::u16string_view name, ISettingsChangedEvent* sink) = 0;
};

struct IServiceSettingsEvents : IObject {
    static constexpr InterfaceId kIid{0xADC9EC65};
    static constexpr InterfaceId kSubscriptionIid{0x2ED24D40};
    virtual result_t OnServiceStarted(std::u16string_view key) = 0;
    virtual result_t OnServiceStopped(std::u16string_view key) = 0;
    virtual result_t OnServiceSettingsNotification(std::uint32_t a, std::uint32_t b) = 0;
    // Can change the record before the service starts with it.
    virtual result_t CustomizeServiceSettings(std::u16string_view key, any_struct_t& settings) = 0;
};
using IServiceSettingsSubscription = ISubscriptionTo<IServiceSettingsEvents>;

// Reads a service's settings, which must have the expected type. Traces failures.
result_t ReadServiceSettings(IServiceLocator& locator, std::u16string_view service,
                             const SerObjDescriptor& expected, any_struct_t& settings);

template <Serializable T>
result_t GetServiceSettings(IServiceLocator& locator, std::u16string_view service, T& settings) {
    any_struct_t stored;
    const result_t result = ReadServiceSettings(locator, service, DescriptorOf<T>(), stored);
    if (Succeeded(result)) settings = *stored.As<T>();
    return result;
}

// Settings of the service "UpdaterFacadeProxyFactory".
struct UpdaterFacadeSettings {
    std::uint32_t mode = 0;
    string16_t baseFolder = u"%BaseFolder%";
    string16_t dataFolder = u"%DataFolder%";
    string16_t tempFolder = u"%DataFolder%/temp/";
    string16_t downloadFolder;
    string16_t indexFile = u"index/u1313g.xml";
    string16_t updateRoot;
    string16_t configFile = u"updates/upd/updcfg2.xml";
    bool reserved1 = true, reserved2 = true;
    string16_t region;
    std::uint32_t signatureMode = 0;
    TUVA_RECORD(UpdaterFacadeSettings, 0xEA00A27F, mode, baseFolder, dataFolder, tempFolder, downloadFolder,
                indexFile, updateRoot, configFile, reserved1, reserved2, region, signatureMode)
};

}  // namespace tuva
