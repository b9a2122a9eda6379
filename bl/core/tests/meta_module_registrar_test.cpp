/*
 * Checks how a registrar loads a library, asks its exported function for factories and registers
 * the resulting objects and providers. Destroying the registrar takes the registrations back and
 * unloads the library, unless they were made for the whole process. The library is simulated, with
 * GetFactory as its export, and the tests look at the outcome through the type registry and the
 * loaded modules.
 */
#include "bl/core/meta_module_registrar.h"

#include <gtest/gtest.h>

#include "host/framework/meta_info.h"
#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/modules.h"

namespace product_platform {
namespace {

using namespace tuva;
using Lifetime = MetaModuleRegistrar::Lifetime;

constexpr ClassId kObject{1}, kProvider{2}, kUnknown{3};
constexpr char16_t kLibrary[] = u"C:\\Partner\\meta.dll";

struct Remote {
    std::uint32_t number = 0;
    TUVA_RECORD(Remote, 0x44444444, number)
};

class Object final : public Implements<IGlobalObject> {};

class ObjectFactory final : public Implements<IObjectFactory> {
public:
    explicit ObjectFactory(ClassId clsid) : clsid_(clsid) {}
    result_t CreateInstance(IServiceLocator*, InterfaceId iid, void** out) override {
        // The temporary pointer drops its reference at the end of the statement; the object lives
        // on through the one taken by QueryInterface.
        if (clsid_ == kObject) return Make<Object>()->QueryInterface(iid, out);
        return Make<host::MetaInfoProvider>(std::vector{&DescriptorOf<Remote>()})->QueryInterface(iid, out);
    }

private:
    const ClassId clsid_;
};

// Refuses kUnknown before touching `factory`; otherwise Detach hands the reference over to the
// caller.
result_t GetFactory(IServiceLocator*, ClassId clsid, IObjectFactory** factory) {
    if (clsid == kUnknown) return eNotImplemented;
    *factory = Make<ObjectFactory>(clsid).Detach();
    return sOk;
}

struct MetaModuleRegistrarTest : ::testing::Test {
    MetaModuleRegistrarTest() {
        locator->Add(InterfacePtr<ITracer>(tracer));
        locator->Add(InterfacePtr<IMetaInfoProviderRegistry>(types));
        locator->Add(InterfacePtr<IGlobalRegistry>(Make<host::GlobalRegistry>()));
        machine.modules().Add(kLibrary, {{"tuvaGetObjectFactory", &GetFactory}});
    }
    auto Register(std::vector<ClassId> objects, std::vector<ClassId> providers,
                  Lifetime lifetime = Lifetime::Scope) {
        return std::make_unique<MetaModuleRegistrar>(*locator, kLibrary, objects, providers, lifetime);
    }
    bool IsKnown() {
        const SerObjDescriptor* descriptor = nullptr;
        return Succeeded(types->GetMetaInfo(Remote::kSerId, &descriptor));
    }
    // GetModuleHandleW takes no reference, so the check itself doesn't keep the library loaded.
    static bool IsLoaded() { return winapi::GetModuleHandleW(kLibrary) != winapi::HMODULE{}; }

    // Declared first, so it is set up before the other members and torn down after them.
    winapi::Machine machine;
    const InterfacePtr<tuva::testing::RecordingTracer> tracer = Make<tuva::testing::RecordingTracer>(300);
    const InterfacePtr<host::MetaInfoProvider> types = Make<host::MetaInfoProvider>();
    const InterfacePtr<tuva::testing::Locator> locator = Make<tuva::testing::Locator>();
};

TEST_F(MetaModuleRegistrarTest, RegistersObjectsForItsLifetime) {
    auto registrar = Register({kObject}, {kProvider});
    EXPECT_TRUE(IsKnown());
    registrar.reset();
    EXPECT_FALSE(IsKnown());
    EXPECT_FALSE(IsLoaded());
}

TEST_F(MetaModuleRegistrarTest, NeverUnloadsALibraryRegisteredForTheProcess) {
    Register({}, {kProvider}, Lifetime::Process).reset();
    EXPECT_TRUE(IsKnown());
    EXPECT_TRUE(IsLoaded());
}

TEST_F(MetaModuleRegistrarTest, KeepsTheLibraryLoadedWhenUnregisteringFails) {
    auto registrar = Register({}, {kProvider});
    // Without the registry the registrar can't take its provider back. `types` still holds it, so
    // unloading the library would leave a provider whose code is gone. One trace line reports the
    // failure.
    locator->Remove(IMetaInfoProviderRegistry::kIid);
    registrar.reset();
    EXPECT_TRUE(IsLoaded());
    EXPECT_EQ(tracer->lines().size(), 1);
}

TEST_F(MetaModuleRegistrarTest, UndoesRegistrationsAfterAFailure) {
    // Returns an empty text if nothing was thrown, which fails the checks below because it has
    // none of the prefixes.
    const auto failure = [&](auto action) -> string16_t {
        try {
            action();
            return {};
        } catch (const CheckResultFailedException& error) {
            return error.GetDescription();
        }
    };
    EXPECT_TRUE(failure([&] {
                    // kUnknown comes after ids that the factory accepts, so there can be
                    // registrations to undo when it fails.
                    Register({kObject}, {kProvider, kUnknown});
                }).starts_with(u"getObjectFactoryFunc fail. classId: 0x00000003"));
    EXPECT_FALSE(IsKnown());
    machine.modules().RemoveExport(kLibrary, "tuvaGetObjectFactory");
    // Empty lists fail too: the symbol is looked up even if there is nothing to register.
    EXPECT_TRUE(failure([&] { Register({}, {}); }).starts_with(u"Module GetSymbol"));
    EXPECT_FALSE(IsLoaded());
    EXPECT_TRUE(failure([&] {
                    MetaModuleRegistrar(*locator, u"none.dll", {}, {}, Lifetime::Scope);
                }).starts_with(u"Module open failed. Filename: none.dll"));
}

}  // namespace
}  // namespace product_platform
