// Fixture with logics of the content service and a fake engine.
#pragma once

#include "bl/agreements/acceptance_events.h"
#include "bl/core/lifecycle.h"
#include "bl/ipm/containers.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/statistics/error_info_sender.h"
#include "bl/statistics/ipm_statistics.h"
#include "host/framework/localizer.h"
#include "internals.h"
#include "testing/schedule_test.h"
#include "tuva/text.h"

namespace bl::ipm {

using namespace product_platform;
using namespace ::ipm;
using licensing::agreements::IAcceptanceFactChangedEvent;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::SerId;
using tuva::sOk;

// These records are defined with their logics in other files. Declaring them here lets the fixture
// register them without headers for those classes.
extern const LogicRegistryRecord kContentProvider, kContentUpdatesEventsHandler, kIpmComponentLoader,
    kIpmServerRequestController, kIpmService;

inline constexpr SerId kNews = NewsItem::kSerId;

// A content item with fixed answers around whatever record a test supplies.
struct EngineItem final : tuva::Implements<ipm_pdk::IContent, ipm_pdk::IContentState> {
    // The auto parameter makes this a template, so different record types can be wrapped. In
    // content(content), the outer name is the member and the inner one the parameter.
    explicit EngineItem(const auto& content, std::u16string_view folder = u"cache")
        : content(content), folder(folder) {}
    // Items share one ID, so tests have to tell them apart by their content.
    result_t GetId(tuva::Guid& id) override { return id = {0xAB, 1, 2, 3, 4}, sOk; }
    result_t GetReadState(std::uint32_t& state) override { return state = 1, sOk; }
    result_t GetContent(tuva::any_struct_t& out) override { return out = content, sOk; }
    result_t Reserved() override { return tuva::eNotImplemented; }
    result_t GetContentCacheFolder(tuva::string16_t& out) override { return out = folder, sOk; }
    result_t GetState(ipm_pdk::ContentState& state) override {
        return state = ipm_pdk::ContentState::Downloaded, sOk;
    }
    const tuva::any_struct_t content;
    const tuva::string16_t folder;
};

// Wraps the whole list in one container and returns it as a single engine item, not one per news
// item.
inline InterfacePtr<ipm_pdk::IContent> News(tuva::vector_t<NewsItem> items) {
    return tuva::Make<EngineItem>(NewsContainer{.items = std::move(items)});
}

// Returns the content IDs as "a b ", or "none" for null.
inline std::string IdsOf(IContentArray* contents) {
    if (!contents) return "none";
    std::string ids;
    InterfacePtr<IContent> item;
    // Needs no count: the loop ends at the first index that GetItem refuses. An array without
    // items gives an empty string, unlike null.
    for (std::uint32_t index = 0; Succeeded(contents->GetItem(index, item)); ++index) {
        tuva::any_struct_t content;
        tuva::Check(item->GetContent(content));
        // Reads the start of the record as a string, which works only for records whose first
        // field is a string8_t, such as contentId.
        ids += std::string(*static_cast<tuva::string8_t*>(content.get())) + " ";
    }
    return ids;
}

// Collects lines under a lock, so that the logics may add them from other threads while a test
// reads.
class Log {
public:
    void Add(std::string line) {
        std::scoped_lock lock(mutex_);
        lines_.push_back(std::move(line));
    }
    std::vector<std::string> Take() {
        std::scoped_lock lock(mutex_);
        // Returns the lines and empties the log in one step under the lock, so a line is returned
        // once and none is lost in between.
        return std::exchange(lines_, {});
    }

private:
    std::mutex mutex_;
    std::vector<std::string> lines_;
};

// Both kinds of callback write to the same log, so a test sees them in the order in which they
// came.
struct Listener final : tuva::Implements<IContentUpdatesEvents, IContentAsyncCallback>, Log {
    result_t OnContentUpdated(SerId type, IContentArray* contents) override {
        EXPECT_EQ(type, NewsContainer::kSerId);
        return Add(IdsOf(contents)), sOk;
    }
    result_t OnContentReady(IContentArray* contents) override { return Add(IdsOf(contents)), sOk; }
    result_t OnContentIsNotAvailable(IpmContentUpdateStatus status) override {
        return Add("status " + std::to_string(InTrace(status))), sOk;
    }
};

// Stands in for the engine. Updates don't finish by themselves: UpdateContent keeps the callback,
// and the test ends the update with Complete.
struct FakeEngine final : tuva::Implements<ipm_pdk::IIpmComponent, ipm_pdk::IContentUpdatesService> {
    result_t GetContent(SerId, std::u16string_view locale, ipm_pdk::Contents& out) override {
        // The locale is recorded even if the request is set to fail, so tests can count the
        // attempts too.
        locales.Add(std::string(tuva::text::Utf16ToUtf8(locale)));
        std::scoped_lock lock(mutex);
        return out = contents, contentResult;
    }
    result_t UpdateContent(std::uint32_t, std::span<const SerId> types, ipm_pdk::IUpdateCallback* callback,
                           InterfacePtr<tuva::IObject>&) override {
        // A refused update leaves nothing in updates and keeps no callback, so Complete has
        // nothing to finish for it.
        if (Failed(updateResult)) return updateResult;
        // Of several types, just the first is recorded; an empty list is written as "all".
        updates.Add(types.empty() ? "all" : std::to_string(static_cast<std::uint32_t>(types[0])));
        std::scoped_lock lock(mutex);
        running.emplace_back(callback);
        return sOk;
    }
    result_t SendStatistics(std::span<const std::string_view>) override { return tuva::eNotImplemented; }
    result_t SubscribeToContentUpdates(SerId, std::u16string_view,
                                       ipm_pdk::IContentUpdatesSubscriber* one) override {
        return subscribers.Subscribe(one);
    }
    result_t UnsubscribeFromContentUpdates(ipm_pdk::IContentUpdatesSubscriber* one) override {
        return subscribers.Unsubscribe(one);
    }

    // Announces the current contents to the subscribers, so a test sets contents first.
    void Tell() { subscribers.Fire(&ipm_pdk::IContentUpdatesSubscriber::OnContentUpdated, contents); }
    // Finishes the oldest running update. Returns false if none is running or if the callback
    // reports a failure.
    bool Complete(result_t result = sOk) {
        std::unique_lock lock(mutex);
        if (running.empty()) return false;
        // Copied out of the vector, since erasing the element would otherwise leave no pointer to
        // call.
        const auto callback = running.front();
        running.erase(running.begin());
        // Unlocked before the callback, because that may start another update, and UpdateContent
        // locks the same non-recursive mutex.
        lock.unlock();
        return Succeeded(callback->OnUpdateCompleted(result, 3'600'000));
    }

    ipm_pdk::Contents contents{News({{.contentId = "a"}})};
    result_t contentResult = sOk, updateResult = sOk;
    Log locales, updates;
    tuva::EventList<ipm_pdk::IContentUpdatesSubscriber> subscribers;
    std::mutex mutex;
    std::vector<InterfacePtr<ipm_pdk::IUpdateCallback>> running;
};

// Plays the other logics around the content service. Tests set the answers in its fields and read
// the calls from its logs.
struct Neighbours final
    : tuva::Implements<IIpmAgreementsAcceptanceFactProvider, IFilteringParamsProviderControl,
                       IStaticContentLoader, statistics::IIpmStatisticsSender,
                       statistics::IErrorInfoStatisticsSender> {
    bool IsEulaAccepted() override { return accepted; }
    void SubscribeToChanges() override { params.Add("subscribe"); }
    void UnsubscribeFromChanges() override { params.Add("unsubscribe"); }
    void InvalidateAllParams() override { params.Add("invalidate"); }
    // The interface returns nothing, so a failure set in loadResult reaches the caller as an
    // exception.
    void LoadStaticContent() override { tuva::Check(loadResult); }
    result_t SendForContent(statistics::IpmStatisticAction action, tuva::anydescrptr_t payload) override {
        // With counts off, nothing is recorded, but the call still succeeds. Otherwise the line is
        // the action's number followed by the payload's first field, which must be a string8_t:
        // action 2 with "a" gives "2a".
        if (counts)
            sent.Add(std::to_string(static_cast<int>(action)) +
                     static_cast<const tuva::string8_t*>(payload.object)->c_str());
        return sOk;
    }
    result_t Send(statistics::IpmStatisticPlace, statistics::IpmStatisticAction, std::string_view) override {
        return tuva::eNotImplemented;
    }
    result_t SendErrorInfo(const statistics::ErrorInfo& error) override {
        return errors.push_back(error), sOk;
    }

    // Atomic because a test may change the answer while a logic reads it on another thread.
    std::atomic<bool> accepted = true;
    bool counts = true;
    result_t loadResult = sOk;
    Log params, sent;
    std::vector<statistics::ErrorInfo> errors;
};

struct IpmFixture : vesp::ScheduleTest {
    // Puts the environment and the fakes in place first and registers the real logics last, so
    // that these find their neighbours. Derived fixtures can still add to the environment in their
    // own constructors.
    IpmFixture() {
        environment->Set(u"Localization", u"en-US");
        environment->Set(u"DataFolder", u"C:\\Data");
        Put<tuva::ICultureConverter>(tuva::Make<host::CultureConverter>());
        Put<ipm_pdk::IIpmComponent>(engine);
        Put<ipm_pdk::IContentUpdatesService>(engine);
        Put<IIpmAgreementsAcceptanceFactProvider>(neighbours);
        Put<IFilteringParamsProviderControl>(neighbours);
        Put<IStaticContentLoader>(neighbours);
        Put<statistics::IIpmStatisticsSender>(neighbours);
        Put<statistics::IErrorInfoStatisticsSender>(neighbours);
        PutEvents<IAcceptanceFactChangedEvent>();
        for (const auto* logic : {&kContentProvider, &kContentUpdatesEventsHandler, &kIpmComponentLoader,
                                  &kIpmServerRequestController, &kIpmService})
            Register(*logic);
    }

    InterfacePtr<IIpmService> Service() { return Get<IIpmService>(); }
    void StartDelayed() {
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
        Settle();
    }
    // The flag changes before the event is fired, so a handler that asks IsEulaAccepted already
    // gets the new answer.
    void AnswerEula(bool accepted) {
        neighbours->accepted = accepted;
        Fire(&IAcceptanceFactChangedEvent::OnAcceptanceFactChanged,
             licensing::agreements::AgreementAcceptanceFact{.agreementId = "Eula", .accepted = accepted});
    }

    // Created before the constructor's body runs, which passes them to Put. The pointers are
    // const, but tests may change the objects behind them.
    const InterfacePtr<FakeEngine> engine = tuva::Make<FakeEngine>();
    const InterfacePtr<Neighbours> neighbours = tuva::Make<Neighbours>();
};

}  // namespace bl::ipm
