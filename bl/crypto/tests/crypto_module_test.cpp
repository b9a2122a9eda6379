/*
 * Checks where the loader of the crypto library looks for it, which configurations it accepts and
 * how it reports failures. Configure writes the configuration file on a simulated machine, and
 * Load then asks the loader for the library and turns an exception into its message, where an
 * empty string means success. The tests change files, modules or single Windows calls between
 * loads, so they also show that a failed attempt can be followed by a successful one.
 */
#include "bl/crypto/crypto_module.h"

#include <gtest/gtest.h>

#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/system.h"

namespace huxwend_common {
namespace {

constexpr char16_t kConfig[] = u"C:\\Program Files\\Product\\crypto_ssl.config";
constexpr char16_t kOther[] = u"C:\\Program Files\\Other\\crypto_ssl_1_1.dll";
constexpr char16_t kBeside[] = u"C:\\Program Files\\Product\\crypto_ssl_1_1.dll";

struct CryptoModuleTest : testing::Test {
    void Configure(std::u16string_view folder) {
        // The file holds the UTF-16 little-endian byte order mark FF FE and then the text without
        // a terminator. The length is passed explicitly, because the first zero byte would
        // otherwise end the string: "C" is stored as 43 00.
        machine.files().Write(kConfig, "\xFF\xFE" + std::string(reinterpret_cast<const char*>(folder.data()),
                                                                2 * folder.size()));
    }
    std::string Load() {
        try {
            CryptoSslLoader::Instance()->EnsureLoaded();
            return {};
        } catch (const std::runtime_error& problem) {
            // LastFailure keeps at most 579 characters of the message, while the exception carries
            // the whole text.
            EXPECT_EQ(CryptoSslLoader::LastFailure(), std::string(problem.what()).substr(0, 579));
            return problem.what();
        }
    }
    winapi::Machine machine;
};

// The second call must find the library already loaded, so the count stays at 1.
TEST_F(CryptoModuleTest, LoadsOnceFromTheModulesFolder) {
    machine.files().MakeFolder(kConfig);  // a folder isn't a configuration
    EXPECT_EQ(Load(), "");
    EXPECT_EQ(Load(), "");
    EXPECT_EQ(machine.modules().Loads(kBeside), 1);
}

// The variable expands to C:\Program Files, and the loader appends the library's file name, which
// gives kOther.
TEST_F(CryptoModuleTest, LoadsFromTheConfiguredFolder) {
    machine.files().Write(kOther, winapi::MakeImageFile({}));
    Configure(u"%ProgramFiles%\\Other");
    EXPECT_EQ(Load(), "");
    EXPECT_EQ(machine.modules().Loads(kOther), 1);
    EXPECT_NE(CryptoSslLoader::Instance()->Resolve<void()>("EVP_sha512"), nullptr);
}

TEST_F(CryptoModuleTest, FailsUntilTheConfigurationIsValid) {
    winapi::SetEnvironmentVariableW(u"EMPTY", u"");
    // The path exists but names a folder, so the check for a file must reject it.
    machine.files().MakeFolder(u"C:\\Folder\\crypto_ssl_1_1.dll");
    // A variable that is set but empty makes the expansion fail, while an unknown one stays in the
    // path as written and fails only at the path check. Line breaks at the end aren't trimmed. The
    // last folder takes 2 + 2 * 32768 = 65538 bytes, which is over the limit.
    const std::pair<std::u16string, std::string> folders[] = {
        {u"%EMPTY%\\x", "Failed to expand environment variables in config"},
        {u"%UNKNOWN%\\50%",
         "Config file contains invalid path: '%UNKNOWN%\\50%\\crypto_ssl_1_1.dll'. Error: "
         "0x80010103 (Path not found)"},
        {u"C:\\Program Files\\Product\r\n",
         "Config file contains invalid path: 'C:\\Program Files\\Product\r\n"
         "\\crypto_ssl_1_1.dll'. Error: 0x80010109 (Invalid path name)"},
        {u"C:\\Folder",
         "Config file contains invalid path: 'C:\\Folder\\crypto_ssl_1_1.dll'. Error: "
         "0x00000001 (False)"},
        {std::u16string(32768, u'x'), "Invalid config file size"},
    };
    for (const auto& [folder, problem] : folders) {
        Configure(folder);
        EXPECT_EQ(Load(), "CryptoSSL-loader: " + problem);
    }
    // With the mark this takes 65536 bytes, which passes the size check, so the failure must come
    // from the path instead.
    Configure(std::u16string(32767, u'x'));  // the maximum length
    EXPECT_NE(Load().find("invalid path"), std::string::npos);
    // A single byte can't even hold the byte order mark.
    machine.files().Write(kConfig, "x");
    EXPECT_EQ(Load(), "CryptoSSL-loader: Invalid config file size");

    Configure(u"C:\\Program Files\\Product");
    // A read that delivers fewer bytes than expected must fail, or a cut path would be used. The
    // fault applies to one call, so the next load reads the whole file.
    machine.Fail("ReadFile", {.transfer = 4});
    EXPECT_EQ(Load(), "CryptoSSL-loader: Failed to read config file");
    machine.files().Write(kBeside, winapi::MakeImageFile({}));
    EXPECT_EQ(Load(), "");
}

// A path too long to retrieve must stop the loader before LoadLibraryW, since a shortened path
// could name another file.
TEST_F(CryptoModuleTest, NeverLoadsTheLibraryWithoutItsPath) {
    machine.modules().SetSelf(u"C:\\" + std::u16string(5000, u'x') + u"\\bl_vesp.dll");
    EXPECT_EQ(Load(), "CryptoSSL-loader: Can't get crypto_ssl module path");
    EXPECT_EQ(machine.Calls("LoadLibraryW"), 0);
}

TEST_F(CryptoModuleTest, ReportsWhyLoadingFails) {
    // The first call succeeds and the second fails; unlike for the overlong path, the message then
    // ends with the error.
    machine.Fail("GetModuleFileNameW", {.error = winapi::ERROR_NOT_ENOUGH_MEMORY, .call = 2});
    EXPECT_EQ(Load(), "CryptoSSL-loader: Can't get crypto_ssl module path: 0x80000041 (Out of memory)");
    machine.Fail("LoadLibraryW", {.error = winapi::ERROR_MOD_NOT_FOUND});
    // Resolve returns null instead of throwing when the library can't be loaded, and the reason is
    // left in LastFailure.
    EXPECT_EQ(CryptoSslLoader::Instance()->Resolve<void()>("MD5_Init"), nullptr);
    EXPECT_EQ(
        CryptoSslLoader::LastFailure(),
        "CryptoSSL-loader: Can't load crypto_ssl module: 'C:\\Program Files\\Product\\crypto_ssl_1_1.dll'. "
        "Error: system result code: 126");
    // Now the library loads, but one function is absent; other functions must still resolve.
    machine.modules().RemoveExport(kBeside, "MD5_Init");
    EXPECT_EQ(CryptoSslLoader::Instance()->Resolve<void()>("MD5_Init"), nullptr);
    EXPECT_EQ(CryptoSslLoader::LastFailure(),
              "CryptoSSL-loader: Can't resolve address of 'MD5_Init': system result code: 127");
    EXPECT_NE(CryptoSslLoader::Instance()->Resolve<void()>("MD5_Final"), nullptr);
}

}  // namespace
}  // namespace huxwend_common
