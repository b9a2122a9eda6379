#include "engine.h"

#include "download.h"
#include "host/framework/store.h"
#include "host/process/host.h"
#include "host/process/installation.h"
#include "host/statistics/statistics_file.h"
#include "tuva/letter_case.h"

namespace host::ipm {
namespace {

using ipm_pdk::Contents;
using ipm_pdk::IContent;
using tuva::Check;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;

constexpr char16_t kStatisticsStream[] = u"Ipm";

class Task final : public tuva::Implements<tuva::IRunnable> {
public:
    explicit Task(std::function<void()> work) : work_(std::move(work)) {}
    // Releases the module's objects before it returns.
    int Run() override { return Failed(tuva::Guarded(tuva::ModuleTracer(), std::exchange(work_, nullptr))); }

private:
    std::function<void()> work_;
};

tuva::string16_t StoreIn(std::u16string_view folder) {
    return tuva::string16_t(PathIn(folder, u"index.dat"));
}

bool LocaleFits(std::u16string_view offered, std::u16string_view wanted) {
    using tuva::text::EqualsIgnoreCase;
    return offered.empty() || EqualsIgnoreCase(offered, wanted) ||
           EqualsIgnoreCase(offered, wanted.substr(0, wanted.find(u'-')));
}

struct Facts {
    explicit Facts(IContent& item) {
        Check(item.GetId(id));
        Check(item.GetReadState(readState));
        Check(item.GetContent(content));
    }
    tuva::Guid id{};
    std::uint32_t readState = 0;
    tuva::any_struct_t content;
};

bool IsSameItem(const InterfacePtr<IContent>& first, const InterfacePtr<IContent>& second) {
    if (first == second) return true;
    const Facts a(*first), b(*second);
    return a.id == b.id && a.readState == b.readState && tuva::Equal(a.content.view(), b.content.view());
}

}  // namespace

Engine::Engine(Host& host)
    : environment_(*host.locator, "IpmEngine"),
      statistics_(host.Get<StatisticsFile>()),
      filters_(*host.locator) {
    Check(host.pools->CreateThreadPool({.maximumThreads = 1}, thread_));
}

void Engine::Start(const ipm_pdk::IpmSettings& settings) {
    auto document = std::make_shared<Document>();
    // A stopping module no longer sets the folder, but may still start the engine to send statistics.
    if (!settings.customFolder.empty())
        Check(LoadStore(StoreIn(settings.customFolder), [&](std::string_view text) {
            *document = ReadDocument(environment_, text, settings.customFolder);
            return true;
        }));
    filters_.Value(ipm_pdk::kLocalizationParam);  // cached, so that `InvalidateParams` detects changes
    {
        std::scoped_lock lock(mutex_);
        settings_ = settings;
        document_ = std::move(document);
    }
    TellLater();
}

void Engine::Close() {
    std::unique_lock lock(mutex_);
    closed_ = true;
    for (const auto& [number, transfer] : transfers_) std::ignore = transfer.request->Cancel();
    transferEnded_.wait(lock, [&] { return transfers_.empty(); });
    lock.unlock();
    std::ignore = thread_->WaitForAllTasks();
}

bool Engine::AwaitTransfers(Deadline deadline) {
    std::unique_lock lock(mutex_);
    return transferEnded_.wait_until(lock, deadline, [&] { return transfers_.empty(); });
}

void Engine::Post(std::function<void()> task) {
    Check(thread_->AddTask(tuva::Make<Task>(std::move(task)).get()));
}

// --- Content

result_t Engine::GetContent(tuva::SerId type, std::u16string_view locale, Contents& contents) {
    return tuva::Guarded(tracer(), [&] { contents = Select(type, locale); });
}

Contents Engine::Select(tuva::SerId type, std::u16string_view locale) {
    std::unique_lock lock(mutex_);
    const auto document = document_;
    lock.unlock();
    if (!document) return {};

    Contents contents;
    for (const Document::Item& item : document->items)
        if (item.type == type && LocaleFits(item.locale, locale) && filters_.Hold(item.filter))
            contents.push_back(item.content);
    return contents.empty() ? SelectDefaults(type) : contents;
}

Contents Engine::SelectDefaults(tuva::SerId type) {
    const auto holder = tuva::TryGet<ipm_pdk::IStaticContentHolder>(*environment_.locator);
    if (!holder) return {};
    tuva::vector_t<ipm_pdk::StaticContentDescriptor> descriptors;
    Check(holder->GetDescriptors(descriptors));
    Contents contents;
    for (const auto& descriptor : descriptors)
        if (descriptor.contentTypeId == type && filters_.Hold(descriptor.filter))
            Check(holder->GetContent(descriptor.index, contents.emplace_back()));
    return contents;
}

result_t Engine::InvalidateParams(const tuva::vector_t<tuva::string8_t>& names) {
    return tuva::Guarded(tracer(), [&] {
        bool hasNewLanguage = false;
        for (const tuva::string8_t& name : names)
            hasNewLanguage |= filters_.Refresh(name) && name == ipm_pdk::kLocalizationParam;
        TellLater();
        return hasNewLanguage ? ipm_pdk::sContentUpdateRequired : sOk;
    });
}

// --- Updates

// One document contains all types, so new requests join the transfer in progress.
result_t Engine::UpdateContent(std::uint32_t, std::span<const tuva::SerId>,
                               ipm_pdk::IUpdateCallback* callback, InterfacePtr<tuva::IObject>& handle) {
    if (!callback) return tuva::eInvalidArgument;
    return tuva::Guarded(tracer(), [&] {
        // Locked while the transfer starts, so that neither `Complete` nor `Close` misses it.
        std::scoped_lock lock(mutex_);
        if (closed_) return tuva::eOperationCancelled;
        if (settings_.customFolder.empty()) return tuva::eNotInitialized;
        if (const auto last = transfers_.rbegin(); last != transfers_.rend() && !last->second.hasEnded) {
            last->second.waiting.emplace_back(callback);
            handle = last->second.request;
            return sOk;
        }
        const std::uint64_t transfer = lastTransfer_ + 1;
        auto done = [this, transfer](result_t result, tuva::string8_t body) {
            Post([this, transfer, result, body = std::move(body)] { Complete(transfer, result, body); });
        };
        const auto request = StartDownload(*environment_.locator, settings_.indexUrl, std::move(done));
        transfers_[lastTransfer_ = transfer] = {request, {InterfacePtr(callback)}};
        handle = request;
        return sOk;
    });
}

void Engine::Complete(std::uint64_t transfer, result_t result, std::string_view body) {
    std::chrono::milliseconds tillNextRequest{};
    if (Succeeded(result)) result = tuva::Guarded(tracer(), [&] { tillNextRequest = Take(body); });
    TUVA_TRACE(tracer(), Failed(result) ? 500 : 700) << "Update ended: " << result;
    if (Succeeded(result)) std::ignore = tuva::Guarded(tracer(), [&] { TellSubscribers(); });
    std::unique_lock lock(mutex_);
    transfers_.at(transfer).hasEnded = true;
    const auto waiting = std::exchange(transfers_.at(transfer).waiting, {});
    lock.unlock();
    for (const auto& callback : waiting)
        std::ignore = tuva::Guarded(tracer(), [&] {
            return callback->OnUpdateCompleted(result, static_cast<std::uint32_t>(tillNextRequest.count()));
        });
    lock.lock();
    transfers_.erase(transfer);
    transferEnded_.notify_all();
}

std::chrono::seconds Engine::Take(std::string_view body) {
    std::unique_lock lock(mutex_);
    const tuva::string16_t folder = settings_.customFolder;
    lock.unlock();

    auto document = std::make_shared<const Document>(ReadDocument(environment_, body, folder));
    const std::chrono::seconds tillNextRequest = document->tillNextRequest;
    Check(SaveStore(StoreIn(folder), body));
    lock.lock();
    document_ = std::move(document);
    return tillNextRequest;
}

// --- Subscribers

result_t Engine::SubscribeToContentUpdates(tuva::SerId type, std::u16string_view locale,
                                           ipm_pdk::IContentUpdatesSubscriber* subscriber) {
    if (!subscriber) return tuva::eInvalidArgument;
    return tuva::Guarded(tracer(), [&] {
        auto subscription = std::make_shared<Subscription>(
            Subscription{type, tuva::string16_t(locale), InterfacePtr(subscriber), Select(type, locale)});
        {
            std::scoped_lock lock(mutex_);
            subscriptions_.push_back(std::move(subscription));
        }
        TellLater();  // reports changes between `Select` and `push_back`
    });
}

result_t Engine::UnsubscribeFromContentUpdates(ipm_pdk::IContentUpdatesSubscriber* subscriber) {
    const InterfacePtr held(subscriber);  // prevents its destruction under the lock
    std::scoped_lock lock(mutex_);
    const auto isHis = [&](const auto& subscription) { return subscription->subscriber == held; };
    return std::erase_if(subscriptions_, isHis) > 0 ? sOk : tuva::eNotFound;
}

void Engine::TellLater() {
    std::scoped_lock lock(mutex_);  // ensures that `Close` waits for the task
    if (!closed_) Post([this] { TellSubscribers(); });
}

void Engine::TellSubscribers() {
    std::unique_lock lock(mutex_);
    const Subscriptions subscriptions = subscriptions_;
    lock.unlock();
    for (const auto& subscription : subscriptions)
        std::ignore = tuva::Guarded(tracer(), [&] {
            const Contents before =
                std::exchange(subscription->known, Select(subscription->type, subscription->locale));
            if (std::ranges::equal(before, subscription->known, IsSameItem)) return sOk;
            return subscription->subscriber->OnContentUpdated(subscription->known);
        });
}

// --- Statistics

result_t Engine::SendStatistics(std::span<const std::string_view> items) {
    return tuva::Guarded(tracer(), [&] {
        for (const std::string_view item : items)
            Check(statistics_.AppendJson(kStatisticsStream, "{" + std::string(item) + "}"));
    });
}

}  // namespace host::ipm
