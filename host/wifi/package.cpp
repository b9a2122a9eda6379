// The machine's Wi-Fi networks, and the product's protection in them.
#include "host/process/package.h"

#include <openssl/evp.h>
#include <openssl/md5.h>

#include "bl/wifi/popular_names.h"
#include "host/framework/files.h"
#include "host/process/host.h"
#include "host/process/installation.h"
#include "host/wifi/wlan_service.h"
#include "networks.h"
#include "protection.h"
#include "tuva/windows/environment.h"
#include "winapi/machine/notices.h"

namespace host::wifi {
namespace {

// Has to name the file that Install writes, because CheckPopularNames finds the list only through
// this variable.
constexpr Variable kVariables[] = {
    {u"PopSSIDFile", u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Bases\\popular_ssids.dat"}};
// Each spelling needs its own entry, since "Free WiFi" and "Free Wi-Fi" have unrelated digests.
constexpr std::string_view kPopularNames[] = {"Free WiFi", "Free Wi-Fi",   "Free Public WiFi", "Guest",
                                              "Hotspot",   "Airport WiFi", "Hotel WiFi",       "default"};

void Install() {
    std::string digests;
    for (const std::string_view name : kPopularNames) {
        unsigned char digest[MD5_DIGEST_LENGTH];
        tuva::Check(EVP_Digest(name.data(), name.size(), digest, nullptr, EVP_md5(), nullptr) == 1);
        // The file is just the raw digests in a row, without header or separators: 8 names of 16
        // bytes each make 128 bytes.
        digests.append(std::begin(digest), std::end(digest));
    }
    InstallFile(kDataRoot, u"Bases\\popular_ssids.dat", digests);
}

// The module silently ignores a damaged list.
void CheckPopularNames(Host& host) {
    // Runs before the product starts, so damage done since the last run is reported at the next
    // start. Only the size is judged: a file of 100 bytes brings the notice, and one that can't be
    // loaded brings none.
    tuva::string8_t content;
    const auto path = tuva::GetEnvironmentString(host.environment.get(), u"%PopSSIDFile%");
    if (Succeeded(LoadFile(path, content)) && !bl::wifi::HoldsPopularNames(content.size()))
        winapi::Notice("The list of popular Wi-Fi names is damaged, so the product treats it as empty.");
}

const Command kCommands[] = {kList, kJoin, kLeave, kProtect};
constexpr StatusLine kStatus[] = {{"Wi-Fi", DescribeProtection, 3}};

}  // namespace

// A const at namespace scope is private to its source file by default; extern makes it visible to
// the rest of the program.
extern const Package kPackage{
    .variables = kVariables,
    .install = Install,
    .serve = [](Host& host) { host.Serve<WlanService>(); },
    .beforeStart = CheckPopularNames,
    .subject = "Wi-Fi",
    .commands = kCommands,
    .status = kStatus,
    .openConsole = DescribeQuestionAndBalloons,
    .listen =
        [](Console& console) {
            TellOfNetworks(console);
            TellOfProtection(console);
        },
};

}  // namespace host::wifi
