#include "bl/portal/status.h"

#include "bl/ipm/ipm_service.h"
#include "portal_fixture.h"

namespace bl::portal {
namespace {

using namespace ::ipm;
using enum PortalStatus;

// Contains the same content `count` times.
struct Contents final : tuva::Implements<IContentArray, IContent> {
    Contents(std::uint32_t count, tuva::any_struct_t value) : count(count), value(std::move(value)) {}

    result_t GetItem(std::uint32_t, InterfacePtr<IContent>& item) override {
        return item = InterfacePtr<IContent>(this), tuva::sOk;
    }
    result_t GetCount(std::uint32_t& out) override { return out = count, tuva::sOk; }
    result_t GetContent(tuva::any_struct_t& out) override { return out = value, tuva::sOk; }
    MOCK_METHOD(bool, HasContents, (), (override));
    MOCK_METHOD(result_t, GetId, (tuva::Guid&), (override));
    MOCK_METHOD(result_t, GetSerId, (tuva::SerId&), (override));
    MOCK_METHOD(result_t, GetReadState, (std::uint32_t&), (override));
    MOCK_METHOD(result_t, GetContentCacheFolder, (tuva::string16_t&), (override));
    MOCK_METHOD(std::uint32_t, IsNotDefaultContent, (), (override));

    const std::uint32_t count;
    const tuva::any_struct_t value;
};

InterfacePtr<IContentArray> Offering(bool enabled, std::uint32_t count = 1) {
    return Make<Contents>(count, tuva::any_struct_t(PortalAvailabilityContent{.isTolkEnabled = enabled}));
}

struct Messages final : tuva::Implements<IIpmService> {
    using Locale = const tuva::LocalePair*;
    using Request = InterfacePtr<ICancellableRequest>*;

    result_t GetCustomizableContent(tuva::SerId type, Locale, InterfacePtr<IContentArray>& out) override {
        return type == tuva::SerId{0x895F5115} && contents ? out = contents, tuva::sOk : tuva::sFalse;
    }
    result_t SubscribeToContentUpdates(tuva::SerId type, Locale, IContentUpdatesEvents* added) override {
        return type == tuva::SerId{0x895F5115} ? sink = InterfacePtr(added), tuva::sOk : tuva::eNotFound;
    }
    result_t UnsubscribeFromContentUpdates(IContentUpdatesEvents*) override {
        return sink.reset(), tuva::sOk;
    }
    MOCK_METHOD(result_t, GetCustomizableContentAsync, (tuva::SerId, Locale, IContentAsyncCallback*, Request),
                (override));
    MOCK_METHOD(result_t, GetUpdatedCustomizableContentAsync,
                (tuva::SerId, Locale, IContentAsyncCallback*, Request), (override));

    InterfacePtr<IContentArray> contents;
    InterfacePtr<IContentUpdatesEvents> sink;
};

struct Heard final : tuva::Implements<ITolkStatusEvents> {
    result_t OnTolkStatusChanged(PortalStatus status) override { return all.push_back(status), tuva::sOk; }
    std::vector<PortalStatus> all;
};

struct StatusTest : PortalTest {
    StatusTest() {
        Register(kTolkStatus);
        Subscribe<ITolkStatusEvents>(heard.get());
    }

    PortalStatus Status() {
        PortalStatus status{};
        EXPECT_EQ(Get<ITolkStatus>()->GetTolkStatus(status), tuva::sOk);
        return status;
    }

    const InterfacePtr<Heard> heard = Make<Heard>();
    const InterfacePtr<Messages> messages = Make<Messages>();
};

TEST_F(StatusTest, FollowsTheClientAndRemembersTheStatus) {
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    for (const std::uint32_t status : {1, 3, 4, 2, 4}) Become(ConnectionStatus{status});
    EXPECT_THAT(heard->all, ElementsAre(Connected, NotOffered, Connected));
    EXPECT_EQ(Stored<std::uint32_t>("TolkStatus", "TolkStatus"), 2);

    Restart();
    client->status = ConnectionStatus::Unregistered;
    EXPECT_EQ(Status(), Connected);
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    EXPECT_EQ(Status(), NotOffered);
}

TEST_F(StatusTest, OffersThePortalWhenASingleContentEnablesIt) {
    Put<IIpmService>(messages);
    messages->contents = Offering(true);
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    Become(ConnectionStatus::Connected);
    Become(ConnectionStatus::Unregistered);
    EXPECT_THAT(heard->all, ElementsAre(Offered, Connected, Offered));

    const auto update = [&](const InterfacePtr<IContentArray>& contents) {
        return messages->sink->OnContentUpdated(PortalAvailabilityContent::kSerId, contents.get());
    };
    for (const auto& off : {Offering(false), Offering(true, 0), Offering(true, 2), {}}) {
        EXPECT_EQ(update(off), tuva::sOk);
        EXPECT_EQ(Status(), NotOffered);
        EXPECT_EQ(update(Offering(true)), tuva::sOk);
    }

    messages->contents = Make<Contents>(1, tuva::any_struct_t(AppConfigSettings()));
    EXPECT_EQ(update(messages->contents), tuva::eUnexpected);
    client->readResult = tuva::eNotReady;
    EXPECT_EQ(update(Offering(false)), tuva::eNotReady);
    EXPECT_EQ(Status(), Offered);
    Become(ConnectionStatus::Registering);
    EXPECT_EQ(Status(), NotOffered);

    Stop();
    EXPECT_EQ(messages->sink, nullptr);
}

}  // namespace
}  // namespace bl::portal
