// Each Windows user's settings for the vendor's news, and marks on its items. Users are identified by the
// text of their SID. Callers must ensure that users can't pass another user's SID.
#pragma once

#include <span>

#include "ostrel/string.h"
#include "tuva/datetime.h"
#include "tuva/events.h"
#include "tuva/structure.h"

namespace ipm {

// The host's service manager stores the settings under these IDs.
inline constexpr tuva::ClassId kUserPreferencesClass{0xB4D5A6B8};
inline constexpr char16_t kUserPreferencesService[] = u"bl.IpmUserPreferences";

// This product doesn't use the last two flags.
struct IpmNewsFlags {
    bool enableNews = true;
    bool enableSimpleNews = true;
    bool flag2 = true;
    bool flag3 = true;
    TUVA_RECORD(IpmNewsFlags, ost::HashName("IpmNewsFlags"), enableNews, enableSimpleNews, flag2, flag3)
};

struct IpmNewsUserSettings {
    tuva::string8_t userSid;
    IpmNewsFlags flags;
    TUVA_RECORD(IpmNewsUserSettings, ost::HashName("IpmNewsUserSettings"), userSid, flags)
};

struct IpmNewsSettings {
    tuva::vector_t<IpmNewsUserSettings> perUserSettings;
    IpmNewsFlags defaultUserSettings;  // for users without settings of their own
    IpmNewsFlags systemGlobalSettings;
    TUVA_RECORD(IpmNewsSettings, 0xD6EA9B48, perUserSettings, defaultUserSettings, systemGlobalSettings)
};

// One user's settings and marks. An expired mark counts as not set, but keeps its repeat count. A mark that
// never expires has an invalid time.
struct IIpmUserPreferences : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2BB30AE5};
    virtual tuva::result_t GetUserSettings(IpmNewsFlags& flags) = 0;
    virtual tuva::result_t SetUserSettings(const IpmNewsFlags& flags) = 0;
    virtual tuva::result_t ResetUserSettings() = 0;  // to the default settings

    virtual tuva::result_t MarkAsRead(std::string_view contentId) = 0;
    virtual tuva::result_t MarkIpmContentAsReadUntil(std::string_view contentId, tuva::DateTime until) = 0;
    virtual tuva::result_t IsMarkedAsRead(std::string_view contentId, bool& marked) = 0;
    virtual tuva::result_t GetReadRepeatCount(std::string_view contentId, std::uint32_t& count) = 0;
    virtual tuva::result_t GetReadExpiration(std::string_view contentId, tuva::DateTime& expiration) = 0;

    virtual tuva::result_t MarkAsAccepted(std::string_view contentId) = 0;
    virtual tuva::result_t IsMarkedAsAccepted(std::string_view contentId, bool& marked) = 0;

    virtual tuva::result_t MarkAsNeverShowAgain(std::string_view contentId) = 0;
    virtual tuva::result_t IsMarkedAsNeverShowAgain(std::string_view contentId, bool& marked) = 0;

    virtual tuva::result_t MarkAllAsAccepted(std::span<const tuva::string8_t> contentIds) = 0;  // all or none
};

struct IIpmUserPreferencesPersistentStorage : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x39D6471B};
    virtual tuva::result_t GetUserPreferences(std::string_view userSid,
                                              tuva::InterfacePtr<IIpmUserPreferences>& preferences) = 0;
    virtual tuva::result_t GetSystemGlobalSettings(IpmNewsFlags& flags) = 0;
    virtual tuva::result_t SetSystemGlobalSettings(const IpmNewsFlags& flags) = 0;
    // Covers all users and kinds of marks. Returns 1 and an invalid time if no mark will expire.
    virtual tuva::result_t GetNextMarkExpirationTime(tuva::DateTime& next) = 0;
};

struct IIpmUserPreferencesEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x63CD8899}, kSubscriptionIid{0x6F0CEB0C};
    virtual tuva::result_t OnIpmPreferencesChanged() = 0;  // also after every new read mark
    virtual tuva::result_t OnIpmContentReadExpirationChanged(tuva::DateTime next) = 0;
};

// Used by the service manager to pass the settings to the logic.
struct IIpmUserPreferencesSettingsInit : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBE3AF8B9};
    virtual tuva::result_t ConstructWithSettings(const IpmNewsSettings& settings) = 0;
};
struct IIpmUserPreferencesSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2428FF49};
    virtual tuva::result_t SetSettings(const IpmNewsSettings& settings) = 0;
    virtual tuva::result_t GetSettings(IpmNewsSettings& settings) = 0;
};

}  // namespace ipm
