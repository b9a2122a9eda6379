// Messages and settings that the vendor sends to installed products.
//
// Logics get them from IIpmService: immediately, later, or by subscription, and only with the license
// agreement. A content type is a record that begins with contentId and disableShow. List it, and the types in
// its any_struct_t members, in the `records` of a package, or the engine skips the item. The host's engine
// (host/ipm/) contacts the server only when the module requests it; host/ipm/document.h shows the server's
// format.
//
// The shipped content is in a cabinet (host/ipm/default_content.cpp), as .cnt files (static_content.h).
// IpmLayout provides the folders, and chooses the best locale at each start. In the fields that
// expand_resources.cpp lists, a reference such as loc/*/logo.png becomes the file:/// address of the best
// available file.
//
// IIpmNewsProviderFactory (news.h) provides each user's news, and user_preferences.h stores their settings
// and read marks. Callers must ensure that users can't pass another user's SID.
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
    // For items in containers, `type` is that of the container. `contents` is null or empty if no content of
    // the type is left.
    virtual tuva::result_t OnContentUpdated(tuva::SerId type, IContentArray* contents) = 0;
};

enum class IpmContentUpdateStatus : std::uint32_t { UpdateError = 0, UpToDate = 1, Updating = 2 };

// Exactly one function is called for each request that returns 0, unless it's canceled or the product stops.
struct IContentAsyncCallback : tuva::IObject {
    virtual tuva::result_t OnContentReady(IContentArray* contents) = 0;
    virtual tuva::result_t OnContentIsNotAvailable(IpmContentUpdateStatus status) = 0;
};
struct ICancellableRequest : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBB80B917};
    virtual tuva::result_t Cancel() = 0;
};

// A null locale means the product's own. All functions return 1 while the product is stopping.
struct IIpmService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6407EB6D};
    // Also returns 1 if there is no content.
    virtual tuva::result_t GetCustomizableContent(tuva::SerId type, const tuva::LocalePair* locale,
                                                  tuva::InterfacePtr<IContentArray>& contents) = 0;
    virtual tuva::result_t GetCustomizableContentAsync(tuva::SerId type, const tuva::LocalePair* locale,
                                                       IContentAsyncCallback* callback,
                                                       tuva::InterfacePtr<ICancellableRequest>* request) = 0;
    // Requests an update from the vendor's server first, if that is allowed.
    virtual tuva::result_t GetUpdatedCustomizableContentAsync(
        tuva::SerId type, const tuva::LocalePair* locale, IContentAsyncCallback* callback,
        tuva::InterfacePtr<ICancellableRequest>* request) = 0;
    virtual tuva::result_t SubscribeToContentUpdates(tuva::SerId type, const tuva::LocalePair* locale,
                                                     IContentUpdatesEvents* sink) = 0;
    virtual tuva::result_t UnsubscribeFromContentUpdates(IContentUpdatesEvents* sink) = 0;
};

// Settings for host services and parts of the product, each with its own type.
struct AppConfigSettings {
    tuva::string8_t contentId;
    bool disableShow = false;
    tuva::vector_t<tuva::any_struct_t> settings;
    TUVA_RECORD(AppConfigSettings, 0x265F39EC, contentId, disableShow, settings)
};

}  // namespace ipm
