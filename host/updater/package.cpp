// Where updates go, and the settings of the updater.
#include "host/process/package.h"

#include "host/process/host.h"
#include "host/process/settings.h"
#include "tuva/host/service_settings.h"

namespace host::updater {
namespace {

constexpr Variable kVariables[] = {
    {u"Bases", u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Bases"},
    {u"UpdateRoot", u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Updates"},
    {u"UpdateConfig", u"updates/upd/updcfg2.xml"},
    {u"UpdaterAppType", u"vesp"},
};

void DefineSettings(Host& host) {
    host.services->Define(
        Named(u"UpdaterFacadeProxyFactory", tuva::any_struct_t(tuva::UpdaterFacadeSettings())));
}

}  // namespace

extern const Package kPackage{
    .records = tuva::kRecords<tuva::UpdaterFacadeSettings>,
    .variables = kVariables,
    .defineSettings = DefineSettings,
};

}  // namespace host::updater
