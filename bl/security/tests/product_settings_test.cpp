/*
 * Checks that product settings are loaded through the service locator. Loading throws while
 * nothing is registered there, and once the framework has added its services, a login stored under
 * the "Product" profile is read back.
 */
#include "bl/security/product_settings.h"

#include <gtest/gtest.h>

#include "host/framework/service_locator.h"
#include "host/ostrel/ostrel.h"
#include "winapi/machine.h"

namespace bl::security {
namespace {

TEST(ProductSettingsTest, LoadsTheSettingsFromTheHost) {
    winapi::Machine machine;
    const auto locator = tuva::Make<host::ServiceLocator>();
    EXPECT_THROW(LoadProductProfileSettings(*locator), tuva::GetInterfaceException);
    host::OstrelFramework framework{{.locator = locator.get()}};
    framework.AddServices(*locator);
    ost::cBLSettings settings;
    settings.passwordProtection.login = u"admin";
    EXPECT_EQ(framework.taskManager().SetProfileInfo("Product", settings, nullptr, 0), ost::sOk);
    EXPECT_EQ(LoadProductProfileSettings(*locator).passwordProtection.login, u"admin");
    // The framework was declared last and is destroyed first, so the locator is closed while the
    // framework still exists.
    locator->Close();
}

}  // namespace
}  // namespace bl::security
