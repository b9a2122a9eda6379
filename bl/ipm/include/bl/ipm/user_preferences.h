// What each Windows user wants of the maker's news, and what he has done with them. Users are named by the
// text of their security identifier; whoever calls for a user has checked that it is his.
#pragma once

#include <span>

#include "ostrel/string.h"
#include "tuva/datetime.h"
#include "tuva/events.h"
#include "tuva/structure.h"

namespace ipm {

// The host's service manager keeps the settings under these.
inline constexpr tuva::ClassId kUserPreferencesClass{0xB4D5A6B8};
inline constexpr char16_t kUserPreferencesService[] = u"bl.IpmUserPreferences";

// The last two are for others than this product.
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
    IpmNewsFlags defaultUserSettings;  // of users who have chosen nothing
    IpmNewsFlags systemGlobalSettings;
    TUVA_RECORD(IpmNewsSettings, 0xD6EA9B48, perUserSettings, defaultUserSettings, systemGlobalSettings)
};

// One user's. A mark that has expired doesn't count any more, but its count of repeats goes on; a mark
// without expiration has the invalid time.
struct IIpmUserPreferences : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2BB30AE5};
    virtual tuva::result_t GetUserSettings(IpmNewsFlags& flags) = 0;
    virtual tuva::result_t SetUserSettings(const IpmNewsFlags& flags) = 0;
    virtual tuva::result_t ResetUserSettings() = 0;  // to those of users who have chosen nothing

    virtual tuva::result_t MarkAsRead(std::string_view contentId) = 0;
    virtual tuva::result_t MarkIpmContentAsReadUntil(std::string_view contentId, tuva::DateTime until) = 0;
    virtual tuva::result_t IsMarkedAsRead(std::string_view contentId, bool& marked) = 0;
    virtual tuva::result_t GetReadRepeatCount(std::string_view contentId, std::uint32_t& count) = 0;
    virtual tuva::result_t GetReadExpiration(std::string_view contentId, tuva::DateTime& expiration) = 0;

    virtual tuva::result_t MarkAsAccepted(std::string_view contentId) = 0;
    virtual tuva::result_t IsMarkedAsAccepted(std::string_view contentId, bool& marked) = 0;

    virtual tuva::result_t MarkAsNeverShowAgain(std::string_view contentId) = 0;
    virtual tuva::result_t IsMarkedAsNeverShowAgain(std::string_view contentId, bool& marked) = 0;

    virtual tuva::result_t MarkAllAsAccepted(std::span<const tuva::string8_t> contentIds) = 0;  // in one step
};

struct IIpmUserPreferencesPersistentStorage : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x39D6471B};
    virtual tuva::result_t GetUserPreferences(std::string_view userSid,
                                              tuva::InterfacePtr<IIpmUserPreferences>& preferences) = 0;
    virtual tuva::result_t GetSystemGlobalSettings(IpmNewsFlags& flags) = 0;
    virtual tuva::result_t SetSystemGlobalSettings(const IpmNewsFlags& flags) = 0;
    // Of all users and kinds of marks. 1, and the invalid time: no mark will expire.
    virtual tuva::result_t GetNextMarkExpirationTime(tuva::DateTime& next) = 0;
};

struct IIpmUserPreferencesEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x63CD8899}, kSubscriptionIid{0x6F0CEB0C};
    virtual tuva::result_t OnIpmPreferencesChanged() = 0;  // also after every new read mark
    virtual tuva::result_t OnIpmContentReadExpirationChanged(tuva::DateTime next) = 0;
};

// How the service manager hands the record to the logic.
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
