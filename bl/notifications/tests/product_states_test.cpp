/*
 * Tests the way from a change of the product's states to a balloon, and the event for settings
 * changed in the user interface. States are changed under a guard; when it ends, subscribers get
 * the complete new set and newly raised states are reported as balloons. The Product fake
 * subscribes to the changes and supplies the conversion from states to notification ids, while the
 * balloons go through the real queue of the base fixture. The settings test at the end stands
 * apart and uses neither.
 */
#include "bl/notifications/product_states.h"

#include "balloons_fixture.h"
#include "bl/notifications/settings_by_ui.h"
#include "bl/notifications/state_converter.h"

namespace bl::product {
extern const product_platform::LogicRegistryRecord kProductSyncData;
}

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kNotificationReporter, kProductStates,
    kSettingsChangedByUiDispatcher;

namespace balloon_tests {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct ProductStatesTest : BalloonsFixture {
    // C is missing on purpose: raising it is announced as a change but yields no balloon.
    static constexpr StateNotification kTable[] = {{"A", 1}, {"B", 2}};

    struct Product final : tuva::Implements<IStateToNotificationConverter, IProductStateChangedEvent> {
        explicit Product(const LogicContext& context) : converter(context, kTable) {}
        std::uint32_t Convert(std::string_view state) override { return converter.Convert(state); }
        result_t OnProductStateChanged(const ProductStateChange& change) override {
            // Writes down the whole set after the change, not just the difference: raising C while
            // B and A are set gives "BAC;".
            for (const auto& state : change.now) told += state;
            return told += ";", tuva::sOk;
        }
        const StateToNotificationConverter converter;
        std::string told;
    };

    ProductStatesTest() {
        for (const auto* logic : {&kNotificationReporter, &kProductStates, &product::kProductSyncData})
            Register(*logic);
        Put<IStateToNotificationConverter>(product);
        Subscribe<IProductStateChangedEvent>(product.get());
        Connect(kFirst);
    }

    const tuva::InterfacePtr<Product> product = tuva::Make<Product>(*context);
};

TEST_F(ProductStatesTest, AnnouncesAllChangesOfAGuardTogether) {
    const struct {
        std::string_view changes;  // uppercase raises the state, lowercase clears it
        const char* told;
        Ids reported;
    } steps[] = {
        {"Aa", "", {}}, {"BA", "BA;", {1, 2}}, {"Ac", "", {}}, {"C", "BAC;", {}}, {"b", "AC;", {}},
    };
    // The states carry over from step to step. "Aa" cancels itself out, and "Ac" sets what is set
    // and clears what is clear, so neither is announced. "b" is announced, but a state that
    // disappears yields no balloon.
    for (const auto& [changes, told, reported] : steps) {
        SCOPED_TRACE(changes);
        {
            const ProductStateLock outer(*Get<IProductSyncData>());
            const ProductStateWriterGuard states(*Get<IProductStateWriter>());
            for (const char change : changes) {
                const std::string name(1, static_cast<char>(std::toupper(change)));
                // For 'a' the name is "A", which differs from the character, so the state is
                // cleared; for 'A' they match and it is set. The guard shows each change at once,
                // although subscribers hear of it only later.
                EXPECT_EQ(name[0] == change ? states->Set(name, 0x1001) : states->Clear(name), tuva::sOk);
                EXPECT_EQ(states->IsSet(name), name[0] == change);
            }
            // The rejected state must not show up in what is announced afterwards.
            EXPECT_EQ(states->Set("D", 2), tuva::eInvalidArgument);
            EXPECT_EQ(product->told, "");
        }
        // Read without settling: subscribers are called on this thread before the block above is
        // left. Only the balloons need the Settle inside Shown.
        EXPECT_EQ(std::exchange(product->told, {}), told);
        EXPECT_EQ(Shown(), reported);
    }
    EXPECT_THAT(Traces(), testing::AllOf(HasSubstr("C appeared"), HasSubstr("B disappeared")));
    for (const auto& [name, raised] : {std::pair("A", true), {"B", false}}) {
        // Starts as the opposite of the expected value, so a call that doesn't set it fails the
        // test. After the last step A is raised and B cleared.
        bool set = !raised;
        EXPECT_EQ(Get<IProductStateProvider>()->IsStateSet(name, set), tuva::sOk);
        EXPECT_EQ(set, raised);
    }
}

TEST_F(ProductStatesTest, PopsUpBalloonsOnlyForNewStates) {
    const auto reporter = Get<INotificationReporter>();
    reporter->Report("A");
    reporter->ReportOld("B");
    reporter->ReportMissed("A");
    // PopNow doesn't wait by itself. The two reports of A both arrive, so they aren't merged, and
    // the order of the calls is kept.
    Settle();
    const auto is = [](const char* tag, BalloonDisplayMode mode) {
        return testing::Truly([=](const Balloon& balloon) {
            return balloon.toast.tag == tag && balloon.toast.displayMode == mode && balloon.displayType == 1;
        });
    };
    using enum BalloonDisplayMode;
    EXPECT_THAT(PopNow(kFirst), ElementsAre(is("A", Show), is("B", Ghost), is("A", Ghost)));
}

struct SettingsByUiTest : vesp::LogicTest {
    struct Listener final : tuva::Implements<ISettingsChangedByUIAsyncEvent> {
        result_t OnSettingsChangedByUIAsync(std::string_view profile, const ost::cCfg& before,
                                            const ost::cCfg& now) override {
            return told.emplace_back(profile, before.enabled, now.enabled, now.level, bool(now.settings)),
                   tuva::sOk;
        }
        std::vector<std::tuple<std::string, std::uint32_t, std::uint32_t, std::uint32_t, bool>> told;
    };
};

TEST_F(SettingsByUiTest, FiresTheEventLaterWithBothConfigurations) {
    Register(kSettingsChangedByUiDispatcher);
    const auto listener = tuva::Make<Listener>();
    Subscribe<ISettingsChangedByUIAsyncEvent>(listener.get());
    const auto emulator = Get<ISettingsChangedByUiEmulator>();
    {
        const std::string name = "Updater";
        ost::cCfg enabled;
        enabled.enabled = 1;
        // The name and both configurations are gone before Settle runs the event, so the
        // dispatcher has to work on copies. A complete new configuration keeps its own level, 1,
        // and the 7 isn't used.
        EXPECT_EQ(emulator->OnSettingsChangedByUi(name.c_str(), enabled, ost::cCfgEx(), 7), tuva::sOk);
        // Given only task settings, the event combines them with the earlier configuration: still
        // enabled, with level 7 and settings present.
        EXPECT_EQ(emulator->OnSettingsChangedByUi(name.c_str(), enabled, ost::TaskSettings(), 7), tuva::sOk);
        // Task settings can't serve as the earlier configuration. The call fails and fires
        // nothing, which is why only two events are expected.
        EXPECT_TRUE(Failed(emulator->OnSettingsChangedByUi(name.c_str(), ost::TaskSettings(), enabled, 7)));
    }
    Settle();
    EXPECT_THAT(listener->told, ElementsAre(testing::FieldsAre("Updater", 1, 0, 1, false),
                                            testing::FieldsAre("Updater", 1, 1, 7, true)));
}

}  // namespace
}  // namespace balloon_tests
}  // namespace bl::notifications
