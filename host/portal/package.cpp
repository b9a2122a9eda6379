// Where the maker's portal is.
#include "host/process/package.h"

namespace host::portal {

constexpr Variable kVariables[] = {
    {u"TolkSharedData", u"C:\\ProgramData\\NorvaneLab\\Tolk"},
    {u"TolkPortalUrl", u"https://my.norvane.example"},
    {u"TolkUisUrl", u"https://uis.norvane.example"},
    {u"TolkDisUrl", u"https://dis.norvane.example"},
    {u"TolkDevInventoryUrl", u"https://devices.norvane.example"},
    {u"TolkCaptchaService", u"https://uis.norvane.example/captcha"},
    {u"TolkUisRealm", u"https://my.norvane.example/uis"},
    {u"TolkWebPortalRealm", u"https://my.norvane.example/web"},
    {u"TolkSsoPassiveUrl", u"https://uis.norvane.example/passive"},
    {u"TolkSsoOpenIdUrl", u"https://uis.norvane.example/authorize"},
};

extern const Package kPackage{.variables = kVariables};

}  // namespace host::portal
