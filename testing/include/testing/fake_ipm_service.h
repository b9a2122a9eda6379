// A fake service for the vendor's messages. `Tell` notifies the only subscriber.
//
//   Put<ipm::IIpmService>(messages);
//   messages->contents = {tuva::any_struct_t(announcement)};
//   messages->Tell(Announcement::kSerId);
#pragma once

#include <vector>

#include "bl/ipm/ipm_service.h"

namespace vesp {

class FakeIpmService final : public tuva::Implements<ipm::IIpmService> {
public:
    using result_t = tuva::result_t;
    using Locale = const tuva::LocalePair*;
    using Request = tuva::InterfacePtr<ipm::ICancellableRequest>*;

    std::vector<tuva::any_struct_t> contents;
    ipm::IContentUpdatesEvents* sink = nullptr;

    result_t Tell(tuva::SerId type) {
        return sink->OnContentUpdated(type,
                                      contents.empty() ? nullptr : tuva::Make<Contents>(contents).get());
    }

    result_t GetCustomizableContent(tuva::SerId, Locale,
                                    tuva::InterfacePtr<ipm::IContentArray>& out) override {
        if (contents.empty()) return tuva::sFalse;
        return out = tuva::Make<Contents>(contents), tuva::sOk;
    }
    result_t GetCustomizableContentAsync(tuva::SerId, Locale, ipm::IContentAsyncCallback*, Request) override {
        return tuva::eNotImplemented;
    }
    result_t GetUpdatedCustomizableContentAsync(tuva::SerId, Locale, ipm::IContentAsyncCallback*,
                                                Request) override {
        return tuva::eNotImplemented;
    }
    result_t SubscribeToContentUpdates(tuva::SerId, Locale, ipm::IContentUpdatesEvents* subscriber) override {
        return sink = subscriber, tuva::sOk;
    }
    result_t UnsubscribeFromContentUpdates(ipm::IContentUpdatesEvents*) override {
        return sink = nullptr, tuva::sOk;
    }

private:
    struct Content final : tuva::Implements<ipm::IContent> {
        explicit Content(tuva::any_struct_t held) : content(std::move(held)) {}
        result_t GetSerId(tuva::SerId& type) override { return type = content.GetSerId(), tuva::sOk; }
        result_t GetContent(tuva::any_struct_t& out) override { return out = content, tuva::sOk; }
        result_t GetId(tuva::Guid&) override { return tuva::eNotImplemented; }
        result_t GetReadState(std::uint32_t&) override { return tuva::eNotImplemented; }
        result_t GetContentCacheFolder(tuva::string16_t&) override { return tuva::eNotImplemented; }
        std::uint32_t IsNotDefaultContent() override { return 1; }

        const tuva::any_struct_t content;
    };
    struct Contents final : tuva::Implements<ipm::IContentArray> {
        explicit Contents(std::vector<tuva::any_struct_t> held) : contents(std::move(held)) {}
        result_t GetItem(std::uint32_t index, tuva::InterfacePtr<ipm::IContent>& item) override {
            return item = tuva::Make<Content>(contents.at(index)), tuva::sOk;
        }
        result_t GetCount(std::uint32_t& count) override {
            return count = static_cast<std::uint32_t>(contents.size()), tuva::sOk;
        }
        bool HasContents() override { return !contents.empty(); }

        const std::vector<tuva::any_struct_t> contents;
    };
};

}  // namespace vesp
