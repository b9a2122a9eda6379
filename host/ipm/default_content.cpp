#include "default_content.h"

#include "bl/ipm/containers.h"
#include "host/process/installation.h"
#include "tuva/base64.h"
#include "winapi/machine/cabinet.h"

namespace host::ipm {
namespace {

struct Page {
    std::string locale, containerId, id, title, text;
};
const Page kPages[] = {
    {"en", "0F2B6C11-5A0D-4E27-9C1B-6D3A1F7E0001", "0F2B6C11-5A0D-4E27-9C1B-6D3A1F7E0101", "Welcome",
     "Your connection is private as soon as the VPN is on."},
    {"de", "0F2B6C11-5A0D-4E27-9C1B-6D3A1F7E0002", "0F2B6C11-5A0D-4E27-9C1B-6D3A1F7E0102", "Willkommen",
     "Ihre Verbindung ist privat, sobald das VPN eingeschaltet ist."},
    {"neutral", "0F2B6C11-5A0D-4E27-9C1B-6D3A1F7E0003", "0F2B6C11-5A0D-4E27-9C1B-6D3A1F7E0103", "VPN", ""},
};

// PNG files of 8 x 8 pixels, in Base64.
constexpr std::string_view kBlueShield =
    "iVBORw0KGgoAAAANSUhEUgAAAAgAAAAIAQMAAAD+wSzIAAAABlBMVEX///8fb+uXBXurAAAA"
    "F0lEQVR42mP4z/Cf4TnDYSBMY7BhkAAANNsFJthWEB8AAAAASUVORK5CYII=";
constexpr std::string_view kGreyShield =
    "iVBORw0KGgoAAAANSUhEUgAAAAgAAAAIAQMAAAD+wSzIAAAABlBMVEX///9gYGA1WhKhAAAA"
    "F0lEQVR42mP4z/Cf4TnDYSBMY7BhkAAANNsFJthWEB8AAAAASUVORK5CYII=";

constexpr char kTemplates[] = R"({"Contents": [{"welcome": {"title": "VPN", "picture": "logo.png"}}]})";

std::string Html(const std::string& title, const std::string& text) {
    return "<!DOCTYPE html>\n<meta charset=\"utf-8\">\n<title>" + title + "</title>\n<h1>" + title +
           "</h1>\n<p>" + text + "</p>\n";
}

// In paths, "*" stands for the best locale that has the file.
std::string Contents(const Page& page) {
    const auto type = std::to_string(static_cast<std::uint32_t>(::ipm::UiPageContainer::kSerId));
    return R"({"contents": [{"content": {"type": )" + type + R"(, "value": {"contentId": ")" +
           page.containerId + R"(", "items": [{"contentId": ")" + page.id +
           R"(", "contentUri": "loc/*/welcome.html", "imageUri": "loc/*/logo.png"}]}}}]})";
}

}  // namespace

void InstallDefaultContent() {
    const std::string folder = "\\Data\\ipm\\default\\";
    std::vector<winapi::CabinetFile> files;
    for (const Page& page : kPages) {
        const std::string locale = folder + "loc\\" + page.locale + "\\";
        files.push_back({locale + "pages.cnt", Contents(page)});
        files.push_back({locale + "welcome.html", Html(page.title, page.text)});
    }
    for (const auto& [locale, picture] : {std::pair("en", kBlueShield), std::pair("neutral", kGreyShield)}) {
        const auto bytes = tuva::text::DecodeBase64(picture);
        files.push_back({folder + "loc\\" + locale + "\\logo.png", {bytes.begin(), bytes.end()}});
    }
    files.push_back({folder + "template\\templates.json", kTemplates});
    files.push_back({folder + "template\\template.htm", Html("VPN", "")});
    InstallFolder(PathIn(kDataFolder, u"ipm"), Readers::Users);  // user interfaces read the pages there
    InstallFile(kDataFolder, u"ipm\\ipm.cab", winapi::MakeCabinet(files));
}

}  // namespace host::ipm
