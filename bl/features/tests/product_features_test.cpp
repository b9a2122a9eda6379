/*
 * Tests the product feature provider through its public interfaces, and the functions that map
 * products and Windows versions to bits. The provider loads its catalogue and collects initial
 * blocks on demand, so a test must prepare the neighbour, the environment and the table before the
 * query that triggers this. Later calls to Block change the state, and the strings recorded by the
 * neighbour show which events and controller calls followed.
 */
#include "bl/core/lifecycle.h"
#include "bl/features/feature_availability.h"
#include "product_features_fixture.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/system.h"

namespace bl::features {
namespace {

using namespace feature_availability;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tuva::sOk;
using enum FeatureState;

struct ProductFeaturesTest : ProductFeaturesFixture {
    ProductFeatures Catalogue() {
        ProductFeatures names;
        EXPECT_EQ(Provider()->GetFeatures(names), sOk);
        return names;
    }
};

// Loaded for vesp, the first two rows enter the catalogue. Each of the others fails on one field:
// product, status or platform.
constexpr FeatureAvailabilityRecord kTable[] = {
    {"everywhere"},
    {.name = "here", .products = product_type::Vesp, .status = 3, .platforms = platform::Windows10},
    {.name = "dov", .products = 0x1},
    {.name = "withdrawn", .status = 2},
    {.name = "newer", .platforms = platform::Windows11},
};

TEST_F(ProductFeaturesTest, OmitsUnavailableFeaturesWithTheirParts) {
    neighbour->available = {"b.x", "a.b.c", "a",   "a.b", "a-b", "a.bc",
                            "b",   "ba",    "c.x", "c",   "a",   "newer.part"};
    // Removing "b" takes "b.x" with it but not "ba"; removing "a.b" takes "a.b.c" but not "a.bc";
    // removing "c.x" leaves its parent "c". "newer.part" goes because the table rules out "newer",
    // and the duplicate "a" is listed once.
    neighbour->unavailable = {"b", "a.b", "c.x"};
    EXPECT_EQ(Get<IProductFeatureProvider2>()->SetFeatureAvailability(kTable), sOk);
    EXPECT_THAT(Catalogue(), ElementsAre("a", "a-b", "a.bc", "ba", "c", "everywhere", "here"));
    bool known = true;
    EXPECT_EQ(Provider()->HasFeature("b", known), sOk);
    EXPECT_FALSE(known);
    // GetFeatures and HasFeature were served by a single load.
    EXPECT_EQ(neighbour->asked, 1);
}

TEST_F(ProductFeaturesTest, StopsAskingSubscribersAfterAFailure) {
    const auto second = tuva::Make<Neighbour>();
    Subscribe<IAskForFeaturesEvent>(second.get());
    neighbour->answer = tuva::eUnexpected;
    // The first subscriber added its five names before it returned the failure, and they are kept.
    EXPECT_EQ(Catalogue().size(), 5);
    EXPECT_EQ(second->asked, 0);
}

TEST_F(ProductFeaturesTest, DoesNotRepeatAFailedLoad) {
    environment->Set(u"ProductType", u"tarq");
    ProductFeatures names;
    EXPECT_EQ(Provider()->GetFeatures(names), tuva::eNotFound);
    environment->Set(u"ProductType", u"vesp");
    // The product type is valid again, yet the catalogue stays empty: the failed load counts as
    // done, and later calls succeed with no features.
    EXPECT_THAT(Catalogue(), IsEmpty());
}

TEST_F(ProductFeaturesTest, KeepsInitialBlocksWhenAskedDuringTheLoad) {
    neighbour->blocks = {{"R", {"a"}}};
    // This query comes from inside the load, when no feature is known yet. It must not use up the
    // one collection of initial blocks, or "R" would be lost.
    neighbour->whenAsked = [&] { EXPECT_EQ(StateOf("a"), Unknown); };
    EXPECT_EQ(StateOf("a"), Blocked);
}

TEST_F(ProductFeaturesTest, ReplacesTheFeaturesBlockedForAReason) {
    // Controllers are told nothing before the first state request, so without this line
    // Controlled() would be empty after the first Block.
    EXPECT_EQ(StateOf("a"), Enabled);
    // Blocking "a" also blocks its parts "a.b" and "a.b.c". "unknown" isn't in the catalogue and
    // is ignored without an error.
    Block("R", {"a", "unknown"});
    EXPECT_EQ(Heard(), "a-R a.b-R a.b.c-R |");
    EXPECT_EQ(Controlled(), "a- a.b- a.b.c- ");
    // "R" now covers "a.b" instead of "a", so only "a" is freed; "a.b" and "a.b.c" stay blocked
    // for the same reason and aren't announced.
    Block("R", {"a.b"});
    // Setting the same features again raises no event.
    Block("R", {"a.b"});
    Block("S", {"a.b.c"});
    EXPECT_EQ(Heard(), "a+ |a.b.c-RS |");
    // A second reason makes the provider call the controller for "a.b.c" again, although it was
    // already blocked. Losing one of two reasons, as further down, doesn't.
    EXPECT_EQ(Controlled(), "a+ a.b.c- ");

    tuva::vector_t<FeatureStatus> statuses;
    EXPECT_EQ(Provider()->GetFeatureStatuses({"ab", "a.b.c", "x"}, statuses), sOk);
    // Results follow the order of the requested names, and an unknown name yields Unknown instead
    // of an error.
    EXPECT_THAT(statuses,
                ElementsAre(FieldsAre(Enabled, IsEmpty()), FieldsAre(Blocked, ElementsAre("R", "S")),
                            FieldsAre(Unknown, IsEmpty())));
    // The element already present shows that states are appended, not replaced.
    tuva::vector_t<FeatureState> states{Blocked};
    EXPECT_EQ(Provider()->GetFeatureStates({"a", "x"}, states), sOk);
    EXPECT_THAT(states, ElementsAre(Blocked, Enabled, Unknown));
    Fire(&ITracesEnabledEvent::OnTracesEnabled);
    EXPECT_THAT(Traces(), HasSubstr("Feature [a.b.c] block reasons: R, S, \n"));

    Block("R", {});
    EXPECT_EQ(Heard(), "a.b+ a.b.c-S |");
    EXPECT_EQ(Controlled(), "a.b+ ");
    Block("S", {});
    EXPECT_EQ(Controlled(), "a.b.c+ ");
}

TEST_F(ProductFeaturesTest, CollectsInitialBlocksWhenAStateIsFirstRequested) {
    neighbour->blocks = {{"R", {"a", "unknown"}}, {"S", {"a.b"}}};
    Block("S", {"ab"});
    bool blocked = true;
    // Asking for a block reason doesn't collect the initial blocks, so "R" isn't in force yet.
    EXPECT_EQ(Provider()->HasBlockReason("a", "R", blocked), sOk);
    EXPECT_FALSE(blocked);
    EXPECT_EQ(Provider()->HasBlockReason("unknown", "R", blocked), tuva::eNotFound);
    EXPECT_EQ(Heard() + Controlled(), "ab-S |");

    FeatureStatus status;
    // The first state request collects the initial blocks.
    EXPECT_EQ(Provider()->GetFeatureStatus("a", status), sOk);
    EXPECT_THAT(status, FieldsAre(Blocked, ElementsAre("R")));
    EXPECT_EQ(StateOf("a.b"), Enabled);  // parts aren't blocked, and "S" was already set
    // Initial blocks raise no status event. Controllers do hear of them, and of "ab", which was
    // blocked before the first state request.
    EXPECT_EQ(Heard() + Controlled(), "a- ab- ");
}

TEST_F(ProductFeaturesTest, AnnouncesAllChangesWhenAControllerUnblocksOrThrows) {
    // Called only for its effect: it makes the provider start telling controllers about blocks.
    StateOf("a");
    neighbour->whenBlocked = [&] { Block("R", {}); };
    Block("R", {"ab"});
    // The unblocking from inside the controller call joins the outer change, so both arrive in
    // order in one event.
    EXPECT_EQ(Heard(), "ab-R ab+ |");
    neighbour->whenBlocked = [] { throw std::runtime_error("broken"); };
    Block("R", {"a.b"});
    // The exception stops neither the announcement of both features nor the success of Block.
    EXPECT_EQ(Heard(), "a.b-R a.b.c-R |");
}

TEST_F(ProductFeaturesTest, FindsFeaturesOfOtherProductsInTheTable) {
    EXPECT_EQ(Get<IProductFeatureProvider2>()->SetFeatureAvailability(kTable), sOk);
    // "newer" has no product limit, so its platform rules it out. "a" is offered by the neighbour
    // but isn't in the table, hence eNotFound. Asking about the running product itself isn't
    // implemented.
    const struct {
        const char *name, *product;
        tuva::result_t result;
        bool available = false;
    } cases[] = {{"dov", "dov", sOk, true},
                 {"dov", "hux", sOk},
                 {"newer", "dov", sOk},
                 {"a", "dov", tuva::eNotFound},
                 {"dov", "none", tuva::eNotFound},
                 {"here", "vesp", tuva::eNotImplemented}};
    for (const auto& test : cases) {
        // Starts as the opposite of the expected answer where the call succeeds, so an unwritten
        // output fails the test; where the call fails, it must stay false.
        bool available = test.result == sOk && !test.available;
        EXPECT_EQ(Provider()->IsFeatureAvailable(test.name, test.product, available), test.result);
        EXPECT_EQ(available, test.available) << test.name << " in " << test.product;
    }
    // The table alone gives these answers, without loading the catalogue.
    EXPECT_EQ(neighbour->asked, 0);
}

TEST(FeatureAvailability, MapsProductsToBits) {
    // Indexed by product ID, with 0 for IDs that must throw. The bits don't simply follow the IDs:
    // 7 gives 0x100 and 8 gives 0x40.
    const std::uint32_t bits[] = {0,    0x1, 0x2,  0x4, 0x8, 0x10,  0x20,  0x100,
                                  0x40, 0,   0x80, 0,   0,   0x400, 0x200, 0x800};
    for (std::uint32_t id = 0; id < std::size(bits); ++id) {
        if (bits[id] == 0) {
            EXPECT_THROW(GetProductBit(ProductId{id}), tuva::CheckResultFailedException) << id;
        } else {
            EXPECT_EQ(GetProductBit(ProductId{id}), bits[id]) << id;
        }
    }
}

TEST(FeatureAvailability, MapsWindowsVersionsToBits) {
    enum Kind { Workstation, Server, ServerAsClient };
    // Neighbouring builds pin the limits: for version 10.0, a workstation changes from 0x10 to
    // 0x20 at build 22000, and a server from 0x1000 to 0x2000 at 17763.
    const struct {
        std::uint32_t major, minor, build;
        Kind kind;
        std::uint32_t bit;
    } cases[] = {
        {5, 0, 2195, Workstation, 0},
        {5, 1, 2600, Workstation, 0x1},
        {5, 2, 3790, Server, 0x1},
        {6, 0, 6002, Server, 0x2},
        {6, 1, 7601, Workstation, 0x4},
        {6, 1, 7601, Server, 0x400},
        {6, 2, 9200, Server, 0x8},
        {6, 3, 9600, Workstation, 0x8},
        {6, 3, 9600, Server, 0x800},
        {10, 0, 21999, Workstation, 0x10},
        {10, 0, 22000, Workstation, 0x20},
        {10, 0, 17762, Server, 0x1000},
        {10, 0, 17763, Server, 0x2000},
        {10, 0, 20348, Server, 0x4000},
        {10, 0, 17763, ServerAsClient, 0x10},
    };
    for (const auto& test : cases) {
        winapi::Machine machine;
        machine.facts().SetVersion(test.major, test.minor, test.build);
        // ServerAsClient has a server's product type but "Client" as its installation type; build
        // 17763 then gives 0x10 instead of 0x2000.
        if (test.kind != Workstation) machine.facts()->version.wProductType = 3;
        machine.registry().SetText(u"HKLM\\Software\\Microsoft\\Windows NT\\CurrentVersion",
                                   u"InstallationType", test.kind == Server ? u"Server" : u"Client");
        EXPECT_EQ(GetWindowsVersionBit(), test.bit) << test.build;
    }
}

}  // namespace
}  // namespace bl::features
