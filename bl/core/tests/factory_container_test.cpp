/*
 * Checks how the factory container registers, creates, shares and shuts down logics. The tests
 * build small logics from one template, register their records through the fixture and then ask
 * for interfaces, either from the container or from the host's locator. Hooks run in the
 * constructors let a test make one logic depend on another. Hooks and shutdown counters are
 * static, so they outlive a test, and the tests that set a hook clear it again.
 */
#include "bl/core/factory_container.h"

#include "testing/logic_test.h"

namespace product_platform {
namespace {

using tuva::ClassId;
using tuva::InterfaceId;

// The id follows from N: INumbered<9> has 0x5009. Class ids use 0xA000 in the same way, so 0xA003
// below names the logic that returns 3.
template <int N>
struct INumbered : tuva::IObject {
    static constexpr InterfaceId kIid{0x5000 + N};
    virtual int Number() = 0;
};

// The interfaces of logic N return N. Its constructor runs `onConstruct`.
template <int N, class... Entries>
class Numbered final : public Logic<Numbered<N, Entries...>, Entries...> {
public:
    static constexpr ClassId kClassId{0xA000 + N};
    static constexpr char kName[] = "Numbered";
    static inline std::function<void(const LogicContext&)> onConstruct;
    static inline std::atomic<int> shutdowns = 0;

    explicit Numbered(LogicBase::Context context) : Numbered::Logic(std::move(context)) {
        // Runs before the object is complete. An exception from the hook ends the construction, so
        // no logic comes into being.
        if (onConstruct) onConstruct(this->context());
    }
    int Number() override { return N; }
    void Shutdown() override { ++shutdowns; }
};

template <class L>
const LogicRegistryRecord& RecordOf() {
    // Static, so the returned reference stays valid after the call and is the same for each call
    // with the same L.
    static constexpr LogicRegistryRecord record = LogicRegistryRecord::Of<L>();
    return record;
}

template <int N>
void Need(const LogicContext& context) {
    tuva::InterfacePtr<INumbered<N>> needed;
    // Only the lookup matters: the pointer is released on return, and a failure leaves by
    // exception through the constructor that ran the hook.
    context.container->GetRequiredInterface(INumbered<N>::kIid, needed.PutVoid());
}

struct FactoryContainerTest : vesp::LogicTest {};

TEST_F(FactoryContainerTest, RejectsDuplicateRegistrations) {
    Register(RecordOf<Numbered<1, Serves<INumbered<1>>>>());
    // The first repeats class id 0xA001 with a new interface, the second repeats interface 0x5001
    // with a new class id. Either repetition is enough for a refusal.
    EXPECT_THROW(Register(RecordOf<Numbered<1, Serves<INumbered<2>>>>()), tuva::CheckFailedException);
    EXPECT_THROW(Register(RecordOf<Numbered<2, Serves<INumbered<1>>>>()), tuva::CheckFailedException);
}

TEST_F(FactoryContainerTest, RequiresAClassIdForInterfacesPublishedTwice) {
    Register(RecordOf<Numbered<2, Publishes<INumbered<9>>>>());
    EXPECT_EQ(tuva::Get<INumbered<9>>(*locator)->Number(), 2);
    Register(RecordOf<Numbered<3, Publishes<INumbered<9>>>>());
    EXPECT_EQ(tuva::TryGet<INumbered<9>>(*locator), nullptr);
    EXPECT_EQ(tuva::Get<INumbered<9>>(*locator, 0xA003)->Number(), 3);
}

TEST_F(FactoryContainerTest, ThrowsWhenConstructorsRequireEachOther) {
    using First = Numbered<1, Serves<INumbered<1>>>;
    using Second = Numbered<2, Serves<INumbered<2>>>;
    Register(RecordOf<First>());
    Register(RecordOf<Second>());
    First::onConstruct = &Need<2>;
    // Closes the circle: creating First asks for interface 2, which creates Second, which asks for
    // interface 1 while First is still under construction.
    Second::onConstruct = &Need<1>;
    EXPECT_THROW(Get<INumbered<1>>(), tuva::CheckFailedException);
    Second::onConstruct = nullptr;  // failures aren't remembered
    EXPECT_EQ(Get<INumbered<1>>()->Number(), 1);
    First::onConstruct = nullptr;
}

TEST_F(FactoryContainerTest, SharesLogicsManagedByTheHost) {
    const LogicRegistryRecord& record = RecordOf<Numbered<4, ManagedByHost, Serves<INumbered<4>>>>();
    Register(record);
    const auto mine = Get<INumbered<4>>();
    EXPECT_EQ(mine, tuva::Get<INumbered<4>>(*locator, Code(record.clsid)));
    EXPECT_TRUE(container().IsServiceManagerLogic(record.clsid));
}

TEST_F(FactoryContainerTest, FailsUntilTheHostHasInitializedTheLogic) {
    const LogicRegistryRecord& record = RecordOf<Numbered<4, ManagedByHost, Serves<INumbered<4>>>>();
    Register(record);
    int calls = 0;
    // Fails calls 1 and 2 and accepts call 3. The fourth Get finds an initialized logic, so the
    // count stays at 3.
    locator->SetInitializer(record.clsid,
                            [&](tuva::IObject&) { return ++calls < 3 ? tuva::eOutOfMemory : tuva::sOk; });
    EXPECT_THROW(Get<INumbered<4>>(), tuva::GetInterfaceException);
    EXPECT_THROW(Get<INumbered<4>>(), tuva::GetInterfaceException);
    EXPECT_EQ(Get<INumbered<4>>()->Number(), 4);
    Get<INumbered<4>>();
    EXPECT_EQ(calls, 3);
}

TEST_F(FactoryContainerTest, CustomizesEachLogicOnce) {
    const LogicRegistryRecord& record = RecordOf<Numbered<1, Serves<INumbered<1>>>>();
    Register(record);
    int customized = 0;
    const auto customize = [&](tuva::IObject*) { ++customized; };
    container().SetCustomizer(record.clsid, customize, InterfaceId{0x77});
    // The logic has no interface 0x77, so Get fails without running the customizer, and the final
    // count is 1 although Get is called three times.
    EXPECT_THROW(Get<INumbered<1>>(), tuva::CheckResultFailedException);
    container().SetCustomizer(record.clsid, customize);
    Get<INumbered<1>>();
    Get<INumbered<1>>();
    EXPECT_EQ(customized, 1);
}

struct IBellEvent : tuva::IObject {
    static constexpr InterfaceId kIid{0x5F00};
};

TEST_F(FactoryContainerTest, CreatesSubscribersOnlyWhenAnEventIsFired) {
    using Listener = Numbered<7, Serves<INumbered<7>>, CreatedBy<IBellEvent>>;
    Register(RecordOf<Listener>());
    Listener::onConstruct = &Need<8>;
    tuva::InterfacePtr<tuva::IObject> hub;
    // Succeeds although the hook would throw, so this request hasn't constructed the listener. The
    // next one does, and fails because nothing provides interface 8.
    EXPECT_EQ(locator->GetInterface(InterfaceId{0x5F00 ^ 0x7C33C70A}, 0, hub.PutVoid()), tuva::sOk);
    EXPECT_EQ(locator->GetInterface(InterfaceId{0x5F00 ^ 0x9BE8FE34}, 0, hub.PutVoid()),
              tuva::eClassNotFound);
    Listener::onConstruct = nullptr;
    EXPECT_EQ(locator->GetInterface(InterfaceId{0x5F00 ^ 0x9BE8FE34}, 0, hub.PutVoid()), tuva::sOk);
    EXPECT_EQ(container().CountLogics(), 1);
    container().StartShutdown(true);
}

TEST_F(FactoryContainerTest, ReleasesLongLivingLogicsLast) {
    using Plain = Numbered<5, Serves<INumbered<5>>>;
    Register(RecordOf<Plain>());
    Register(RecordOf<Numbered<6, Publishes<INumbered<6>>, Requires<INumbered<7>>>>());
    Get<INumbered<5>>();
    Get<INumbered<6>>();
    Plain::shutdowns = 0;
    container().StartShutdown(true);  // continues although interface 7 is missing
    EXPECT_EQ(Plain::shutdowns, 1);
    EXPECT_EQ(container().CountLogics(), 1);
    // The logic that publishes interface 6 still answers after the shutdown has started, while
    // creating the plain one is refused.
    EXPECT_EQ(Get<INumbered<6>>()->Number(), 6);
    tuva::InterfacePtr<INumbered<5>> gone;
    EXPECT_EQ(container().CreateInstance(nullptr, Plain::kClassId, INumbered<5>::kIid, gone.PutVoid()),
              tuva::eInvalidState);
}

}  // namespace
}  // namespace product_platform
