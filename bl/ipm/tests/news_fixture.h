// Fixture with the real news logics, a fake engine, and the host's settings.
#pragma once

#include "bl/ipm/news.h"
#include "bl/ipm/user_preferences.h"
#include "host/framework/settings_object.h"
#include "ipm_fixture.h"

namespace bl::ipm {

extern const LogicRegistryRecord kNewsProvider, kRepeatableContentMarker, kUserPreferences;

// Two different user SIDs, so tests can show that one user's marks don't affect the other. The
// helpers below use kAnna unless told otherwise.
inline constexpr char kAnna[] = "S-1-5-21-1", kBert[] = "S-1-5-21-2";

// Puts the real preferences, read marker and news provider on top of the fake engine. Tests
// publish items, read them as one of the users, and check the resulting list or the statistics.
struct NewsFixture : IpmFixture {
    // One object serves both statistics interfaces, so reads and content actions land in a single
    // log in the order they happen.
    struct Statistics final : tuva::Implements<statistics::IIpmStatistics, statistics::IIpmStatisticsSender>,
                              Log {
        result_t SendApplicationButtonShown(std::string_view, std::string_view) override {
            return tuva::eNotImplemented;
        }
        result_t SendApplicationButtonClicked(std::string_view, std::string_view) override {
            return tuva::eNotImplemented;
        }
        result_t SendContentRead(const tuva::vector_t<tuva::string8_t>& contents) override {
            // Logs just the first ID of the list, and at() throws if the list is empty.
            return Add("read " + std::string(contents.at(0))), sOk;
        }
        result_t SendLicenseNotificationShown(std::optional<statistics::IpmPlacement>,
                                              std::string_view) override {
            return tuva::eNotImplemented;
        }
        result_t SendLicenseNotificationClicked(std::optional<statistics::IpmPlacement>, std::string_view,
                                                std::string_view) override {
            return tuva::eNotImplemented;
        }
        result_t SendForContent(statistics::IpmStatisticAction action, tuva::anydescrptr_t payload) override {
            // The payload is an untyped pointer, so this cast is valid only for callers that pass
            // a string8_t holding the content ID.
            return Send({}, action, *static_cast<const tuva::string8_t*>(payload.object));
        }
        result_t Send(statistics::IpmStatisticPlace, statistics::IpmStatisticAction action,
                      std::string_view contentId) override {
            using enum statistics::IpmStatisticAction;
            // Writes the action's number and the ID, such as "25 a". ContentReady is left out, so
            // expected logs need no line for it.
            if (action != ContentReady)
                Add(std::to_string(static_cast<int>(action)) + " " + std::string(contentId));
            return sOk;
        }
    };

    // The order matters: the storage is opened before the service manager takes it, and the
    // manager exists before the settings object is defined on it. The logics come last, when what
    // they may look up is in place.
    NewsFixture() {
        Put<statistics::IIpmStatistics>(told);
        Put<statistics::IIpmStatisticsSender>(told);
        tuva::Check(hostStorages_.Open(tuva::ClassId{1}, storage_));
        services = tuva::Make<host::ServiceManager>(storage_, tuva::Get<tuva::ISerializerFactory>(*locator));
        Put<tuva::IServiceManager>(services);
        host::DefineSettingsObject(
            *locator, *services,
            {kUserPreferencesService, kUserPreferencesClass, tuva::any_struct_t(IpmNewsSettings())},
            &IIpmUserPreferencesSettingsInit::ConstructWithSettings,
            &IIpmUserPreferencesSettings::SetSettings);
        for (const auto* logic : {&kUserPreferences, &kRepeatableContentMarker, &kNewsProvider})
            Register(*logic);
    }

    // Replaces the engine's whole content under its mutex, as other threads may be reading it.
    // Subscribers aren't told; that takes a separate engine->Tell().
    void Publish(tuva::vector_t<NewsItem> items) {
        std::scoped_lock lock(engine->mutex);
        engine->contents = {News(std::move(items))};
    }
    // Numbered(3) gives the IDs "0", "1" and "2"; a count of 0 gives an empty list.
    static tuva::vector_t<NewsItem> Numbered(int count) {
        tuva::vector_t<NewsItem> items;
        for (int number = 0; number < count; ++number)
            items.push_back({.contentId = tuva::string8_t(std::to_string(number))});
        return items;
    }

    InterfacePtr<IIpmUserPreferences> Preferences(std::string_view user = kAnna) {
        InterfacePtr<IIpmUserPreferences> preferences;
        tuva::Check(Get<IIpmUserPreferencesPersistentStorage>()->GetUserPreferences(user, preferences));
        return preferences;
    }
    InterfacePtr<IIpmNewsProvider> Provider(std::string_view user = kAnna) {
        InterfacePtr<IIpmNewsProvider> provider;
        tuva::Check(Get<IIpmNewsProviderFactory>()->GetIpmNewsProvider(user, provider));
        return provider;
    }
    // Returns the IDs of the user's news, with read items in parentheses.
    std::string Listed(std::string_view user = kAnna) {
        tuva::vector_t<GenericNewsItem> news;
        tuva::Check(Provider(user)->GetNews(news));
        // An unread a and a read b give "a (b) ", with a space after each item; no news gives an
        // empty string.
        std::string listed;
        for (const GenericNewsItem& item : news)
            listed += std::string(item.isRead ? "(" + item.contentId + ")" : item.contentId) + " ";
        return listed;
    }
    // Tests pass an item with only its contentId filled in. A failure is recorded but doesn't end
    // the test.
    void Read(const GenericNewsItem& item, std::string_view user = kAnna) {
        EXPECT_EQ(Provider(user)->MarkNewsItemAsRead(item), sOk);
    }

    const InterfacePtr<Statistics> told = tuva::Make<Statistics>();
    InterfacePtr<host::ServiceManager> services;

private:
    // Declared before storage_, so the storage opened from it is released first.
    host::PersistentStorages hostStorages_{u"C:\\Host", tracer};
    InterfacePtr<tuva::IPersistentStorage> storage_;
};

}  // namespace bl::ipm
