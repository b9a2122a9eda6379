#pragma once

#include "bl/core/lifecycle.h"
#include "bl/network/internet_state.h"
#include "bl/network/proxy.h"
#include "fixtures.h"
#include "host/framework/data_protector.h"
#include "host/framework/settings_object.h"
#include "tuva/host/sessions.h"
#include "tuva/text.h"

namespace bl::network {

using namespace network_services;

struct FakeBl final : tuva::Implements<IBl> {
    void GetStartKind(StartupType&) override {}
    bool IsInitMode() override { return initMode; }
    bool IsStartAfterReboot() override { return false; }
    bool IsStopping() override { return false; }
    bool initMode = false;
};

// The provider, with settings in the host's real service manager.
struct ProxyFixture : vesp::LogicTest {
    ProxyFixture() {
        environment->Set(u"ProductType", u"vesp");
        Put<IBl>(bl);
        Put<IPasswordCrypt>(tuva::Make<FakePasswordCrypt>());
        Put<tuva::IDataProtector>(protector);
        Put<tuva::IServiceManager>(services);
        Put<tuva::IMetaInfoProvider>(
            tuva::Make<host::MetaInfoProvider>(std::vector{&tuva::DescriptorOf<ProxySettings>()}));
        PutEvents<tuva::ISessionChangeEvent>();
        PutEvents<network_state_provider::INetworkStateEvents>();
        host::DefineSettingsObject(
            *locator, *services,
            {kProxySettingsService, kProxySettingsProviderClass, tuva::any_struct_t(ProxySettings())},
            &IProxySettingsInput::SetProxySettings, &IProxySettingsAccess::OnProxySettingsChanged);
        Register(kProxySettingsProvider);
    }
    ~ProxyFixture() override { Stop(); }

    void Set(const ProxySettings& settings) {
        tuva::Check(services->SetServiceSettings(kProxySettingsService, tuva::any_struct_t(settings)));
        Settle();
    }
    ProxySettings Saved() {
        ProxySettings settings;
        tuva::Check(tuva::GetServiceSettings(*locator, kProxySettingsService, settings));
        return settings;
    }

    ProxyServer Server(std::u16string_view host, std::u16string_view user = {},
                       std::u16string_view password = {}) {
        return {tuva::string16_t(host),
                8080,
                {.encryptedUserName = Protect(*protector, user),
                 .encryptedPassword = Protect(*protector, password)}};
    }
    // "user:password@host:port"
    static std::string Describe(const ProxyServer& server) {
        const auto protector = tuva::Make<host::DataProtector>();
        tuva::string16_t text(Unprotect(*protector, server.proxyAuth.encryptedUserName).view());
        text.append(u":").append(Unprotect(*protector, server.proxyAuth.encryptedPassword).view());
        return std::string(
            tuva::text::Utf16ToUtf8(text + u'@' + server.address + u':' + tuva::ToString16(server.port)));
    }

    const InterfacePtr<FakeBl> bl = tuva::Make<FakeBl>();
    const InterfacePtr<host::DataProtector> protector = tuva::Make<host::DataProtector>();
    host::PersistentStorages storages{u"C:\\Settings", tracer};
    const InterfacePtr<host::ServiceManager> services = [this] {
        InterfacePtr<tuva::IPersistentStorage> storage;
        tuva::Check(storages.Open(tuva::ClassId{1}, storage));
        return tuva::Make<host::ServiceManager>(storage, tuva::Get<tuva::ISerializerFactory>(*locator));
    }();
};

}  // namespace bl::network
