// Fixture with the older framework and clients of the task manager.
#pragma once

#include <gmock/gmock.h>

#include "bl/core/package.h"
#include "host/framework/service_locator.h"
#include "host/ostrel/ostrel.h"
#include "ostrel/records/profile.h"
#include "ostrel/tm_facade.h"
#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/processes.h"

namespace bl::bridge {
extern const product_platform::Package kPackage;

struct FakeHandler final : tuva::Implements<ost::IOstrelMessageHandler> {
    tuva::result_t HandleMessage(ost::MessageClass, ost::MessageId id, std::int64_t, ost::Blob& parameter,
                                 bool& decided) override {
        heard.push_back(static_cast<std::uint32_t>(id));
        if (answer) parameter = *answer;
        if (action) action();
        decided = decides;
        return result;
    }

    std::vector<std::uint32_t> heard;
    std::optional<ost::Blob> answer;
    std::function<void()> action;
    bool decides = false;
    tuva::result_t result = tuva::sOk;
};

class BridgeTest : public testing::Test {
protected:
    BridgeTest() {
        locator->Add<tuva::ITracer>(tracer);
        framework.AddServices(*locator);
        ost::error_t loaded;
        PluginEntry(&framework.root(), ost::kLoadPlugin, loaded, kPackage.classes);
        factory = kPackage.objects.front().create(*locator);
    }
    ~BridgeTest() override {
        factory.reset();
        locator->Close();
        ost::SetRoot(nullptr);
    }

    // Creates a client with all rights.
    tuva::InterfacePtr<ost::IOstrelTmFacade> Client() {
        tuva::InterfacePtr<ost::IOstrelTmFacade> facade;
        EXPECT_EQ(factory.As<ost::IOstrelTmShellExFacadeFactory>()->CreateTmFacade(facade), tuva::sOk);
        return facade;
    }
    winapi::DWORD StartUi(winapi::DWORD session = 1, std::u16string_view program = kUi) {
        return machine.processes().Add({.path = std::u16string(program), .session = session});
    }
    tuva::result_t Connect(winapi::DWORD process, tuva::InterfacePtr<ost::IOstrelTmFacade>& facade) {
        return factory.As<ost::IOstrelTmUiFacadeFactory>()->CreateTmFacade(process, facade);
    }
    tuva::InterfacePtr<ost::IOstrelTmFacade> Ui() {
        tuva::InterfacePtr<ost::IOstrelTmFacade> facade;
        EXPECT_EQ(Connect(StartUi(), facade), tuva::sOk);
        return facade;
    }

    static ost::Blob ToBlob(const ost::Serializable& record) {
        ost::Blob blob;
        EXPECT_EQ(Serialize(record, blob), ost::sOk);
        return blob;
    }
    template <class T>
    static T FromBlob(const ost::Blob& blob) {
        ost::SerializablePtr record;
        EXPECT_EQ(Deserialize(record, blob), ost::sOk);
        const T* const found = record.As<T>();
        EXPECT_NE(found, nullptr);
        return found ? *found : T();
    }

    static constexpr char16_t kUi[] = u"C:\\Program Files\\Product\\qmxui.exe";

    winapi::Machine machine;
    const tuva::InterfacePtr<tuva::testing::RecordingTracer> tracer =
        tuva::Make<tuva::testing::RecordingTracer>();
    const tuva::InterfacePtr<host::ServiceLocator> locator = tuva::Make<host::ServiceLocator>();
    host::OstrelFramework framework{{.locator = locator.get()}};
    tuva::InterfacePtr<tuva::IObject> factory;
};

}  // namespace bl::bridge
