// The engine of in-product messages.
#pragma once

#include <span>

#include "tuva/guid.h"
#include "tuva/structure.h"

namespace ipm_pdk {

// The user's reactions to messages. Action is "Show" or "Click".
struct ApplicationButton {
    tuva::string8_t ActionButtonId, Action, ContentId;
    TUVA_RECORD(ApplicationButton, 0x139AD078, ActionButtonId, Action, ContentId)
};
struct ContentRead {
    tuva::vector_t<tuva::string8_t> Contents;
    TUVA_RECORD(ContentRead, 0xAAA30075, Contents)
};
struct LicenseNotification {
    tuva::string8_t ActionButtonId, Action, RegionName, ContentId;
    TUVA_RECORD(LicenseNotification, 0x9E831B48, ActionButtonId, Action, RegionName, ContentId)
};

inline constexpr char16_t kIpmService[] = u"IpmService";

struct IpmSettings {
    tuva::string16_t customFolder;  // for downloaded content
    tuva::string16_t reserved2, reserved3;
    std::uint32_t reserved4 = 0;
    bool reserved5 = true, reserved6 = false;
    tuva::string16_t reserved7;
    bool isPhysicalMachine = false;
    tuva::string16_t indexUrl = u"https://ipm.norvane.example/index.json";
    tuva::vector_t<tuva::string8_t> reserved10;
    tuva::string16_t reserved11;
    tuva::string8_t reserved12, reserved13;
    TUVA_RECORD(IpmSettings, 0x3E5E8913, customFolder, reserved2, reserved3, reserved4, reserved5, reserved6,
                reserved7, isPhysicalMachine, indexUrl, reserved10, reserved11, reserved12, reserved13)
};

// An item that was downloaded or shipped with the product.
struct IContent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC4E01B79};
    virtual tuva::result_t GetId(tuva::Guid& id) = 0;
    virtual tuva::result_t GetReadState(std::uint32_t& state) = 0;  // 1: read; shipped items don't set it
    virtual tuva::result_t GetContent(tuva::any_struct_t& content) = 0;
    virtual tuva::result_t Reserved() = 0;
    virtual tuva::result_t GetContentCacheFolder(tuva::string16_t& folder) = 0;
};
using Contents = tuva::vector_t<tuva::InterfacePtr<IContent>>;

enum class ContentState : std::uint32_t { Downloaded = 1, Default = 2 };
struct IContentState : tuva::IObject {  // implemented by the same object
    static constexpr tuva::InterfaceId kIid{0x1164CF28};
    virtual tuva::result_t GetState(ContentState& state) = 0;
};

struct IUpdateCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3BB04F8F};
    virtual tuva::result_t OnUpdateCompleted(tuva::result_t result, std::uint32_t msTillNextRequest) = 0;
};

// The first lookup of this service starts the engine.
struct IIpmComponent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x76845167};
    // Returns the items that apply to this installation now, if any.
    virtual tuva::result_t GetContent(tuva::SerId type, std::u16string_view locale, Contents& contents) = 0;
    // Requests these types from the server, or all if the list is empty. After success, the callback is
    // called once, later.
    virtual tuva::result_t UpdateContent(std::uint32_t flags, std::span<const tuva::SerId> types,
                                         IUpdateCallback* callback,
                                         tuva::InterfacePtr<tuva::IObject>& handle) = 0;
    // Items are the records above as JSON, without the enclosing braces.
    virtual tuva::result_t SendStatistics(std::span<const std::string_view> items) = 0;
};

struct IContentUpdatesSubscriber : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x40BB2045};
    virtual tuva::result_t OnContentUpdated(const Contents& contents) = 0;
};

// Subscribers are called on the engine's thread, only when their items have changed.
struct IContentUpdatesService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3D2F83D5};
    virtual tuva::result_t SubscribeToContentUpdates(tuva::SerId type, std::u16string_view locale,
                                                     IContentUpdatesSubscriber* subscriber) = 0;
    virtual tuva::result_t UnsubscribeFromContentUpdates(IContentUpdatesSubscriber* subscriber) = 0;
};

}  // namespace ipm_pdk
