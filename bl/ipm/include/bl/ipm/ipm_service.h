// Messages and settings that the maker sends to installed products.
//
// A logic gets them from IIpmService at once, later or by subscription, and only with the licence agreement.
// A content type is a record that begins with contentId and disableShow; it and every type held inside it
// are named in `records` of a package, or the engine skips the item. The host's engine (host/ipm/) asks the
// server only when the module says so; host/ipm/document.h shows what a server offers.
//
// What the product is shipped with lies in a cabinet (host/ipm/default_content.cpp), as .cnt files
// (static_content.h). IpmLayout knows the folders and, from each start on, the best locale. A reference such
// as loc/*/logo.png, in a field that expand_resources.cpp lists, reaches a logic as the file:/// address of
// the best file there is.
//
// The news among it are for users: IIpmNewsProviderFactory (news.h) gives each his own, and
// user_preferences.h keeps what he wants and has read. Who calls for a user has checked that it is his.
#pragma once

#include "tuva/events.h"
#include "tuva/guid.h"
#include "tuva/host/locale.h"
#include "tuva/structure.h"

namespace ipm {

struct IContent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9FD0A51C};
    virtual tuva::result_t GetId(tuva::Guid& id) = 0;
    virtual tuva::result_t GetSerId(tuva::SerId& type) = 0;
    virtual tuva::result_t GetReadState(std::uint32_t& state) = 0;  // 1: read
    virtual tuva::result_t GetContent(tuva::any_struct_t& content) = 0;
    virtual tuva::result_t GetContentCacheFolder(tuva::string16_t& folder) = 0;
    virtual std::uint32_t IsNotDefaultContent() = 0;
};

struct IContentArray : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC438F1E2};
    virtual tuva::result_t GetItem(std::uint32_t index, tuva::InterfacePtr<IContent>& item) = 0;
    virtual tuva::result_t GetCount(std::uint32_t& count) = 0;
    virtual bool HasContents() = 0;
};

struct IContentUpdatesEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC1739491};
    // For items that travel in containers, the type is that of the container. Null when there is no content
    // of the type any more.
    virtual tuva::result_t OnContentUpdated(tuva::SerId type, IContentArray* contents) = 0;
};

enum class IpmContentUpdateStatus : std::uint32_t { UpdateError = 0, UpToDate = 1, Updating = 2 };

// Exactly one of them is called for a request, unless it was cancelled.
struct IContentAsyncCallback : tuva::IObject {
    virtual tuva::result_t OnContentReady(IContentArray* contents) = 0;
    virtual tuva::result_t OnContentIsNotAvailable(IpmContentUpdateStatus status) = 0;
};
struct ICancellableRequest : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBB80B917};
    virtual tuva::result_t Cancel() = 0;
};

// Without a locale the product's own is taken. 1: no content, or the product is stopping.
struct IIpmService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6407EB6D};
    virtual tuva::result_t GetCustomizableContent(tuva::SerId type, const tuva::LocalePair* locale,
                                                  tuva::InterfacePtr<IContentArray>& contents) = 0;
    virtual tuva::result_t GetCustomizableContentAsync(tuva::SerId type, const tuva::LocalePair* locale,
                                                       IContentAsyncCallback* callback,
                                                       tuva::InterfacePtr<ICancellableRequest>* request) = 0;
    // Asks the maker's server first.
    virtual tuva::result_t GetUpdatedCustomizableContentAsync(
        tuva::SerId type, const tuva::LocalePair* locale, IContentAsyncCallback* callback,
        tuva::InterfacePtr<ICancellableRequest>* request) = 0;
    virtual tuva::result_t SubscribeToContentUpdates(tuva::SerId type, const tuva::LocalePair* locale,
                                                     IContentUpdatesEvents* sink) = 0;
    virtual tuva::result_t UnsubscribeFromContentUpdates(IContentUpdatesEvents* sink) = 0;
};

// Settings for services of the host and parts of the product, each of its own type.
struct AppConfigSettings {
    tuva::string8_t contentId;
    bool disableShow = false;
    tuva::vector_t<tuva::any_struct_t> settings;
    TUVA_RECORD(AppConfigSettings, 0x265F39EC, contentId, disableShow, settings)
};

}  // namespace ipm
