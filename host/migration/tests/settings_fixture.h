/*
 * Gives tests typed access to the settings of a running product's tasks and services, and a way to
 * see whether notifications appear.
 */
#pragma once

#include "bl/network/proxy.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "testing/product/product_test.h"
#include "winapi/machine/files.h"

namespace host {

struct SettingsFixture : ProductTest {
    ost::ITaskManager& tasks() { return host().framework->taskManager(); }

    template <class T>
    T Read(std::string_view profile) {
        T record;
        EXPECT_EQ(tasks().GetProfileInfo(profile, record), ost::sOk) << profile;
        return record;
    }
    template <class T>
    void Change(std::string_view profile, const std::function<void(T&)>& change) {
        // Writes the whole record back, so fields that `change` doesn't touch keep their values.
        T record = Read<T>(profile);
        change(record);
        EXPECT_EQ(tasks().SetProfileInfo(profile, record, nullptr, 0), ost::sOk);
    }

    template <class T>
    T Service(std::u16string_view name) {
        T settings;
        EXPECT_EQ(tuva::GetServiceSettings(*host().locator, name, settings), tuva::sOk);
        return settings;
    }

    bool ShowsBalloon() {
        // More than one line of output means that the balloon was shown. It's revoked afterwards
        // so the next call starts afresh.
        const bool shown = std::ranges::count(Run("balloon hello"), '\n') > 1;
        Run("balloon hello revoke");
        return shown;
    }
};

}  // namespace host
